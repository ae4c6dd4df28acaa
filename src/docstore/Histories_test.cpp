// Random histories of writes on a disk that fails, for both kinds of store. A second store, in
// memory, gets only the writes that succeeded. Both must have the same contents after every step,
// even if the process was killed.

#include <filesystem>

#include "docstore/overlay/LocalOverlay.h"
#include "docstore/overlay/ZuDocStoreImp.h"
#include "docstore/slots/HxDocStoreImp.h"
#include "testing/Documents.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

template <class Store>
struct HistoryTest : sim::Simulated {
  using Step = std::function<void(Store&)>;

  std::string place;  // what the store is made from
  std::string path;   // its file
  Ref<Store> store;
  Ref<Store> model;
  /// A write that failed while the disk went on failing. If the process is killed before the next
  /// write, the store may contain this one after all.
  Step undone;
  std::string told;
  bool losesPower = false;  // instead of the process being killed
  int failures = 0;

  uint64_t random(uint64_t end) { return world.random()() % end; }

  void beginToFail() {
    const sim::Disk::Faults kinds[] = {{},
                                       {.worksFor = random(40)},
                                       {.worksFor = random(40), .failsFor = 1},
                                       {.room = random(30000)},
                                       {.isReadOnly = true}};
    device.disk().faults = kinds[random(5)];
  }
  void stopFailing() { device.disk().faults = {}; }

  static std::string contentsOf(HxDocStoreImp& store) {
    return std::to_string(store.docChangeCounter()) + ": " +
           onOneLine(store.changedDocs({{"fromChangeCounter", 1}}));
  }
  static std::string contentsOf(ZuDocStoreImp& store) {
    return std::to_string(store.docChangeCounter()) + ": " +
           onOneLine(store.changedDocs({{"fromChangeCounter", 1}})) +
           onOneLine(store.localState("x"));
  }
  static std::string faultOf(Store& store, const Step& step) {
    try {
      step(store);
      return "";
    } catch (const Error& error) {
      return error.message();
    }
  }

  void write(const Step& step) {
    beginToFail();
    bool goesOnFailing = device.disk().faults.failsFor != 1;
    std::string fault = faultOf(*store, step);
    stopFailing();
    told += "\nwrite: " + fault;
    undone = nullptr;
    if (fault.empty()) {
      step(*model);
    } else if (goesOnFailing) {
      undone = step;
    }
    failures += fault.find("disk") != fault.npos;
  }

  void reopen() {
    bool isOver = random(2) == 0;
    bool isKilled = isOver && !losesPower;
    told += isKilled ? "\nkill" : isOver ? "\npower failure" : "\nclose";
    auto copyFiles = [&](const std::string& from, const std::string& to) {
      for (std::string part : {"", "-wal"}) {
        std::filesystem::remove(to + part);
        if (std::filesystem::exists(from + part)) std::filesystem::copy(from + part, to + part);
      }
    };
    if (isKilled) copyFiles(path, path + ".killed");
    beginToFail();
    if (isOver && losesPower) device.disk().faults = {.worksFor = random(5)};
    store->close();
    stopFailing();
    if (isOver && losesPower) device.disk().losePower();
    if (isKilled) copyFiles(path + ".killed", path);
    beginToFail();
    try {
      store = make<Store>(place);
    } catch (const Error& error) {
      told += ": " + error.message();
      stopFailing();
      store = make<Store>(place);
    }
    stopFailing();
    if (undone && contentsOf(*store) != contentsOf(*model)) undone(*model);
    undone = nullptr;
    world.runFor(1);  // a store that was read-only can be written again
  }

  void run(const std::function<Step()>& randomStep) {
    constexpr int kSteps = 60;
    for (uint64_t seed : seeds(25)) {
      world.random().seed(seed);
      told = "seed " + std::to_string(seed);
      losesPower = seed % 2 == 1;
      for (std::string part : {"", "-wal", "-shm"}) std::filesystem::remove(path + part);
      store = make<Store>(place);
      model = make<Store>(":memory:");
      for (int i = 0; i < kSteps; i++) {
        if (random(8) == 0) {
          reopen();
        } else {
          write(randomStep());
        }
        ASSERT_EQ(contentsOf(*store), contentsOf(*model)) << told;
      }
      // Without disk faults a write succeeds, or both stores refuse it with the same message.
      Step last = randomStep();
      ASSERT_EQ(faultOf(*store, last), faultOf(*model, last)) << told;
      ASSERT_EQ(contentsOf(*store), contentsOf(*model)) << told;
      store->close();
      model->close();
    }
    EXPECT_GT(failures, 0);
    store = model = nullptr;
    undone = nullptr;
  }
};

using HxDocStoreHistoryTest = HistoryTest<HxDocStoreImp>;
using ZuDocStoreHistoryTest = HistoryTest<ZuDocStoreImp>;

TEST_F(HxDocStoreHistoryTest, AgreesWithAStoreInMemory) {
  place = path = device.disk().root() + "/database";
  auto id = [this] { return std::string(1, static_cast<char>('a' + random(4))); };
  auto slot = [this] { return random(3) == 0 ? "other" : "main"; };
  auto document = [=, this] {
    return doc(id(), {{"n", random(3)}, {"text", std::string(random(2) * 5000, 'x')}}, slot());
  };
  run([=, this]() -> Step {
    switch (random(5)) {
      case 0:
        return [document = document()](auto& store) { store.setDocValue(document); };
      case 1:
        return [documents = Table::list({document(), document(), document()})](auto& store) {
          store.bulkSetDocValue(documents);
        };
      case 2:
        return [overlay = doc(id(), {{"m", random(3)}, {"text", Table{{"_delete", true}}}})](
                   auto& store) { store.applyOverlay(overlay); };
      case 3:
        return [id = id(), from = slot(), to = slot()](auto& store) {
          store.copySlotToSlot(id, from, to);
        };
      default:
        return [id = id()](auto& store) { store.quietlyDeleteSlot(id, "other"); };
    }
  });
}

TEST_F(ZuDocStoreHistoryTest, AgreesWithAStoreInMemory) {
  place = "0123456789abcdef0123456789abcdef";
  path = ZuDocStoreImp::fileOf(place).text();
  auto id = [this] { return std::string(31, '0') + std::to_string(random(4)); };
  auto fields = [this] {
    Table fields{{"text", std::string(random(2) * 5000, 'x')}};
    for (const char* name : {"a", "b", "c"})
      if (random(2) == 0) fields.set(name, random(3));
    return fields;
  };
  auto edit = [=] {
    return Table{
        {"docType", "asset"}, {"docIds", Table::list({id(), id()})}, {"overlay", fields()}};
  };
  auto served = [=, this] {
    Table value = random(8) == 0 ? Table{{"_deleted", true}} : fields();
    return Table{{"docType", "asset"}, {"docId", id()}, {"value", value}};
  };
  run([=, this]() -> Step {
    switch (random(6)) {
      case 0:
        return [edit = edit()](auto& store) { store.applyOverlay(edit); };
      case 1:
        return [edits = Table::list({edit(), edit()})](auto& store) { store.applyOverlays(edits); };
      case 2:
        return [id = id(), value = fields()](auto& store) {
          store.setServerValue("asset", id, value);
        };
      case 3:
        return [page = Table::list({served(), served(), served()})](auto& store) {
          (void)store.setServerValues(page);
        };
      case 4:
        return [id = id(), with = random(2) == 0 ? "local" : "server"](auto& store) {
          Value number = store.docValue("asset", id)[0].table()["_changeCounter"];
          store.resolveConflict("asset", id, number.isAbsent() ? 0 : number.number(), with);
        };
      default:
        return [value = random(9)](auto& store) { store.setLocalState("x", value); };
    }
  });
}

/// Returns a document without its notes and empty tables.
Table contentOf(const Table& document) {
  Table content;
  for (auto [key, value] : document) {
    if (key.text().starts_with('_')) continue;
    const Value inner = value.isTable() ? contentOf(value.table()) : value;
    if (!inner.isTable() || !inner.table().empty()) content.set(key, inner);
  }
  return content;
}

// A device with which nobody competes: whatever answers get lost, its user sees what they chose
// last, no conflict, and in the end the service has the same.
TEST_F(ZuDocStoreHistoryTest, HasNoConflictWithItself) {
  using LocalOverlay::Marks;
  using LocalOverlay::mergeOverlay;
  const std::string id(32, '1');
  const char* edits[] = {"{a = 1}",       "{a = 2}",       "{a = {_delete = true}}",
                         "{b = {c = 1}}", "{b = {c = 2}}", "{b = {c = {_delete = true}}}",
                         "{b = {d = 1}}"};
  for (uint64_t seed : seeds(200)) {
    world.random().seed(seed);
    const char* type = random(2) == 0 ? "asset" : "album";
    told = "seed " + std::to_string(seed) + " " + type;
    store = make<ZuDocStoreImp>(":memory:");
    Table chosen, served;
    int revision = 0;  // the service makes a new one of a photo with whatever it is sent
    auto apply = [&](const Table& overlay) {
      store->applyOverlay({{"docType", type}, {"docIds", Table::list({id})}, {"overlay", overlay}});
    };
    auto edit = [&] {
      const Table overlay = tableOf(edits[random(std::size(edits))]);
      told += "\nedit " + onOneLine(overlay);
      apply(overlay);
      chosen = mergeOverlay(chosen, overlay, Marks::apply);
    };
    auto receive = [&] {
      told += "\nreceive " + onOneLine(served);
      if (!served.empty()) store->setServerValue(type, id, served);
    };
    enum Fate { answered, unanswered, lost };
    auto send = [&](Fate fate, bool isEditedMeanwhile) {
      const Table overlay = store->docValue(type, id)[1].table();
      const Table notes = overlay["_localOnly"].tableOrEmpty();
      Table payload;
      for (auto [key, value] : overlay)
        if (!key.text().starts_with('_')) payload.set(key, value);
      if (payload.empty() || !notes["_uploadedValues"].isAbsent()) return;
      told += "\nsend " + std::to_string(fate) + " " + onOneLine(payload);
      const Table before = notes["_unansweredValues"].tableOrEmpty();
      Table sent;
      sent.set(before.length() + 1, payload);
      apply({{"_localOnly", Table{{"_unansweredValues", sent}}}});
      if (fate != lost) {
        served = mergeOverlay(served, payload, Marks::apply);
        served.set("revision", type == std::string_view("asset") ? ++revision : 1);
      }
      if (isEditedMeanwhile) edit();
      if (fate != answered) return;
      if (type == std::string_view("album")) {
        (void)store->setServerValues(Table::list(
            {Table{{"docType", type}, {"docId", id}, {"value", served}, {"accepted", payload}}}));
      } else {
        apply({{"_localOnly", Table{{"_uploadedValues", payload},
                                    {"_unansweredValues", Table{{"_delete", true}}}}}});
      }
    };
    auto check = [&] {
      Table document = store->docValue(type, id)[0].table();
      ASSERT_TRUE(document["_conflict"].isAbsent()) << told;
      document.set("revision", {});
      ASSERT_EQ(onOneLine(contentOf(document)), onOneLine(contentOf(chosen))) << told;
    };
    for (int step = 0; step < 20; step++) {
      switch (random(3)) {
        case 0:
          edit();
          break;
        case 1:
          send(Fate(random(3)), random(2) == 0);
          break;
        default:
          receive();
      }
      ASSERT_NO_FATAL_FAILURE(check());
    }
    for (int i = 0; i < 3; i++) {
      send(answered, false);
      receive();
    }
    ASSERT_NO_FATAL_FAILURE(check());
    served.set("revision", {});
    ASSERT_EQ(onOneLine(contentOf(served)), onOneLine(contentOf(chosen))) << told;
  }
  store = nullptr;
}

}  // namespace
}  // namespace talvo

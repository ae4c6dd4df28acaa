#pragma once

// A sync peer for tests, with the remote documents in an in-memory store. A test changes them
// there, as another device would. The fields set how the peer answers its next call.

#include "core/Format.h"
#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncPeer.h"
#include "reactive/HxTimer_promises.h"

namespace talvo {

class HxTestSyncPeer final : public HxSyncPeer {
 public:
  HxTestSyncPeer() { addCloseTarget(store); }

  struct Next {
    double delay = 0;
    std::optional<Outcome> answer = {};
  };
  Next nextChangedDocs;
  Next nextSendUpdates;
  Table refuseNext;          // the result of the next `sendUpdatesP`
  bool losesAnswer = false;  // applies updates, but answers with an error

  // The arguments of the latest calls.
  Value since;
  Table updates;
  int sendUpdatesCalls = 0;

  int mostUpdates = 4;
  SourceEvent trigger;  // set it before the agent is created
  const Ref<HxDocStore> store = HxDocStore::atPath(":memory:");

  Promise<Table> changedDocsP(const Value& from) override {
    since = from;
    return answerP<Table>(nextChangedDocs, [self = Ref(this), from] {
      return self->store
          ->changedDocsP({{"fromChangeCounter", from.isAbsent() ? 0 : from}, {"slot", "main"}})
          ->mapDataP([](const Table& page) {
            Table answer{{"continueFrom", page["continueFrom"]}};
            for (const Value& document : page.items()) {
              Table item = document.table().copy();
              item.set("_timestamp", item["_changeCounter"]);
              for (const char* key : {"_changeCounter", "_slot", "_hash"}) item.set(key, {});
              answer.append(item);
            }
            return answer;
          });
    });
  }

  Promise<Table> sendUpdatesP(const Table& sent) override {
    updates = sent;
    sendUpdatesCalls++;
    return answerP<Table>(nextSendUpdates, [self = Ref(this), sent] {
      const Table refused = std::exchange(self->refuseNext, Table());
      return LkPromises::allP(
                 [self, refused](const Table& update) {
                   check(update);
                   const Value& id = update["_id"];
                   if (!refused[id].isAbsent()) return Promise<bool>(Outcome::data(true));
                   return self->applyP(update)->mapP([id, refused](const Outcome& outcome) {
                     if (!outcome.isData()) Table(refused).set(id, outcome.message());
                     return true;
                   });
                 },
                 sent)
          ->mapDataP([refused, isLost = self->losesAnswer]() -> Promise<Table> {
            return isLost ? Outcome::error("offline") : Outcome::data(refused);
          });
    });
  }

  int maxUpdatesPerSend() override { return mostUpdates; }
  Event triggerSyncE() override { return trigger ? trigger->relayE() : nullptr; }

 private:
  template <class T, class F>
  static Promise<T> answerP(Next& next, F otherwiseP) {
    const Next now = std::exchange(next, Next());
    Promise<void> begun = Outcome::data(true);
    if (now.delay > 0) begun = HxTimer::afterDelayP(now.delay);
    return begun->mapDataP([answer = now.answer, otherwiseP]() -> Promise<T> {
      if (answer) return *answer;
      return otherwiseP();
    });
  }

  /// Raises an Error for an update that no agent may send.
  static void check(const Table& update, bool isNested = false) {
    auto require = [](bool isGood, const std::string& fault) {
      if (!isGood) throw Error(fault);
    };
    for (auto [key, value] : update) {
      const std::string name = key.toText();
      if (!key.isText()) {
        require(isNested, formatText("Illegal key of type %s (%s)", key.kindName(), key));
      } else if (name == "_id") {
        require(value.isText(), "_id must be a string");
        require(!value.text().empty(), "_id must be a non-empty string");
      } else if (name == "_timestamp") {
        require(value.isNumber() || value.isText(), "_timestamp must be number or string");
      } else if (name == "_deleted" || name == "_delete") {
        require(value == true, "_deleted must be a true boolean");
      } else if (name == "_serverProvidedMetadata" ||
                 (!isNested && (name == "_fullDocValue" || name == "_previouslyAgreedValue"))) {
        require(value.isTable(), name + " must be a table");
      } else {
        require(!name.empty() && name[0] != '_', "Illegal key: " + name);
      }
      if (value.isTable()) check(value.table(), /*isNested=*/true);
    }
  }

  /// Applies an update, if the stored version is the one that it changes.
  Promise<void> applyP(const Table& update) const {
    const Table address{
        {"_id", update["_id"]}, {"_slot", "main"}, {"_changeCounter", update["_timestamp"]}};
    if (update["_deleted"] == true) {
      Table deleted = address.copy();
      deleted.set("_deleted", true);
      return Promise<void>(store->setDocValueP(deleted));
    }
    Table overlay = address.copy();
    for (auto [key, value] : update)
      if (!key.text().starts_with('_')) overlay.set(key, value);
    return Promise<void>(store->applyOverlayP(overlay));
  }
};

}  // namespace talvo

#include "runtime/diagnostics/HxFindSymbolInUniverse.h"

#include <algorithm>
#include <limits>
#include <unordered_set>

#include "core/Table.h"
#include "core/Universe.h"

namespace talvo::HxFindSymbolInUniverse {

namespace {

struct Roots final : ModuleState {
  void releaseObjects() override { byName.clear(); }
  std::map<std::string, std::function<Value()>> byName;
};

class Walk {
 public:
  explicit Walk(const Report& report, int deepest = std::numeric_limits<int>::max())
      : report_(report), deepest_(deepest) {}

  void run(std::string path, const Value& root) {
    enqueue(std::move(path), root, 1);
    for (size_t next = 0; next < queue_.size() && !isOver_; next++) {
      // The queue keeps all tables alive until the end. Otherwise a new table could get the address
      // of one that has been searched.
      const Entry entry = queue_[next];
      expand(entry);
    }
  }

 private:
  struct Entry {
    std::string path;
    Table table;
    int depth;
  };

  void enqueue(std::string path, const Value& value, int depth) {
    if (value.isTable() && depth <= deepest_ && visited_.insert(value.identity()).second)
      queue_.push_back({std::move(path) + "/", value.table(), depth});
  }

  void expand(const Entry& entry) {
    std::vector<std::pair<std::string, Value>> keys;
    for (auto [key, value] : entry.table) keys.emplace_back(key.toText(), key);
    std::ranges::stable_sort(keys, {}, &std::pair<std::string, Value>::first);
    for (const auto& [name, key] : keys) {
      const Value& value = entry.table[key];
      const std::string label = "KV_value_" + name;
      isOver_ |= report_(entry.path, "KV_key", key);
      isOver_ |= report_(entry.path, label, value);
      enqueue(entry.path + label, value, entry.depth + 1);
    }
  }

  const Report& report_;
  const int deepest_;
  std::vector<Entry> queue_;
  std::unordered_set<const Counted*> visited_;
  bool isOver_ = false;
};

}  // namespace

void addRoot(std::string name, std::function<Value()> root) {
  Universe::current().state<Roots>().byName.insert_or_assign(std::move(name), std::move(root));
}

void iterateUniverse(const Report& report) {
  Table roots;
  for (const auto& [name, root] : Universe::current().state<Roots>().byName)
    roots.set(name, root());
  Walk(report).run("_G", roots);
}

std::vector<Place> findContainers(const Value& object) {
  std::vector<Place> places;
  iterateUniverse([&](const std::string& path, const std::string& label, const Value& value) {
    if (value == object) places.push_back({path, label});
    return false;
  });
  return places;
}

Value findObjectInContainer(const Value& object, const Value& container) {
  if (!object.identity()) return false;
  std::string places;
  const Report report = [&](const std::string& path, const std::string& label, const Value& value) {
    if (value == object) places += (places.empty() ? "" : ", ") + path + label;
    return false;
  };
  Walk(report, 2).run(std::string(container.kindName()), container);
  return places.empty() ? Value() : Value(places);
}

}  // namespace talvo::HxFindSymbolInUniverse

#include "util/LkUndoManager.h"

#include <optional>
#include <ranges>
#include <vector>

namespace talvo {

namespace {

class Transaction {
 public:
  explicit Transaction(std::string name) : name_(std::move(name)) {}
  const std::string& name() const noexcept { return name_; }

  void add(std::function<void()> undo, std::function<void()> redo) {
    changes_.push_back({std::move(undo), std::move(redo)});
  }
  void undo() const {
    for (const Change& change : std::views::reverse(changes_)) change.undo();
  }
  void redo() const {
    for (const Change& change : changes_) change.redo();
  }

 private:
  struct Change {
    std::function<void()> undo;
    std::function<void()> redo;
  };
  std::string name_;
  std::vector<Change> changes_;
};

struct UndoManager final : ModuleState {
  using Stack = std::vector<Transaction>;

  static UndoManager& current() { return Universe::current().state<UndoManager>(); }
  void releaseObjects() override {
    active.reset();
    undone.clear();
    done.clear();
    canUndo = canRedo = nullptr;
  }

  std::optional<Transaction> active;
  Stack done;  // latest last
  Stack undone;
  VariableBehavior canUndo = LkReactive::variableB(false);
  VariableBehavior canRedo = LkReactive::variableB(false);

  void updateFlags() {
    canUndo->set(!active && !done.empty());
    canRedo->set(!active && !undone.empty());
  }

  void checkIsInactive(const char* operation) const {
    if (active)
      throw Error(std::string("LkUndoManager.") + operation + ": the transaction \"" +
                  active->name() + "\" is active");
  }

  /// Runs `undo` or `redo` for the last transaction in `from`, and moves it to `to`.
  void move(Stack& from, Stack& to, void (Transaction::*run)() const, const char* operation) {
    checkIsInactive(operation);
    if (from.empty())
      throw Error(std::string("LkUndoManager.") + operation + ": there is nothing to " + operation);
    // Remove the transaction first, since its functions may use this manager, or fail.
    Transaction transaction = std::move(from.back());
    from.pop_back();
    updateFlags();
    (transaction.*run)();
    to.push_back(std::move(transaction));
    updateFlags();
  }
};

}  // namespace

namespace LkUndoManager {

void beginTransaction(std::string name) {
  UndoManager& manager = UndoManager::current();
  manager.checkIsInactive("beginTransaction");
  manager.active.emplace(std::move(name));
  manager.updateFlags();
}

void addUndoRedoFunctions(std::function<void()> undo, std::function<void()> redo) {
  UndoManager& manager = UndoManager::current();
  if (!manager.active) throw Error("LkUndoManager.addUndoRedoFunctions: no transaction is active");
  if (!undo || !redo) throw Error("LkUndoManager.addUndoRedoFunctions: a function is missing");
  manager.active->add(std::move(undo), std::move(redo));
}

void commit() {
  UndoManager& manager = UndoManager::current();
  if (!manager.active) return;
  manager.done.push_back(std::move(*manager.active));
  manager.active.reset();
  manager.updateFlags();
}

void rollback() {
  UndoManager& manager = UndoManager::current();
  manager.active.reset();
  manager.updateFlags();
}

bool isTransactionActive() { return UndoManager::current().active.has_value(); }

void undo() {
  UndoManager& manager = UndoManager::current();
  manager.move(manager.done, manager.undone, &Transaction::undo, "undo");
}

void redo() {
  UndoManager& manager = UndoManager::current();
  manager.move(manager.undone, manager.done, &Transaction::redo, "redo");
}

Behavior<bool> canUndoB() { return Behavior<bool>(UndoManager::current().canUndo->relayB()); }
Behavior<bool> canRedoB() { return Behavior<bool>(UndoManager::current().canRedo->relayB()); }

void clearStack() {
  UndoManager& manager = UndoManager::current();
  manager.checkIsInactive("clearStack");
  manager.done.clear();
  manager.undone.clear();
  manager.updateFlags();
}

}  // namespace LkUndoManager

}  // namespace talvo

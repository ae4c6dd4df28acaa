#include "util/LkUndoManager.h"

#include <optional>
#include <vector>

namespace talvo {

namespace {

class Transaction {
 public:
  explicit Transaction(std::string name) : name_(std::move(name)) {}
  const std::string& name() const noexcept { return name_; }

  void add(std::function<void()> undo, std::function<void()> redo) {
    changes_.push_back({std::move(undo), std::move(redo)});
    made_++;
  }
  void undo() {
    for (; made_ > 0; made_--) changes_[made_ - 1].undo();
  }
  void redo() {
    for (; made_ < changes_.size(); made_++) changes_[made_].redo();
  }

 private:
  struct Change {
    std::function<void()> undo;
    std::function<void()> redo;
  };
  std::string name_;
  std::vector<Change> changes_;
  size_t made_ = 0;  // how many of the changes are in force
};

class UndoManager final : public ModuleState {
 public:
  using Stack = std::vector<Transaction>;

  static UndoManager& current() { return Universe::current().state<UndoManager>(); }
  void letGo() override {
    active_.reset();
    undone_.clear();
    done_.clear();
    canUndo_ = canRedo_ = nullptr;
  }

  std::optional<Transaction> active_;
  Stack done_;  // the latest last
  Stack undone_;
  VariableBehavior canUndo_ = LkReactive::variableB(false);
  VariableBehavior canRedo_ = LkReactive::variableB(false);

  void updateFlags() {
    canUndo_->set(!active_ && !done_.empty());
    canRedo_->set(!active_ && !undone_.empty());
  }

  void checkIsInactive(const char* operation) const {
    if (active_)
      throw Error(std::string("LkUndoManager.") + operation + ": the transaction \"" +
                  active_->name() + "\" is active");
  }

  /// Runs the top transaction of a stack, and moves it to the other if all goes well.
  void move(Stack& from, Stack& to, void (Transaction::*run)(), const char* operation) {
    checkIsInactive(operation);
    if (from.empty())
      throw Error(std::string("LkUndoManager.") + operation + ": there is nothing to " + operation);
    // The functions may use this manager themselves.
    Transaction transaction = std::move(from.back());
    from.pop_back();
    try {
      (transaction.*run)();
    } catch (...) {
      from.push_back(std::move(transaction));
      updateFlags();
      throw;
    }
    to.push_back(std::move(transaction));
    updateFlags();
  }
};

}  // namespace

namespace LkUndoManager {

void beginTransaction(std::string name) {
  UndoManager& manager = UndoManager::current();
  manager.checkIsInactive("beginTransaction");
  manager.active_.emplace(std::move(name));
  manager.updateFlags();
}

void addUndoRedoFunctions(std::function<void()> undo, std::function<void()> redo) {
  UndoManager& manager = UndoManager::current();
  if (!manager.active_) throw Error("LkUndoManager.addUndoRedoFunctions: no transaction is active");
  if (!undo || !redo) throw Error("LkUndoManager.addUndoRedoFunctions: a function is missing");
  manager.active_->add(std::move(undo), std::move(redo));
}

void commit() {
  UndoManager& manager = UndoManager::current();
  if (!manager.active_) return;
  manager.done_.push_back(std::move(*manager.active_));
  manager.active_.reset();
  manager.updateFlags();
}

void rollback() {
  UndoManager& manager = UndoManager::current();
  manager.active_.reset();
  manager.updateFlags();
}

bool isTransactionActive() { return UndoManager::current().active_.has_value(); }

void undo() {
  UndoManager& manager = UndoManager::current();
  manager.move(manager.done_, manager.undone_, &Transaction::undo, "undo");
}

void redo() {
  UndoManager& manager = UndoManager::current();
  manager.move(manager.undone_, manager.done_, &Transaction::redo, "redo");
}

Behavior canUndoB() { return UndoManager::current().canUndo_->relayB(); }
Behavior canRedoB() { return UndoManager::current().canRedo_->relayB(); }

void clearStack() {
  UndoManager& manager = UndoManager::current();
  manager.checkIsInactive("clearStack");
  manager.done_.clear();
  manager.undone_.clear();
  manager.updateFlags();
}

}  // namespace LkUndoManager

}  // namespace talvo

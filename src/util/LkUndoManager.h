#pragma once

// Undo and redo. Whoever changes something for the user makes the change itself, and records in a
// transaction how to take it back and how to make it again:
//
//   LkUndoManager::beginTransaction("Toggle Favorite");
//   photo->setFavorite(true);
//   LkUndoManager::addUndoRedoFunctions([photo] { photo->setFavorite(false); },
//                                       [photo] { photo->setFavorite(true); });
//   LkUndoManager::commit();
//
// Each thread has its own stacks. While a transaction is active nothing can be undone or redone.
// Calls out of turn raise an Error.

#include <functional>
#include <string>

#include "reactive/LkReactive.h"

namespace talvo::LkUndoManager {

void beginTransaction(std::string name);
void addUndoRedoFunctions(std::function<void()> undo, std::function<void()> redo);
/// What was undone before can still be redone afterwards. Without an active transaction this does
/// nothing; nor does `rollback`.
void commit();
/// Forgets the active transaction, and leaves what was changed as it is.
void rollback();
bool isTransactionActive();

/// Takes back the latest transaction, its last change first. When one of its functions fails, the
/// error is the caller's, and the next call goes on with that function.
void undo();
/// Makes the changes again that were taken back last; fails like `undo`.
void redo();
Behavior<bool> canUndoB();
Behavior<bool> canRedoB();
void clearStack();

}  // namespace talvo::LkUndoManager

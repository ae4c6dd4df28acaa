#pragma once

// Undo and redo. Code that changes something for the user makes the change itself. In a
// transaction, it also records how to undo the change and how to redo it:
//
//   LkUndoManager::beginTransaction("Toggle Favorite");
//   photo->setFavorite(true);
//   LkUndoManager::addUndoRedoFunctions([photo] { photo->setFavorite(false); },
//                                       [photo] { photo->setFavorite(true); });
//   LkUndoManager::commit();
//
// Each thread has its own list of transactions. While a transaction is active, nothing can be
// undone or redone. Calls in the wrong order raise an Error.

#include <functional>
#include <string>

#include "reactive/LkReactive.h"

namespace talvo::LkUndoManager {

void beginTransaction(std::string name);
void addUndoRedoFunctions(std::function<void()> undo, std::function<void()> redo);
/// Ends the active transaction, so that it can be undone. Transactions that were undone before can
/// still be redone. Does nothing if no transaction is active.
void commit();
/// Discards the active transaction without undoing its changes. Does nothing if no transaction is
/// active.
void rollback();
bool isTransactionActive();

/// Undoes the latest transaction, beginning with its last change. Raises an Error if there is none.
/// If one of its functions raises an error, `undo` passes the error on, and forgets the
/// transaction.
void undo();
/// Repeats the transaction that was undone last. Errors are handled as in `undo`.
void redo();
Behavior<bool> canUndoB();
Behavior<bool> canRedoB();
/// Forgets all transactions, so that nothing can be undone or redone.
void clearStack();

}  // namespace talvo::LkUndoManager

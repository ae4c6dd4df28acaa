/*
 * Plays the remote side of a sync with a store in memory. Reads turn stored documents into the
 * form that agents get; updates are checked and then applied to the store one after another, and
 * failures are gathered as refusals. Each of the two calls records its argument and takes its
 * delay and override before its coroutine starts, so a call that is still waiting can't use up
 * what a test sets for the next one.
 */
#include "docstore/slots/HxTestSyncPeer.h"

#include "core/Format.h"
#include "reactive/HxTimer_promises.h"

namespace talvo {

namespace {

void require(bool isGood, const std::string& fault) {
  if (!isGood) throw Error(fault);
}

/// Raises an Error for an update that no agent may send.
void check(const Table& update, bool isNested = false) {
  for (auto [key, value] : update) {
    const std::string name = key.toText();
    if (!key.isText()) {
      // Lists have numbers as keys, so other kinds of key are accepted inside nested tables.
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

/// Returns a document as agents get it.
Table itemOf(const Table& document) {
  Table item = document.copy();
  item.set("_timestamp", document["_changeCounter"]);
  for (const char* key : {"_changeCounter", "_slot", "_hash"}) item.set(key, {});
  return item;
}

}  // namespace

HxTestSyncPeer::HxTestSyncPeer(Trigger trigger)
    : trigger_(trigger == Trigger::yes ? LkReactive::sourceE() : nullptr) {
  addCloseTarget(store_);
}

void HxTestSyncPeer::setDelay(Next& next, double delay) {
  // Zero is refused too, because a delay of 0 stands for none.
  require(delay > 0, "ain't got no time machine here");
  next.delay = delay;
}

Promise<Table> HxTestSyncPeer::changedDocsP(const Value& since) {
  since_ = since;
  return readP(since, std::exchange(nextChangedDocs_, {}));
}

// The position is taken by value because the coroutine may go on after the caller's argument is
// gone.
Promise<Table> HxTestSyncPeer::readP(Value since, Next next) {
  if (next.delay > 0) co_await HxTimer::afterDelayP(next.delay);
  if (next.answer) co_return *next.answer;
  const Table page = co_await store_->changedDocsP(
      {{"fromChangeCounter", since.isAbsent() ? 0 : since}, {"slot", "main"}});
  Table answer{{"continueFrom", page["continueFrom"]}};
  for (const Value& document : page.items()) answer.append(itemOf(document.table()));
  co_return answer;
}

Promise<Table> HxTestSyncPeer::sendUpdatesP(const Table& updates) {
  updates_ = updates;
  sendUpdatesCalls_++;
  return handleUpdatesP(updates, std::exchange(nextSendUpdates_, {}));
}

Promise<Table> HxTestSyncPeer::handleUpdatesP(Table updates, Next next) {
  if (next.delay > 0) co_await HxTimer::afterDelayP(next.delay);
  if (next.answer) co_return *next.answer;
  const bool isAnswerLost = losesAnswers_;
  // An overridden answer has returned by now, so refusals set by a test are kept until a call gets
  // this far. The copy lets the loop add entries without changing the test's table.
  Table refusals = std::exchange(nextRefusals_, Table()).copy();
  for (const Value& value : updates.items()) {
    const Table update = value.table();
    // A malformed update ends the whole call with an Error, and the updates before it in the list
    // stay applied.
    check(update);
    const Value& id = update["_id"];
    if (!refusals[id].isAbsent()) continue;
    // settled turns a failure into an outcome, so one refused document does not stop the rest.
    const Outcome outcome = co_await settled(applyP(update));
    if (!outcome.isData()) refusals.set(id, outcome.message());
  }
  if (isAnswerLost) co_return Outcome::error("offline");
  co_return refusals;
}

/// Applies an update, if the stored version is the one that it changes.
Promise<void> HxTestSyncPeer::applyP(const Table& update) const {
  // This reverses itemOf: a document with _changeCounter 7 goes out with _timestamp 7, and an
  // update made to it brings the 7 back as the version to compare.
  const Table address{
      {"_id", update["_id"]}, {"_slot", "main"}, {"_changeCounter", update["_timestamp"]}};
  if (update["_deleted"] == true) {
    Table deleted = address.copy();
    deleted.set("_deleted", true);
    return Promise<void>(store_->setDocValueP(deleted));
  }
  Table overlay = address.copy();
  // key.text() relies on check having refused outer keys of other kinds. Only the outermost keys
  // are filtered, so a nested _delete still reaches the store.
  for (auto [key, value] : update)
    if (!key.text().starts_with('_')) overlay.set(key, value);
  return Promise<void>(store_->applyOverlayP(overlay));
}

int HxTestSyncPeer::maxUpdatesPerSend() {
  return std::exchange(nextMost_, std::nullopt).value_or(HxSyncPeer::maxUpdatesPerSend());
}

}  // namespace talvo

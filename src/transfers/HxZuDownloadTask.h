#pragma once

// Brings a catalog's state on the service into its document store.
//
//   Promise<bool, int> pass = HxZuDownloadTask::downloadLatestFromZuP(context);
//
// Each pass reads the catalog itself and one page of what has changed since the last one, so a long
// feed takes many passes; the next page is fetched meanwhile. What is stored of a page goes on
// being true when the app is killed in the middle: the page is read again.
//
// What other members and devices write is stored as theirs. They can't mark a document as this
// device's own, nor name files on it.

#include "accounts/ZuUser.h"
#include "indexstore/HxIndexStore.h"
#include "transfers/ErrorCapture.h"

namespace talvo::HxZuDownloadTask {

/// A catalog in sync, and what whoever syncs it wants to know. The behaviours are only set here.
struct Context {
  Ref<DocumentStore> docStore;
  /// With the tables of the catalog's index, to find the memberships of what was deleted.
  Ref<HxIndexStore> indexStore;
  Ref<ZuUser> zuUser;
  std::string catalogId = {};
  std::string catalogUrl = {};

  /// Where there is a newer app, once the service takes this one no longer.
  Variable<Value> storeLinkB{Value()};
  Variable<bool> existsOnZuB{true};
  /// The code of the service's refusal, or true; false after a good answer.
  Variable<Value> accessErrorB{Value(false)};
  Variable<bool> serviceAvailableB{true};
  Variable<bool> hasDownloadedSuccessfullyB{false};

  Ref<ErrorCapture> errorCapture = make<ErrorCapture>();
};

/// One pass. Gives whether there were changes, and how many.
Promise<bool, int> downloadLatestFromZuP(const Context& context);

/// Has the next page be asked for anew: one that is on its way may not show yet what is sent now,
/// and would bring back what was there before.
void forgetNextPage();

/// Fetches one document and stores it. Gives the response; it is carried out also when nobody keeps
/// the promise. `taken` has the fields that the service was sent just now, if that is the reason.
HttpResult reloadDocumentP(const Context& context, std::string_view docType,
                           std::string_view docUrl, const Value& taken = {});

/// Stores what the service has sent of documents elsewhere than in its feed. One that is `deleted`
/// goes with its files and memberships.
Promise<void> receiveP(const Context& context, const Table& entries, std::string_view docType);

}  // namespace talvo::HxZuDownloadTask

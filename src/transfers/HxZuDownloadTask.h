#pragma once

// Downloads a catalog's state on the service into its document store.
//
//   Promise<bool, int, bool> pass = HxZuDownloadTask::downloadLatestFromZuP(context);
//
// Each pass reads the catalog itself and one page of what has changed since the last pass. A long
// feed takes many passes; the next page is fetched in advance. If the app is killed while a page is
// being stored, the page is read again.
//
// What other members and devices have written is stored as theirs. They can't mark a document as
// this device's own, nor name files on this device.

#include "accounts/ZuUser.h"
#include "indexstore/HxIndexStore.h"
#include "transfers/ErrorCapture.h"

namespace talvo::HxZuDownloadTask {

/// A local state of the catalog's store: true while the catalog is downloaded for the first time,
/// false afterwards, and absent before.
inline constexpr const char* kIsInitialSync = "isDoingInitialSync";

/// The catalog to download, and behaviours that tell the result to whoever syncs the catalog. This
/// module only sets these behaviours.
struct Context {
  Ref<DocumentStore> docStore;
  /// The catalog's index. Its tables are needed to find the memberships of a deleted document.
  Ref<HxIndexStore> indexStore;
  Ref<ZuUser> zuUser;
  std::string catalogId = {};
  std::string catalogUrl = {};

  /// A link to a newer app, once the service doesn't accept this one any more.
  Variable<Value> storeLinkB{Value()};
  Variable<bool> existsOnZuB{true};
  /// The code with which the service refuses access, or true if it has none. False after a
  /// successful response.
  Variable<Value> accessErrorB{Value(false)};
  Variable<bool> serviceAvailableB{true};
  Variable<bool> hasDownloadedSuccessfullyB{false};

  Ref<ErrorCapture> errorCapture = make<ErrorCapture>();
};

/// Carries out one pass. Returns whether there were changes, how many, and whether the service has
/// another page, which may be empty.
Promise<bool, int, bool> downloadLatestFromZuP(const Context& context);

/// Discards the page that was fetched in advance. This is necessary when something is sent: that
/// page may not contain it yet, and the old values would look like another device's edit.
void discardNextPage();

/// Fetches one document, stores it, and returns the response. This is completed even if nobody
/// keeps the promise. If the document was just sent, `accepted` has the sent fields.
HttpResult reloadDocumentP(const Context& context, std::string_view docType,
                           std::string_view docUrl, const Value& accepted = {});

/// Stores documents that the service has sent outside its feed. One that is `deleted` is removed
/// with its files and memberships. `docType` is the type of entries without a `type`.
Promise<void> receiveP(const Context& context, const Table& entries, std::string_view docType);

}  // namespace talvo::HxZuDownloadTask

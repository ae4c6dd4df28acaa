/*
 * Gives screens the errors that stop a catalog's uploads and downloads, by asking over the
 * catalog's `wompa` connection. Raw errors come straight from there, and the ones to show are
 * derived from them with a delay. Each kind is kept once per catalog and shared by its callers.
 */
#include "catalog/ZuCatErrors.h"

#include "catalog/SettledStatus.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "reactive/SharedBehavior.h"
#include "transfers/WompaMessages.h"

namespace talvo {

namespace {

struct State {
  SharedBehavior<Value> rawUpload, rawDownload, upload, download;
};

// An error that is gone again within 15 seconds never reaches a screen.
Behavior<Value> shown(const Behavior<Value>& raw) { return settledB(raw, 15, 1); }

}  // namespace

Behavior<Value> ZuCatErrors::raw_uploadErrorB(Catalog& catalog) {
  return catalog.state<State>().rawUpload.get([&] {
    return catalog.wompa().requestB(WompaMessages::uploadErrorB(catalog.getCatalogId()), {Value()});
  });
}

Behavior<Value> ZuCatErrors::raw_downloadErrorB(Catalog& catalog) {
  return catalog.state<State>().rawDownload.get([&] {
    return catalog.wompa().requestB(WompaMessages::downloadErrorB(catalog.getCatalogId()),
                                    {Value()});
  });
}

Behavior<Value> ZuCatErrors::uploadErrorB(Catalog& catalog) {
  return catalog.state<State>().upload.get([&] { return shown(raw_uploadErrorB(catalog)); });
}

Behavior<Value> ZuCatErrors::downloadErrorB(Catalog& catalog) {
  return catalog.state<State>().download.get([&] { return shown(raw_downloadErrorB(catalog)); });
}

Promise<Value> ZuCatErrors::storeLinkP(Catalog& catalog) {
  // Values that aren't text are passed over, so the promise stays open until there is a link.
  return LkReactivePromiseBridge::behaviorToPromise(catalog.storeLinkB()->relayB(),
                                                    [](Value link) { return link.isText(); });
}

}  // namespace talvo

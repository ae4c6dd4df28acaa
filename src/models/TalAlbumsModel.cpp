/*
 * Builds the view models through which the app's screens see and change a library's albums: the
 * list, a cell of it, one album in detail, and its settings sheet. Catalog behaviors are combined
 * into tables that the models show, and user actions come back as events or opened sub-models that
 * start catalog promises. Changes that are opened hand their result to whoever opened them, while
 * most events post an error to the user. `generation` is handed down through these functions to
 * choose how errors are posted and which form the settings take.
 */
#include "models/TalAlbumsModel.h"

#include <algorithm>

#include "bridge/DwUtils.h"
#include "catalog/ZuCatAlbumSharing.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatSyncStatus.h"
#include "core/HxUnknown.h"
#include "documents/AssetFields.h"
#include "documents/UserFields.h"
#include "kernel/NyConfiguration.h"
#include "kernel/NyUri.h"
#include "media/HxZuRenditionServer.h"
#include "models/Combine.h"
#include "models/PhotoChanges.h"
#include "models/TalOneUpViewModel.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using AlbumErrors::Generation;
using AlbumErrors::postOnError;
using HxZString::fromZString;

// Creating and renaming albums.

/// Returns the model of a change that is carried out to its end, even if the screen and the library
/// close. The value is absent until then.
ModelSource changeModel(const Running<>& change) {
  ModelSource source(change);
  source.model = make<HxModel>(LkReactivePromiseBridge::promiseToBehavior(change));
  return source;
}

/// Runs an operation that names an album. At its end, the model's value has `AlbumId`, or `Error`:
/// "InvalidName", "NameExists" or a message for the user.
template <class F>
ModelSource nameOperation(const Value& name, F change) {
  // Trimming comes first, so that "  Trip " is saved as "Trip". An absent name and one of blanks
  // alone both end up empty, and so count as invalid.
  const std::string trimmed = LkStringUtils::trim(name.textOrEmpty());
  // The answer is there at once and `change` isn't called, so the catalog never sees an empty
  // name.
  if (trimmed.empty()) return LkReactive::constantB({Table{{"Error", "InvalidName"}}});
  // Success and failure both become data, so that a failed change reaches the screen as a value
  // with `Error` and not as a failed model.
  return changeModel(change(trimmed)->mapP([](const Outcome& outcome) {
    if (outcome.isData()) return Outcome::data(Table{{"AlbumId", outcome[0]}});
    // This is the one message that callers get as a code. The text of any other failure is
    // replaced by the general one for saving.
    const bool isTaken = outcome.message() == "NameExists";
    return Outcome::data(
        Table{{"Error", isTaken ? "NameExists" : PhotoChanges::saveError().message}});
  }));
}

void addRenameAndDelete(ModelMembers& model, const Ref<Catalog>& catalog) {
  model.onOpen("renameAlbum(albumId, name)", "renames an album",
               [catalog](std::string albumId, const Value& name) {
                 // Capturing by reference works here because `nameOperation` calls this function
                 // before it returns. The outer function has to hold copies, as it runs long after
                 // `addRenameAndDelete` has ended.
                 return nameOperation(name, [&](const auto& trimmed) {
                   return ZuCatAlbums::renameAlbumP(*catalog, albumId, trimmed);
                 });
               });
  // The caller gets the outcome of the deletion and has to handle a failure itself. The event of
  // the same name in `addAlbumOperations` posts an error instead.
  model.onOpen(
      "deleteAlbum(albumId)", "deletes an album, not its photos, and waits until that is done",
      [catalog](std::string albumId) { return ZuCatAlbums::deleteAlbumP(*catalog, albumId); });
}

void addPhotoOperations(ModelMembers& model, const Ref<Catalog>& catalog, Generation generation) {
  model.onEvent("addToAlbum(albumId, assetIds)", "adds photos to an album",
                [=](std::string_view albumId, const Table& ids) {
                  return TalAlbumsModel::addToAlbumP(catalog, albumId, ids, generation);
                });
  model.onOpen(
      "albumDetailViewAddToAlbum(albumId, assetIds)",
      "adds photos to an album, and returns \"Success\" or \"Error\"",
      [catalog](std::string albumId, Table ids) {
        // No error is posted, unlike for `addToAlbum`. The value is absent while photos are being
        // added and then becomes one of the two words, so the screen that opened this has to show
        // a failure.
        return changeModel(ZuCatAlbums::addAssetsToAlbumP(*catalog, albumId, ids)
                               ->mapP([](const Outcome& outcome) {
                                 return Outcome::data(outcome.isData() ? "Success" : "Error");
                               }));
      });
  model.onOpen("albumSharingViewModel(albumId)",
               "an album's settings: its name, web link and deletion", [=](std::string albumId) {
                 return TalAlbumsModel::makeAlbumsSettingsViewModel(catalog, albumId, generation);
               });
}

// Covers.

Behavior<Value> coverB(const Ref<Catalog>& catalog, const std::string& albumId,
                       const Value& otherwise) {
  // Tells three cases apart: a cover that isn't known yet gives an absent value, an album known to
  // have none gives `otherwise`, and an asset ID gives that photo's preview. `cellModel` passes "<
  // none >" to keep the first two distinct; `detailModel` passes an absent value, so there they
  // look the same.
  return ZuCatAlbums::albumCoverImageB(*catalog, albumId)
      ->calmB(Delay::later())
      ->closingMapSwitchB([=](Value cover) -> Behavior<Value> {
        // This test has to come before the next one, which would treat an unknown cover that isn't
        // text as a missing one.
        if (HxUnknown::isUnknown(cover)) return LkReactive::constantB(Value());
        if (!cover.isText()) return LkReactive::constantB(otherwise);
        return HxZuRenditionServer::of(*catalog).previewB(cover.text());
      });
}

// Gives the cover's size as a list of width and height, so that room can be laid out for it. It is
// absent while there is no cover or nothing is known of the photo.
Behavior<std::optional<Table>> coverSizeB(const Ref<Catalog>& catalog, const std::string& albumId) {
  return ZuCatAlbums::albumCoverImageB(*catalog, albumId)->closingMapSwitchB([=](Value cover) {
    if (!cover.isText()) return LkReactive::constantB(Value());
    return ZuCatPhotoInfo::photoInfoB(*catalog, cover.text())->closingMapB([](Value info) -> Value {
      using namespace AssetFields;
      if (!info.isTable()) return {};
      const Table photo = info.table();
      // The cropped size counts only if both sides are there, so that the two sizes are never
      // mixed. A photo of 4000 by 3000 with a crop of 2000 by 1500 gives 2000, 1500; if
      // `croppedHeight` is missing, it gives 4000, 3000.
      const bool isCropped = croppedWidth.in(photo) && croppedHeight.in(photo);
      return Table::list({isCropped ? croppedWidth.in(photo) : width.in(photo),
                          isCropped ? croppedHeight.in(photo) : height.in(photo)});
    });
  });
}

/// Delays a value for which `isEmpty` is true by two seconds. It may not be correct until the
/// index has been filled.
Behavior<Value> delayEmptyB(const Behavior<Value>& source,
                            std::function<bool(const Value&)> isEmpty) {
  constexpr double kDelay = 2;
  const Variable<Value> shown;
  // Counts the values received so far. It is shared with the timers, so that each can tell whether
  // a newer value has come since it was started.
  auto changes = std::make_shared<size_t>(0);
  auto watch = source->onDataB([=](Value value) {
    const size_t change = ++*changes;
    // A value that isn't empty is shown at once. An empty one that follows it leaves it on show
    // until the delay is over.
    if (!isEmpty(value)) return shown.set(value);
    HxTimer::afterDelayDo(kDelay, [=] {
      // Only the latest value may be shown. If 0 arrives as change 1 and 12 as change 2 half a
      // second later, 12 is shown at once, and the timer of the 0 then finds 1 != 2 and leaves it
      // alone.
      if (change == *changes) shown.set(value);
    });
  });
  (*shown).addCloseAction([source, watch] {
    // The caller gets only `shown`, so closing that has to end the subscription and the source
    // too.
    watch->close();
    source->close();
  });
  return shown;
}

// A count of 0 and a sharing state of false are held back, since a cell would otherwise claim for
// a moment that a full album is empty or a shared one private. The cover needs no such delay, as
// `coverB` already sets unknown apart from none.
Ref<HxModel> cellModel(const Ref<Catalog>& catalog, const std::string& albumId) {
  auto count = ZuCatCollections::globalGridCollectionInfoB(*catalog, {.albumId = albumId})
                   ->closingMapB([](const Table& info) { return info["assetCount"]; });
  auto isShared = ZuCatSharing::isAlbumSharedB(*catalog, albumId);
  return make<HxModel>(LkReactive::tableB(
      Table{{"coverImage", coverB(catalog, albumId, "< none >")},
            {"photoCount", delayEmptyB(count, [](const Value& value) { return value == 0; })},
            {"isSharedToWeb",
             delayEmptyB(isShared, [](const Value& value) { return value == false; })}}));
}

// Shows one album and carries the operations on it. Those from the two shared helpers still take
// an album ID from the caller, while the ones added here are bound to `albumId`. Unlike in
// `cellModel`, `isShared` is passed on without a delay.
Ref<HxModel> detailModel(const Ref<Catalog>& catalog, const std::string& albumId,
                         Generation generation) {
  auto model = make<HxModel>(
      LkReactive::tableB(Table{{"id", albumId},
                               {"title", ZuCatAlbums::getAlbumNameB(*catalog, albumId)},
                               {"coverImage", coverB(catalog, albumId, {})},
                               {"coverImageFinalSize", coverSizeB(catalog, albumId)},
                               {"isShared", ZuCatSharing::isAlbumSharedB(*catalog, albumId)}}));
  addRenameAndDelete(*model, catalog);
  addPhotoOperations(*model, catalog, generation);
  model->onOpen("oneUpCellViewModel(assetId)",
                "how many favourites and comments one of its photos has", [=](std::string assetId) {
                  return TalOneUpViewModel::makeOneUpViewModel(catalog, assetId, {}, albumId);
                });
  model->onOpen("setCoverImage(assetId)", "makes one of its photos the album's cover",
                [=](const std::string& assetId) {
                  return ZuCatAlbums::setAlbumCoverImageP(*catalog, albumId, assetId);
                });
  model->onEvent(
      "removeFromAlbum(assetIds)", "removes photos from the album; they stay in the library",
      [=](const Table& ids) {
        return ZuCatAlbums::removeAssetsFromAlbumP(*catalog, albumId, ids)
            ->observeP(postOnError(
                generation,
                {.title = fromZString("$$$/Album/RemovePhotos/Error/Title=Remove Photos Error"),
                 .message = fromZString(
                     "$$$/Album/RemovePhotos/Error/Message=An error occurred while removing photos. Please try again.")},
                "album_remove_error"));
      });
  return model;
}

// Sorts a copy of the list and leaves the catalog's table as it is. The sort is stable, so albums
// whose names compare as equal keep the order in which the catalog gave them.
Table byName(const Table& albums) {
  std::vector<Value> sorted;
  for (const Value& album : albums.items()) sorted.push_back(album);
  std::ranges::stable_sort(sorted, [](const Value& a, const Value& b) {
    return LkStringUtils::localizedStandardStringCompare(a.table()["name"].toText(),
                                                         b.table()["name"].toText()) < 0;
  });
  return Table::list(Args(sorted.data(), sorted.size()));
}

// The sheet with an album's settings.

Table analyticsOf(const char* state) { return {{"appState", state}, {"channel", "Album Setting"}}; }

/// Returns the host of the web site that shows shared albums. The configuration names it:
std::string galleryHost() {
  // Without a configured site the title of the switch still makes sense: "Share via ^1" becomes
  // "Share via the web".
  const Value site = NyConfiguration::section("webSites")["gallery"];
  return site.isText() ? NyUri(site.text()).host() : "the web";
}

// The state from which the settings are built, filled by `combineB` through pointers to these
// fields. `name` and `isShared` can be absent while the catalog has no answer, whereas
// `allowsDownloads` is a plain bool because its source starts with false.
struct Settings {
  Value name, isShared;
  bool allowsDownloads;
};

// Gives one row for an album that isn't shared and four for one that is. A sharing state that
// isn't known yet counts as not shared.
Table sharingRows(const Settings& album) {
  const bool isShared = album.isShared.isTrue();
  Table rows = Table::list(
      {Table{{"title", fromZString("$$$/AlbumInfo/WebSharing/Share=Share via ^1", galleryHost())},
             {"valueType", "switch"},
             {"valueKey", "share"},
             {"state", isShared},
             {"action", "toggleSharingEnabled:"},
             {"analytics", Table{{"on", analyticsOf("Album Settings: Main Web Sharing On")},
                                 {"off", analyticsOf("Album Settings: Main Web Sharing Off")}}}}});
  // The rows below all concern the web link, so they appear only once the album is shared.
  if (!isShared) return rows;
  // `event` has to match the name of the event that `addSharing` registers, or the switch has no
  // effect.
  rows.append(
      Table{{"title", fromZString("$$$/AlbumInfo/WebSharing/AllowDownloads=Allow Downloads")},
            {"valueType", "switch"},
            {"state", album.allowsDownloads},
            {"event", "setAllowDownloads"}});
  rows.append(Table{{"title", fromZString("$$$/AlbumInfo/WebSharing/ShareLink=Share Link...")},
                    {"cellType", "button"},
                    {"action", "shareLink"},
                    {"analytics", analyticsOf("Album Settings: Main Tell your Friends Button")}});
  rows.append(
      Table{{"title", fromZString("$$$/AlbumInfo/WebSharing/ViewInBrowser=View in Browser")},
            {"cellType", "button"},
            {"action", "viewInBrowser"},
            {"analytics", analyticsOf("Album Settings: Main View in Browser Button")}});
  return rows;
}

// Describes the sheet as data: sections for the name, sharing and deletion, in the order in which
// they are listed at the end. It is built anew whenever one of the settings changes, which is how
// the sharing rows come and go.
Table settingsOf(const Settings& album) {
  const Table name{
      {"title", fromZString("$$$/AlbumInfo/SectionHeader/Name=Name")},
      {"rows", Table::list({Table{{"cellType", "textField"}, {"initialValue", album.name}}})}};
  const Table sharing{{"title", fromZString("$$$/AlbumInfo/SectionHeader/WebSharing=Web Sharing")},
                      {"rows", sharingRows(album)}};
  const Table deletion{
      {"rows",
       Table::list({Table{{"title", fromZString("$$$/AlbumInfo/DeleteThisAlbum=Delete this Album")},
                          {"cellType", "destructiveButton"},
                          {"action", "deleteAlbum"},
                          {"dismissAfterEvent", true}}})}};
  // "commit" is the event that `makeAlbumsSettingsViewModel` adds to rename the album; the two
  // names have to stay the same.
  return {{"commitEvent", "commit"},
          {"disallowCancel", true},
          {"albumName", album.name},
          {"sections", Table::list({name, sharing, deletion})}};
}

/// Resolves with the text of an e-mail that invites friends to see the album.
Promise<Table> sharingInfoP(Catalog& catalog, std::string albumId) {
  // For an album that has only just been shared, this waits until the link is there, so the mail
  // isn't written without one. `albumId` is taken by value because the coroutine needs it beyond
  // the caller's statement.
  const Value url =
      co_await ZuCatSharing::sharedAlbumUrlP(catalog, albumId, ZuCatSharing::Link::onceThere);
  const Value profile = co_await catalog.zuUser().userInfoP();
  const Table user = profile.tableOrEmpty();
  // The link stands inside a quoted attribute and the name in the text of the page, so each has
  // its own way of escaping. Unescaped, a quote in the link or a "<" in the name would break the
  // mail's markup. A user without a first name gets a mail without a signature.
  co_return Table{
      {"sharedAlbumUrl", url},
      {"emailBodyText",
       fromZString(
           "$$$/AlbumShare/EmailMessageBody=<html><body>Hi,<br/><br/>I^}ve got some photos I really want you to see, so I^}ve shared a Zorva Talvo web gallery with you. Click <a href='^1'>here</a> to take a look!<br/><br/>^2</body></html>",
           LkStringUtils::escapeHtmlAttribute(url),
           LkStringUtils::escapeHtml(UserFields::firstName.in(user).value_or("")))}};
}

void addSharing(ModelMembers& model, const Ref<Catalog>& catalog, const std::string& albumId,
                Generation generation) {
  model.onEvent(
      "setSharingEnabled(isShared)", "starts or stops sharing the album by a web link",
      [=](bool isShared) {
        // Both branches are converted to `Promise<void>`, as the function needs a single return
        // type. `mapDataP` drops what `shareAlbumP` resolves with.
        if (isShared)
          return Promise<void>(ZuCatSharing::shareAlbumP(*catalog, albumId)
                                   ->observeP(AlbumErrors::reportIfError_enableSharing(generation))
                                   ->mapDataP([] {}));
        return Promise<void>(ZuCatSharing::unshareAlbumP(*catalog, albumId)
                                 ->observeP(AlbumErrors::reportIfError_disableSharing(generation)));
      });
  model.onEvent(
      "setAllowDownloads(isAllowed)",
      "sets whether people with the web link may download the photos", [=](const Value& isAllowed) {
        // Anything but true, an absent value included, forbids downloads.
        return ZuCatAlbumSharing::setAllowDownloadsForAlbumP(*catalog, albumId, isAllowed.isTrue())
            ->observeP(AlbumErrors::reportIfError_changeSetting(generation));
      });
  model.onOpen("shareAlbumUrl", "returns the album's web link, as soon as it has one", [=] {
    return AnyPromise(
        ZuCatSharing::sharedAlbumUrlP(*catalog, albumId, ZuCatSharing::Link::onceThere));
  });
  model.onOpen("sharingInfo",
               "returns the web link, and the text of a mail that tells friends of it",
               [=] { return AnyPromise(sharingInfoP(*catalog, albumId)); });
}

}  // namespace

Promise<Table> TalAlbumsModel::addToAlbumP(const Ref<Catalog>& catalog, std::string_view albumId,
                                           const Table& assetIds, Generation generation) {
  return ZuCatAlbums::addAssetsToAlbumP(*catalog, albumId, assetIds)
      ->observeP(postOnError(
          generation,
          {.title = fromZString("$$$/Album/AddPhotos/Error/Title=Add Photos Error"),
           .message = fromZString(
               "$$$/Album/AddPhotos/Error/Message=An error occurred while adding photos. Please try again.")},
          "album_import_error"));
}

// Keeps the catalog's order by date, unlike `makeAlbumsViewModel`, which sorts by name. A library
// without albums gives an empty table.
Behavior<Table> TalAlbumsModel::albumNamesB(Catalog& catalog) {
  return ZuCatAlbums::albumsDateSortedB(catalog)->closingMapB([](const Table& albums) {
    Table names;
    for (const Value& album : albums.items()) names.append(album.table()["name"]);
    return names;
  });
}

void TalAlbumsModel::addAlbumOperations(ModelMembers& model, const Ref<Catalog>& catalog,
                                        Generation generation) {
  addRenameAndDelete(model, catalog);
  addPhotoOperations(model, catalog, generation);
  // Goes through `nameOperation` like `renameAlbum`, so a screen can handle the results of both in
  // the same way.
  model.onOpen("createAlbum(name)", "creates an album", [catalog](const Value& name) {
    return nameOperation(
        name, [&](const auto& trimmed) { return ZuCatAlbums::createAlbumP(*catalog, trimmed); });
  });
  model.onOpen("albumDetailViewModelForAlbumId(albumId)", "an album, with its title and cover",
               [=](std::string albumId) { return detailModel(catalog, albumId, generation); });
  model.onOpen("albumListCellViewModelForAlbumId(albumId)", "an album's cover and number of photos",
               [catalog](std::string albumId) { return cellModel(catalog, albumId); });
  // For callers that don't wait for the end: a failure is posted to the user, whereas the
  // `deleteAlbum` that can be opened leaves it to its caller.
  model.onEvent("deleteAlbum(albumId)", "deletes an album; its photos stay in the library",
                [=](std::string_view albumId) {
                  return ZuCatAlbums::deleteAlbumP(*catalog, albumId)
                      ->observeP(postOnError(generation, PhotoChanges::saveError(), ""));
                });
}

Ref<HxModel> TalAlbumsModel::makeAlbumsViewModel(const Ref<Catalog>& catalog,
                                                 Generation generation) {
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"albums", ZuCatAlbums::albumsCaptureDateSortedB(*catalog)->closingMapB(&byName)},
            {"canCreateAlbum", ZuCatSyncStatus::hasCompletedInitialSyncB(*catalog)}}));
  addAlbumOperations(*model, catalog, generation);
  return model;
}

Ref<HxModel> TalAlbumsModel::makeAlbumsSettingsViewModel(const Ref<Catalog>& catalog,
                                                         const std::string& albumId,
                                                         Generation generation) {
  // The whole table is computed again from the latest name, sharing state and download choice when
  // one of them changes. Classic screens get the description of a sheet, newer ones the bare
  // values to lay out themselves.
  auto model = make<HxModel>(combineB(
      [=](const Settings& now) {
        if (generation == Generation::classic) return settingsOf(now);
        return Table{{"name", now.name},
                     {"shared", now.isShared},
                     {"allowDownloads", now.allowsDownloads},
                     {"albumId", albumId}};
      },
      {{&Settings::name, ZuCatAlbums::getAlbumNameB(*catalog, albumId)},
       {&Settings::isShared, ZuCatSharing::isAlbumSharedB(*catalog, albumId)},
       // While the album has no web link, the last known choice stays.
       {&Settings::allowsDownloads,
        ZuCatAlbumSharing::getAllowDownloadsForAlbumB(*catalog, albumId)
            ->filterB([](const Value& choice) { return !choice.isAbsent(); }, {false})}}));
  addRenameAndDelete(*model, catalog);
  model->onEvent("commit(name)", "renames the album", [=](std::string_view text) {
    const std::string name = LkStringUtils::trim(text);
    // An empty name means that the old one stays, and the event succeeds. `renameAlbum` would
    // answer "InvalidName" here, but a sheet that can't be cancelled has to be able to close.
    if (name.empty()) return Promise<void>(Outcome::data(true));
    return Promise<void>(ZuCatAlbums::renameAlbumP(*catalog, albumId, name)
                             ->observeP(AlbumErrors::reportIfError_rename(name, generation)));
  });
  addSharing(*model, catalog, albumId, generation);
  if (generation == Generation::newer)
    model->onOpen("TEMP_extendedModel(function)",
                  "returns these settings as changed by a function of the app",
                  [=](std::string_view function) {
                    // Each opening makes a settings model of its own for the function and uses the
                    // first result as the model. Making it up front would recurse without end,
                    // since a newer model adds this operation again, and capturing `model` would
                    // make it hold a reference to itself.
                    return DwUtils::asModel(DwUtils::hostFunction(function)(
                        Value(makeAlbumsSettingsViewModel(catalog, albumId, generation)))[0]);
                  });
  return model;
}

}  // namespace talvo

#include "catalog/ZuCatAlbumSharing.h"

#include "catalog/ZuCatSharing.h"
#include "documents/SpaceFields.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

Promise<void> writeP(Catalog& catalog, std::string_view type, std::string_view id,
                     const Table& overlay) {
  return catalog.docStore().applyOverlayToDocumentP(
      {{"docType", type}, {"docId", id}, {"overlay", overlay}});
}

/// For each address in lower case, one after the other: the document of its invitation, if any.
template <class F>
Promise<void> forEachInvitationP(Catalog& catalog, const std::string& space, const Table& emails,
                                 F change) {
  return Promise<void>(LkPromises::allP(
      [=, catalog = Ref(&catalog)](std::string email) {
        const std::string address = LkStringUtils::lower(email);
        return catalog->indexStore()
            .queryP("SELECT docId FROM space_user WHERE spaceId == ? AND userEmail == ?",
                    {space, address})
            ->mapP([=](const Outcome& found) -> Resolution {
              const Rows rows = found.isData() ? Parameter<Rows>::read(found[0]) : Rows();
              return change(*catalog, address, rows);
            });
      },
      emails));
}

Promise<void> setP(Catalog& catalog, std::string_view albumId, const Field<bool>& field,
                   bool value) {
  Table overlay;
  field.set(overlay, value);
  return Promise<void>(ZuCatSharing::albumSpaceIdP(catalog, albumId)
                           ->mapDataP([=, catalog = Ref(&catalog)](Value space) -> Resolution {
                             if (!space.isText()) return Outcome::error("AlbumNotShared");
                             return writeP(*catalog, Document::kSpace, space.text(), overlay);
                           }))
      ->runUntilDoneP();
}

Behavior<Value> getB(Catalog& catalog, std::string_view albumId, const Field<bool>& field) {
  return ZuCatSharing::albumSpaceIdB(catalog, albumId)
      ->closingMapSwitchB(
          [catalog = Weak(&catalog), path = field.path()](Value space) -> Behavior<Value> {
            Ref<Catalog> open = catalog.lock();
            if (!space.isText() || !open) return Behavior<Value>(LkReactive::constantB());
            return open->docStore()
                .fieldValueB(Document::kSpace, space.text(), path)
                ->mapB([](Value value) { return value; });
          });
}

}  // namespace

Promise<void> ZuCatAlbumSharing::inviteUsersToAlbumP(Catalog& catalog, std::string_view albumId,
                                                     const Table& emails,
                                                     std::optional<std::string> subtype) {
  return Promise<void>(
             ZuCatSharing::shareAlbumP(catalog, albumId, std::move(subtype))
                 ->mapDataP([=, catalog = Ref(&catalog)](std::string space) {
                   return forEachInvitationP(*catalog, space, emails,
                                             [space](Catalog& catalog, const std::string& address,
                                                     const Rows& known) -> Promise<void> {
                                               if (!known.empty()) return Outcome::data(true);
                                               return writeP(catalog, Document::kSpaceUser,
                                                             LkIdGenerator::uuidInLowercaseHex(),
                                                             {{"space", Table{{"_id", space}}},
                                                              {"user", Table{{"email", address}}}});
                                             });
                 }))
      ->runUntilDoneP();
}

Promise<void> ZuCatAlbumSharing::removeUsersFromAlbumP(Catalog& catalog, std::string_view albumId,
                                                       const Table& emails) {
  return Promise<void>(ZuCatSharing::albumSpaceIdP(catalog, albumId)
                           ->mapDataP([=, catalog = Ref(&catalog)](Value space) -> Resolution {
                             if (!space.isText()) return Outcome::data(true);
                             return forEachInvitationP(
                                 *catalog, std::string(space.text()), emails,
                                 [](Catalog& catalog, const std::string&,
                                    const Rows& known) -> Promise<void> {
                                   if (known.empty()) return Outcome::data(true);
                                   return writeP(catalog, Document::kSpaceUser, known[0].text(0),
                                                 {{"_deleted", true}});
                                 });
                           }))
      ->runUntilDoneP();
}

Promise<void> ZuCatAlbumSharing::setRequireLoginForAlbumP(Catalog& catalog,
                                                          std::string_view albumId,
                                                          bool isRequired) {
  return setP(catalog, albumId, SpaceFields::requiresLogin, isRequired);
}
Promise<void> ZuCatAlbumSharing::setAllowDownloadsForAlbumP(Catalog& catalog,
                                                            std::string_view albumId,
                                                            bool isAllowed) {
  return setP(catalog, albumId, SpaceFields::allowsDownloads, isAllowed);
}
Behavior<Value> ZuCatAlbumSharing::getRequireLoginForAlbumB(Catalog& catalog,
                                                            std::string_view albumId) {
  return getB(catalog, albumId, SpaceFields::requiresLogin);
}
Behavior<Value> ZuCatAlbumSharing::getAllowDownloadsForAlbumB(Catalog& catalog,
                                                              std::string_view albumId) {
  return getB(catalog, albumId, SpaceFields::allowsDownloads);
}

Promise<Value> ZuCatAlbumSharing::getAllowDownloadsForAlbumP(Catalog& catalog,
                                                             std::string_view albumId) {
  return Promise<Value>(ZuCatSharing::albumSpaceIdP(catalog, albumId)
                            ->mapDataP([catalog = Ref(&catalog)](Value space) -> Resolution {
                              if (!space.isText()) return Outcome::data(Value());
                              return catalog->docStore()
                                  .docValueOnceP(Document::kSpace, space.text())
                                  ->mapDataP([](Value document) -> Value {
                                    const Table space =
                                        document.isTable() ? document.table() : Table();
                                    return SpaceFields::allowsDownloads.in(space);
                                  });
                            }));
}

}  // namespace talvo

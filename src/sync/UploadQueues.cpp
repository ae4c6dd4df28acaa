#include "sync/UploadQueues.h"

#include "accounts/ServiceError.h"
#include "core/Format.h"
#include "core/HxDebugTraceback.h"
#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "documents/AlbumFields.h"
#include "documents/AssetFields.h"
#include "documents/CommentFields.h"
#include "documents/SpaceFields.h"
#include "media/ZuOriginalsRecovery.h"
#include "transfers/HxZuSyncConstants.h"
#include "transfers/MembershipRequest.h"
#include "transfers/ZuCentralUploadTask.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

using HxZuSyncCycle::Context;
using LkTableUtils::derefOpt;
using Text = std::string_view;

constexpr double kAtOnce = 5;
constexpr const char* kUploadsFailed = "all uploads failed";

Log& log() { return LkLogging::log("HxZuSyncCycle"); }

/// How many documents are uploaded at once, by all catalogs of the thread: fewer after timeouts.
struct Concurrency final : ModuleState {
  static constexpr int kMost = 5;
  int now = kMost;
};

struct Waiting {
  std::string docId;
  int64_t changeCounter;
};

std::string statusOf(const Value& info) {
  const Value status = derefOpt(info, "status_code");
  return status.isText() ? std::string(status.text()) : "";
}
/// For an address: with ";" between them.
std::string joined(const std::vector<std::string>& ids) {
  std::string text;
  for (const std::string& id : ids) text += (text.empty() ? "" : "%3B") + id;
  return text;
}

Promise<Table> documentP(const Context& context, Text type, Text id) {
  return context.download.docStore->docValueOnceP(type, id)->mapDataP(
      [](const Table& document, const Value&) { return document; });
}

Promise<void> deleteHereP(const Context& context, Text type, Text id) {
  const Table entry{{"_id", id}, {"deleted", true}};
  return HxZuDownloadTask::receiveP(context.download, Table::list({entry}), type);
}
/// Deletes here what the service no longer has.
Promise<void> deleteHereP(const Context& context, Text type, const std::vector<Waiting>& gone) {
  Table ids;
  for (const Waiting& each : gone) {
    context.memory->postponed.remove(each.docId);
    ids.append(each.docId);
  }
  return Promise<void>(LkPromises::allP(
      [context, type = std::string(type)](Text id) { return deleteHereP(context, type, id); }, ids,
      kAtOnce));
}

void postpone(const Context& context, const std::vector<Waiting>& documents, const Value& failure) {
  for (const Waiting& each : documents)
    context.memory->postponed.add(each.docId, each.changeCounter, failure.toText());
}

/// Has the document wait behind all others of its kind.
Promise<void> bumpUploadWaveP(const Context& context, const std::string& type,
                              const std::string& id, int uploadOrder) {
  return context.download.indexStore
      ->queryP("SELECT max( uploadWave ) FROM zuUploadStatus WHERE uploadOrder == ?", {uploadOrder})
      ->mapDataP([=](const Rows& rows) {
        Table overlay;
        Document::uploadWave.set(overlay, std::max<int64_t>(1, rows[0].integer(0)) + 1);
        return context.download.docStore->applyOverlayToDocumentP(
            {{"docType", type}, {"docId", id}, {"overlay", overlay}});
      });
}

// Documents, one by one.

/// Some documents that are uploaded at once.
class UploadPass final : public Object {
 public:
  explicit UploadPass(const Context& context)
      : context_(context), capture_(context.download.errorCapture->begin("processOneUploadP")) {}
  std::string_view className() const noexcept override { return "UploadPass"; }

  /// The rows as the queue gives them.
  Promise<void> runP(const Rows& rows) {
    Table list;
    // Deletions go alone: what shares the same anew is refused as long as the old share is there.
    const bool deletes = rows[0].text(2) == "deleted";
    for (auto [id, type, status, order] : rows.as<Text, Text, Text, int>())
      if (order == rows[0].integer(3) && (status == "deleted") == deletes)
        list.append(Table::list({id, type, status, order}));
    const int count = static_cast<int>(list.length());
    return LkPromises::allP(
               [self = Ref(this)](const Table& row) {
                 return self->uploadP(make<Upload>(row[1].text(), row[2].text(), row[3].text(),
                                                   static_cast<int>(row[4].number())));
               },
               list, Universe::current().state<Concurrency>().now)
        ->mapDataP([self = Ref(this), count](bool) {
          int& concurrency = Universe::current().state<Concurrency>().now;
          if (self->timeouts_ > 0) {
            concurrency = std::max(1, count - self->timeouts_);
          } else {
            concurrency = std::min(Concurrency::kMost, concurrency + 1);
          }
          self->areAllRefused = self->refused_ == count;
          return Resolved<void>();
        });
  }
  bool hasMoved = false;
  bool areAllRefused = false;

 private:
  struct Upload final : Object {
    Upload(Text id, Text type, Text status, int order)
        : id(id), type(type), uploadStatus(status), order(order) {}
    std::string_view className() const noexcept override { return "UploadPass::Upload"; }
    const std::string id, type, uploadStatus;
    const int order;
    Table before;
    std::string httpStatus;
    Ref<ErrorCapture> capture;
  };

  Promise<void> uploadP(const Ref<Upload>& upload) {
    upload->capture = capture_->begin(upload->id);
    upload->capture->set("docType", upload->type);
    upload->capture->set("uploadStatus", upload->uploadStatus);
    return documentP(context_, upload->type, upload->id)
        ->mapDataP([self = Ref(this), upload](const Table& document) {
          upload->before = document;
          const HxZuDownloadTask::Context& context = self->context_.download;
          return ZuCentralUploadTask::uploadP(
              {.docStore = context.docStore,
               .indexStore = context.indexStore,
               .docType = upload->type,
               .docId = upload->id,
               .uploadStatus = upload->uploadStatus,
               .zuUser = context.zuUser,
               .catalogUrl = context.catalogUrl,
               .recoveryEffortOriginalP = ZuOriginalsRecovery::recoveryEffortOriginalP,
               .errorCaptureForDoc = upload->capture});
        })
        ->mapP([self = Ref(this), upload](const Outcome& outcome) {
          self->report(*upload, outcome);
          return outcome.isData() ? Promise<void>(Outcome::data(true))
                                  : self->takeFailureP(upload, outcome);
        })
        ->mapDataP([self = Ref(this), upload] {
          return documentP(self->context_, upload->type, upload->id);
        })
        ->mapDataP(
            [self = Ref(this), upload](const Table& after) { return self->judgeP(upload, after); });
  }

  void report(const Upload& upload, const Outcome& outcome) const {
    auto& reports = context_.memory->reports;
    if (outcome.isData()) {
      reports.erase(upload.id);
      return;
    }
    const Value& info = outcome[1];
    std::string text = formatText(
        "upload task for %s %s %s finished with status %s %s %s", upload.type, upload.id,
        upload.uploadStatus, outcome.status(), outcome.message(),
        LkTableArchiving::simpleTableToChunkString(info.isTable() ? info.table() : Table()));
    log().warn("%s", text);
    reports[upload.id] = text + "\n\n" + HxDebugTraceback::traceback().toText() + "\n\n";
  }

  /// Looks what the service has of a document that it didn't take.
  Promise<void> takeFailureP(const Ref<Upload>& upload, const Outcome& outcome) {
    constexpr int kBehindAddress = 3;
    if (derefOpt(outcome[kBehindAddress], "errorCodeString") == "hx_err_timeout") timeouts_++;
    upload->httpStatus = statusOf(outcome[1]);
    if (ServiceError::saysMissing(outcome[1])) return takeMissingP(upload);
    // A comment has no address of its own before it is sent, and never changes after that.
    if (upload->httpStatus.empty() || upload->type == Document::kComment)
      return Outcome::data(true);

    upload->capture->set("didAttemptReload", true);
    upload->capture->set("didReloadBecause", Table{{"status", outcome.status()},
                                                   {"data", outcome.message()},
                                                   {"headers", outcome[1]},
                                                   {"docUrl", outcome[2]}});
    return Promise<void>(
        HxZuDownloadTask::reloadDocumentP(context_.download, upload->type, outcome[2].text())
            ->mapP([self = Ref(this), upload](const Outcome& reload) -> Resolution {
              if (ServiceError::saysMissing(reload[1])) return self->takeMissingP(upload);
              if (!reload.isData())
                upload->capture->set("reloadResult", Table{{"status", reload.status()},
                                                           {"data", reload.message()},
                                                           {"headers", reload[1]}});
              return Outcome::data(true);
            }));
  }

  /// Only what the service has had can be gone there, and what belongs to something deleted.
  Promise<void> takeMissingP(const Ref<Upload>& upload) {
    const Table& document = upload->before;
    const bool hasBeenSent = document["_serverProvidedMetadata"].isTable() ||
                             Document::created.in(document) ||
                             Document::uploadedValues.in(document);
    if (hasBeenSent) return deleteHereP(context_, upload->type, upload->id);
    Table owners;
    auto addOwner = [&](Text type, const Value& id) {
      if (id.isText()) owners.append(Table::list({type, id}));
    };
    if (upload->type == Document::kComment) {
      addOwner(Document::kAsset, CommentFields::localAsset.in(document));
      addOwner(Document::kSpace, CommentFields::localSpace.in(document));
    } else if (upload->type == Document::kSpace) {
      addOwner(Document::kAsset, SpaceFields::localAsset.in(document));
      addOwner(Document::kAlbum, SpaceFields::localAlbum.in(document));
    }
    return LkPromises::mapArrayP(
               [context = context_](const Table& owner) {
                 return documentP(context, owner[1].text(), owner[2].text())
                     ->mapP([](const Outcome& found) {
                       // As for an id of another type. It would hold up all other uploads.
                       if (found.isError()) return Outcome::data(false);
                       if (found.isCanceled()) return found;
                       return Outcome::data(Document::isDeleted(found[0].table()));
                     });
               },
               owners)
        ->mapDataP([self = Ref(this), upload](const Table& areDeleted) -> Promise<void> {
          const Args found = areDeleted.items();
          if (std::ranges::none_of(found, &Value::isTrue)) return Outcome::data(true);
          return deleteHereP(self->context_, upload->type, upload->id);
        });
  }

  static Table withoutMarks(const Table& document) {
    Table copy = document.copy();
    for (const char* mark : {"_changeCounter", "_bump"}) copy.set(mark, {});
    if (const Value& local = document["_localOnly"]; local.isTable()) {
      Table notes = local.table().copy();
      for (const char* mark : {"_bump", "uploadWave"}) notes.set(mark, {});
      copy.set("_localOnly", notes.empty() ? Value() : notes);
    }
    return copy;
  }

  Promise<void> judgeP(const Ref<Upload>& upload, const Table& after) {
    constexpr int kLevels = 21;
    if (!LkTableUtils::deepEquals(withoutMarks(upload->before), withoutMarks(after), kLevels)) {
      hasMoved = true;
      context_.memory->postponed.remove(upload->id);
      return Outcome::data(true);
    }
    auto postponeIt = [self = Ref(this), upload](const Table& document) {
      postpone(self->context_, {{upload->id, Document::changeCounter.in(document).value_or(0)}},
               kUploadsFailed);
      return Resolved<void>();
    };
    if (!ZuCentralUploadUtils::isRefusal(upload->httpStatus))
      return Promise<Table>(Outcome::data(after))->mapDataP(postponeIt);
    refused_++;
    return bumpUploadWaveP(context_, upload->type, upload->id, upload->order)
        ->mapDataP([self = Ref(this), upload] {
          return documentP(self->context_, upload->type, upload->id);
        })
        ->mapDataP(postponeIt);
  }

  const Context context_;
  const Ref<ErrorCapture> capture_;
  int timeouts_ = 0;
  int refused_ = 0;
};

/// The first rows of the queue without what is postponed; if there are none, those whose pause is
/// over.
Promise<Rows> rowsP(const Context& context, const char* sql, const Values& arguments = {},
                    Postponed::Which without = Postponed::Which::all) {
  const Postponed& postponed = context.memory->postponed;
  Promise<Rows> fresh = context.download.indexStore->queryP(sql, arguments, postponed.ids(without));
  if (postponed.empty() || without == Postponed::Which::pausing) return fresh;
  return fresh->mapDataP([=](const Rows& rows) {
    if (!rows.empty()) return Promise<Rows>(Outcome::data(rows));
    return context.download.indexStore->queryP(
        sql, arguments, context.memory->postponed.ids(Postponed::Which::pausing));
  });
}

// Memberships in albums.

/// Photos that are put into one album in one go, or taken out.
struct Batch {
  std::string album;
  bool isRemoval;
  std::vector<Waiting> memberships;
  std::vector<std::string> assets;  // of the memberships
};

class AlbumPass final : public Object {
 public:
  AlbumPass(const Context& context, std::vector<Batch> batches)
      : context_(context), batches_(std::move(batches)) {}
  std::string_view className() const noexcept override { return "AlbumPass"; }

  /// One after the other, since a photo may be taken out and put in again.
  Promise<void> runP() {
    if (next_ == batches_.size()) return Outcome::data(true);
    const Batch& batch = batches_[next_++];
    return (batch.isRemoval ? removeP(batch) : addP(batch))->mapDataP([self = Ref(this)] {
      return self->mustEnd_ ? Promise<void>(Outcome::data(true)) : self->runP();
    });
  }
  bool hasMoved = false;

 private:
  std::string url(const Batch& batch) const {
    return context_.download.catalogUrl + "/albums/" + batch.album + "/assets";
  }
  void postponeAll(const std::vector<Waiting>& memberships, const Value& failure) {
    mustEnd_ = true;
    postpone(context_, memberships, failure);
  }

  Promise<void> removeP(const Batch& batch) {
    return context_.download.zuUser
        ->getP(url(batch) + "?asset_ids=" + joined(batch.assets), {.requestMethod = "DELETE"})
        ->mapP([self = Ref(this), &batch](const Outcome& outcome) -> Promise<void> {
          if (ServiceError::saysDeleted(outcome[1])) {
            self->hasMoved = true;
            return deleteHereP(self->context_, Document::kAlbumAsset, batch.memberships);
          }
          self->postponeAll(batch.memberships, outcome[0]);
          return Outcome::data(true);
        });
  }

  Promise<void> addP(const Batch& batch) {
    std::vector<MembershipRequest::Membership> memberships;
    for (size_t i = 0; i < batch.assets.size(); i++)
      memberships.push_back({batch.memberships[i].docId, batch.assets[i]});
    return context_.download.zuUser
        ->putP(url(batch), MembershipRequest::body(memberships),
               ZuCentralUploadUtils::jsonOptions("PUT"))
        ->mapP([self = Ref(this), &batch](const Outcome& outcome) {
          return self->takeAnswerP(batch, outcome);
        });
  }

  Promise<void> takeAnswerP(const Batch& batch, const Outcome& outcome) {
    const MembershipRequest::Answer answer(outcome.isData() ? outcome[0] : Value());
    Table steps;  // places in the batch, each with what the service said
    for (size_t i = 0; i < batch.assets.size(); i++) {
      const std::string& asset = batch.assets[i];
      auto refusal = std::ranges::find(answer.refused, asset, &MembershipRequest::Refusal::asset);
      if (answer.isAlbumGone) {
        steps.append(Table::list({i, "missing"}));
      } else if (std::ranges::find(answer.completed, asset) != answer.completed.end()) {
        steps.append(Table::list({i, "completed"}));
      } else if (refusal != answer.refused.end()) {
        steps.append(Table::list({i, refusal->code, refusal->existing}));
      } else {
        postponeAll({batch.memberships[i]}, outcome[0]);
      }
    }
    return Promise<void>(LkPromises::allP(
        [self = Ref(this), &batch](const Table& step) {
          const auto place = static_cast<size_t>(step[1].number());
          return self->takeP(batch, place, step[2], step[3]);
        },
        steps, kAtOnce));
  }

  Promise<void> takeP(const Batch& batch, size_t place, const Value& said, const Value& existing) {
    const Waiting& membership = batch.memberships[place];
    if (said == "missing" || said == 1000) return takeMissingP(batch, place);
    if (said == 1002 && existing.isTable()) return takeExistingP(membership, existing.table());
    if (said == 1029) return renewP(batch, place);
    if (said != "completed") {
      postponeAll({membership}, "Got error " + said.toText() + " for a photo in an album");
      return bumpUploadWaveP(context_, std::string(Document::kAlbumAsset), membership.docId,
                             HxZuSyncConstants::uploadOrderForDocType(Document::kAlbumAsset));
    }
    noteMoved(membership);
    Table overlay;
    Document::uploadedValues.set(overlay, Table());
    return changeP(membership.docId, overlay);
  }
  void noteMoved(const Waiting& membership) {
    hasMoved = true;
    context_.memory->postponed.remove(membership.docId);
  }
  Promise<void> changeP(const std::string& id, const Table& overlay) {
    return context_.download.docStore->applyOverlayToDocumentP(
        {{"docType", Document::kAlbumAsset}, {"docId", id}, {"overlay", overlay}});
  }

  /// The service doesn't know the photo, or the album. If it was deleted the membership goes, too;
  /// otherwise it has still to be sent.
  Promise<void> takeMissingP(const Batch& batch, size_t place) {
    return documentP(context_, Document::kAlbum, batch.album)
        ->mapDataP([self = Ref(this), &batch, place](const Table& album) {
          return documentP(self->context_, Document::kAsset, batch.assets[place])
              ->mapDataP([=, &batch](const Table& asset) {
                const Waiting& membership = batch.memberships[place];
                if (!Document::isDeleted(album) && !Document::isDeleted(asset)) {
                  self->postponeAll({membership}, "A photo or its album isn't on the service yet");
                  return Promise<void>(Outcome::data(true));
                }
                self->noteMoved(membership);
                return deleteHereP(self->context_, Document::kAlbumAsset, membership.docId);
              });
        });
  }

  /// Somebody else has put the photo into the album; or it was taken out here, which the service
  /// doesn't know yet, and put in again.
  Promise<void> takeExistingP(const Waiting& membership, const Table& existing) {
    noteMoved(membership);
    return HxZuDownloadTask::receiveP(context_.download, Table::list({existing}),
                                      Document::kAlbumAsset)
        ->mapDataP([self = Ref(this), membership, existing]() -> Promise<void> {
          const std::string id = existing["_id"].toText();
          if (id == membership.docId) return Outcome::data(true);
          return self->takeOverP(membership.docId, id)->mapDataP([self, membership] {
            return deleteHereP(self->context_, Document::kAlbumAsset, membership.docId);
          });
        });
  }
  /// Keeps the one membership in place of the other, as long as the user wants that.
  Promise<void> takeOverP(const std::string& from, const std::string& to) {
    return documentP(context_, Document::kAlbumAsset, from)
        ->mapDataP([self = Ref(this), to](const Table& wanted) {
          return documentP(self->context_, Document::kAlbumAsset, to)
              ->mapDataP([self, to, wanted](const Table& kept) -> Promise<void> {
                if (Document::isDeleted(wanted) || !Document::isDeleted(kept))
                  return Outcome::data(true);
                self->mustEnd_ = true;  // its removal may be next
                return self->changeP(to, {{"_deleted", Table{{"_delete", true}}}});
              });
        });
  }

  /// The id belongs to another membership.
  Promise<void> renewP(const Batch& batch, size_t place) {
    noteMoved(batch.memberships[place]);
    return deleteHereP(context_, Document::kAlbumAsset, batch.memberships[place].docId)
        ->mapDataP([self = Ref(this), &batch, place] {
          Table overlay;
          AlbumAssetFields::album.set(overlay, batch.album);
          AlbumAssetFields::asset.set(overlay, batch.assets[place]);
          return self->changeP(LkIdGenerator::uuidInLowercaseHex(), overlay);
        });
  }

  const Context context_;
  const std::vector<Batch> batches_;
  size_t next_ = 0;
  bool mustEnd_ = false;  // what is behind has to be looked at anew
};

}  // namespace

Promise<void> UploadQueues::reviewPostponedP(const Context& context) {
  context.memory->isTurnOfPostponed = !context.memory->isTurnOfPostponed;
  if (context.memory->postponed.empty()) return Outcome::data(true);
  const Table ids = context.memory->postponed.ids();
  return context.download.indexStore
      ->queryP(
          "SELECT docId, changeCounter FROM zuUploadStatus JOIN TEMP_ids USING( docId ) WHERE "
          "zuUploadStatus != '_conflict'",
          {}, ids)
      ->mapDataP([memory = context.memory, ids](const Rows& rows) {
        std::map<Text, int64_t> waiting;
        for (auto [id, counter] : rows.as<Text, int64_t>()) waiting.emplace(id, counter);
        for (const Value& id : ids.items()) {
          auto found = waiting.find(id.text());
          if (found == waiting.end() || !memory->postponed.has(id.text(), found->second))
            memory->postponed.remove(id.text());
        }
        return Resolved<void>();
      });
}

namespace {

/// Where the service has still to copy originals from, for copies that were made without a file.
Promise<Table> neededMastersP(const Context& context) {
  auto masterP = [context](Text id) {
    return documentP(context, Document::kAsset, id)->mapDataP([](const Table& photo) {
      const bool hasFile = AssetFields::originalFilePath.in(photo).has_value();
      return std::string(hasFile ? "" : AssetFields::copyMasterFrom.in(photo).value_or(""));
    });
  };
  // Imported photos have a reference to their file: few are left to look at.
  return context.download.indexStore
      ->queryP(
          "SELECT docId FROM zuUploadStatus WHERE docType == 'asset' AND zuUploadStatus != "
          "'deleted' AND NOT EXISTS ( SELECT 1 FROM cacheReferences WHERE cacheReferences.docId == "
          "zuUploadStatus.docId AND renditionName == 'original' )")
      ->mapDataP([masterP](const Rows& unsent) {
        Table copies;
        for (Row row : unsent) copies.append(row.value(0));
        return LkPromises::mapArrayP(masterP, copies);
      });
}

Promise<bool> deletePhotosP(const Context& context, const std::vector<Waiting>& photos) {
  if (photos.empty()) return Outcome::data(false);
  std::vector<std::string> ids;
  for (const Waiting& each : photos) ids.push_back(each.docId);
  return context.download.zuUser
      ->getP(context.download.catalogUrl + "/assets?asset_ids=" + joined(ids),
             {.requestMethod = "DELETE"})
      ->mapP([=](const Outcome& outcome) -> Promise<bool> {
        if (ServiceError::saysDeleted(outcome[1]))
          return deleteHereP(context, Document::kAsset, photos)->mapDataP([] { return true; });
        postpone(context, photos, outcome[0]);
        return Outcome::data(false);
      });
}

}  // namespace

Promise<bool> UploadQueues::processDeleteQueueP(const Context& context) {
  // With "+" this asks the index of deletions, not that of types.
  return rowsP(context,
               "SELECT docId, changeCounter FROM zuUploadStatus WHERE zuUploadStatus == 'deleted' "
               "AND +docType == 'asset' AND docId NOT IN ( SELECT docId FROM TEMP_ids ) ORDER BY "
               "captureDate DESC, validRev LIMIT 100")
      ->mapDataP([context](const Rows& rows) -> Promise<bool> {
        if (rows.empty()) return Outcome::data(false);
        std::vector<Waiting> photos;
        for (auto [id, counter] : rows.as<Text, int64_t>())
          photos.push_back({std::string(id), counter});
        // With a photo goes its original: copies get theirs first.
        return neededMastersP(context)->mapDataP([=](const Table& masters) {
          std::vector<Waiting> free = photos;
          std::erase_if(free, [&](const Waiting& photo) {
            return std::ranges::any_of(masters.items(), [&](const Value& master) {
              return master.text().find("/assets/" + photo.docId + "/") != Text::npos;
            });
          });
          return deletePhotosP(context, free);
        });
      });
}

Promise<bool> UploadQueues::processUploadQueueP(const Context& context, Urgency urgency) {
  const int memberships = HxZuSyncConstants::uploadOrderForDocType(Document::kAlbumAsset);
  return rowsP(
             context,
             "SELECT docId, docType, zuUploadStatus, uploadOrder FROM zuUploadStatus WHERE "
             "zuUploadStatus != '_conflict' AND docType != 'album_asset' AND ( docType != "
             "'asset' OR zuUploadStatus != 'deleted' ) AND uploadOrder < ? AND docId NOT IN ( "
             "SELECT docId FROM TEMP_ids ) ORDER BY uploadOrder, uploadWave, zuUploadStatus, "
             "captureDate DESC, validRev LIMIT 4",
             {urgency == Urgency::beforeMemberships ? memberships : 1e9},
             context.memory->isTurnOfPostponed ? Postponed::Which::pausing : Postponed::Which::all)
      ->mapDataP([context, urgency](const Rows& rows) -> Promise<bool> {
        if (rows.empty()) return Outcome::data(false);
        auto pass = make<UploadPass>(context);
        return pass->runP(rows)->mapDataP([=]() -> Promise<bool> {
          // Those behind a refused document may be fine.
          const bool isTurnOver = std::exchange(context.memory->isTurnOfPostponed, false);
          if (!pass->hasMoved && (pass->areAllRefused || isTurnOver))
            return processUploadQueueP(context, urgency);
          return Outcome::data(pass->hasMoved);
        });
      });
}

Promise<bool> UploadQueues::processAlbumAssetQueueP(const Context& context) {
  // A photo that is postponed for an album isn't put there or taken out by another membership
  // meanwhile: the order counts.
  return rowsP(context,
               "SELECT docId, albumId, assetId, zuUploadStatus, changeCounter FROM zuUploadStatus "
               "AS membership WHERE docType == 'album_asset' AND docId NOT IN ( SELECT docId FROM "
               "TEMP_ids ) AND NOT EXISTS( SELECT 1 FROM TEMP_ids CROSS JOIN zuUploadStatus AS "
               "earlier "
               "USING( docId ) WHERE earlier.albumId == membership.albumId AND earlier.assetId == "
               "membership.assetId ) ORDER BY albumId, changeCounter, zuUploadStatus LIMIT 50")
      ->mapDataP([context](const Rows& rows) -> Promise<bool> {
        std::vector<Ref<AlbumPass>> passes;
        std::vector<Batch> batches;
        auto endAlbum = [&] {
          if (!batches.empty())
            passes.push_back(make<AlbumPass>(context, std::exchange(batches, {})));
        };
        for (auto [id, album, asset, status, counter] :
             rows.as<Text, Text, Text, Text, int64_t>()) {
          const bool isRemoval = status == "deleted";
          if (!batches.empty() && batches.back().album != album) endAlbum();
          // A second membership of a photo needs an answer of its own.
          if (batches.empty() || batches.back().isRemoval != isRemoval ||
              std::ranges::find(batches.back().assets, asset) != batches.back().assets.end())
            batches.push_back({std::string(album), isRemoval, {}, {}});
          batches.back().memberships.push_back({std::string(id), counter});
          batches.back().assets.emplace_back(asset);
        }
        endAlbum();
        Table list;
        for (const auto& pass : passes) list.append(pass);
        return LkPromises::allP([](const Ref<AlbumPass>& pass) { return pass->runP(); }, list,
                                kAtOnce)
            ->mapDataP([passes](bool) {
              return std::ranges::any_of(passes, [](const auto& pass) { return pass->hasMoved; });
            });
      });
}

}  // namespace talvo

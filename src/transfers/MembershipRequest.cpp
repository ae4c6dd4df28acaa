/*
 * Turns memberships into one JSON object with an `assets` array, and sorts the response into
 * completed and refused assets. The two lists are read independently, so one response can fill
 * both.
 */
#include "transfers/MembershipRequest.h"

#include "accounts/ServiceError.h"
#include "core/Call.h"
#include "core/LkTableUtils.h"
#include "util/LkJsonEncoder.h"

namespace talvo::MembershipRequest {

using LkTableUtils::derefOpt;

std::string body(const std::vector<Membership>& memberships) {
  Table assets;
  for (const Membership& each : memberships)
    assets.append(Table{{"_id", each.asset}, {"album_asset_id", each.id}});
  return LkJsonEncoder::encodeZuUploadJson(Table{{"assets", assets}});
}

Answer::Answer(const Value& body) {
  const Table answer = ServiceError(body).record;
  const Value& assets = answer["assets"];
  const Value& errors = answer["errors"];
  auto assetOf = [](const Value& entry) { return derefOpt(entry, "_id").toText(); };
  if (assets.isTable())
    for (const Value& entry : assets.table().items()) completed.push_back(assetOf(entry));
  if (!errors.isTable()) return;
  for (const Value& entry : errors.table().items()) {
    const Value code = derefOpt(entry, "code"), existing = derefOpt(entry, "album_asset");
    // A code that is absent or doesn't fit an int becomes 0, so the refusal is still listed.
    refused.push_back({assetOf(entry), Parameter<int>::fits(code) ? Parameter<int>::read(code) : 0,
                       existing.tableOrEmpty()});
  }
  // Errors under these names concern the album as a whole, and one entry under either is enough.
  for (const char* field : {"album", "album_id"})
    isAlbumGone = isAlbumGone || !derefOpt(errors, field, 1).isAbsent();
}

}  // namespace talvo::MembershipRequest

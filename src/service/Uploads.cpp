/*
 * Receives the master of a photo in several parts. `start` creates a row in `uploads`, whose id
 * becomes part of the address for the next requests. `putPart` stores a part as a file of its own,
 * and `finish` checks the client's list of parts, joins their files and passes the result to
 * `putMaster`. `cancel` drops the upload and its parts instead. Files that aren't needed any more
 * are only noted with `deleteLater`.
 */
#include "service/Uploads.h"

#include "util/LkIdGenerator.h"

namespace talvo::cloud {

namespace {

/// Returns the address of the master, which is the path in front of "/parts".
std::string masterOf(const Exchange& exchange) {
  // From ".../master/parts/{upload}" this leaves ".../master".
  return exchange.path.substr(0, exchange.path.find("/parts"));
}

}  // namespace

Uploads::Uploads(Storage& storage, Binaries& binaries, const std::string& url, Routes& routes)
    : storage_(storage), binaries_(binaries), url_(url) {
  const std::string parts =
      "/v1.0/catalogs/{catalog}/assets/{asset}/revisions/{revision}/master/parts";
  routes.add(Access::member, "PUT " + parts, this, &Uploads::start);
  routes.add(Access::member, "PUT " + parts + "/{upload}/{number}", this, &Uploads::putPart);
  routes.add(Access::member, "POST " + parts + "/{upload}", this, &Uploads::finish);
  routes.add(Access::member, "DELETE " + parts + "/{upload}", this, &Uploads::cancel);
}

HttpResponse Uploads::start(const Exchange& exchange) {
  Document asset = binaries_.assetOf(exchange);
  std::string id = LkIdGenerator::uuidInLowercaseHex();
  // The media type is kept in the row, because `finish` takes it from there. The 0 stands for
  // `isFinished`.
  storage_.database().exec("INSERT INTO uploads VALUES( ?, ?, ?, ?, ?, 0 )", id, asset.catalog,
                           asset.id, exchange.id("revision"), Binaries::mediaTypeOf(exchange));
  std::string address = exchange.path + "/" + id;
  return jsonAnswer(201, Table{{"links", Table{{"self", linkTo(address)}}},
                               {"link_templates",
                                Table{{"/rels/create_part", linkTo(address + "/{part_number}")}}}});
}

Table Uploads::uploadOf(const Exchange& exchange) {
  // All four ids must match, so an upload can't be reached through another asset or revision.
  auto upload = storage_.database().exec(
      "SELECT type, isFinished FROM uploads WHERE id = ? AND catalog = ? AND asset = ? AND "
      "revision = ?",
      exchange.id("upload"), exchange.id("catalog"), exchange.id("asset"), exchange.id("revision"));
  if (!upload) refuseAsUnknown("There is no such upload");
  return *upload;
}

// Takes a double because `finish` gets its numbers from JSON. 2.0 finds part 2, while 1.5 finds
// nothing.
std::optional<std::string> Uploads::partOf(const std::string& upload, double number) {
  const auto row = storage_.database().exec(
      "SELECT file FROM parts WHERE upload = ? AND number = ?", upload, number);
  return row ? std::optional((*row)["file"].toText()) : std::nullopt;
}

HttpResponse Uploads::putPart(const Exchange& exchange) {
  if (uploadOf(exchange)["isFinished"] == 1) refuseAsUnknown("The upload has ended");
  const std::string& upload = exchange.id("upload");
  int number = std::stoi(exchange.id("number"));
  // A part may be sent again and then replaces the earlier one. If the bytes are the same, so is
  // the file's name, and the new row keeps the file from being deleted.
  if (auto before = partOf(upload, number)) storage_.deleteLater(*before);
  const std::string file = storage_.store(exchange.request.body.view());
  storage_.database().exec("INSERT OR REPLACE INTO parts VALUES( ?, ?, ? )", upload, number, file);
  // The ETag is the file's name, thus the digest of the bytes. `finish` expects it without the
  // quotation marks.
  return emptyAnswer(201, {{"ETag", "\"" + file + "\""}});
}

HttpResponse Uploads::finish(const Exchange& exchange) {
  Table upload = uploadOf(exchange);
  HttpResponse response = emptyAnswer(202, {{"Location", url_ + masterOf(exchange)}});
  // A repeated request gets the same answer. It has to be recognized before the list is checked,
  // since the parts are gone by now.
  if (upload["isFinished"] == 1) return response;

  Value parts = exchange.json()["parts"];
  if (!parts.isTable() || parts.table().empty()) refuseAsInvalid();
  std::vector<std::string> files;
  double last = 0;
  for (const Value& part : parts.table().items()) {
    if (!part.isTable() || !part.table()["part_number"].isNumber()) refuseAsInvalid();
    double number = part.table()["part_number"].number();
    auto file = partOf(exchange.id("upload"), number);
    // Numbers must rise and be above 0, but may have gaps: 1, 3 is accepted, while 2, 1 and 1, 1
    // are refused. The comparison of the etag makes sure that the client means the bytes that are
    // stored.
    if (!file || part.table()["etag"] != *file || number <= last) refuseAsInvalid();
    files.push_back(std::move(*file));
    last = number;
  }
  Document asset = binaries_.assetOf(exchange);
  binaries_.putMaster(exchange, std::move(asset), masterOf(exchange), upload["type"].toText(),
                      storage_.join(files));
  // An upload with a single part yields a joined file of the same name as the part. It is noted
  // for deletion here, but stays as long as a row in `binaries` refers to it.
  deleteParts(exchange.id("upload"));
  // The row is kept, so that `finish` recognizes a repetition and `putPart` refuses further parts.
  storage_.database().exec("UPDATE uploads SET isFinished = 1 WHERE id = ?", exchange.id("upload"));
  return response;
}

HttpResponse Uploads::cancel(const Exchange& exchange) {
  // Called only for its refusal if there is no such upload.
  uploadOf(exchange);
  deleteParts(exchange.id("upload"));
  storage_.database().exec("DELETE FROM uploads WHERE id = ?", exchange.id("upload"));
  return emptyAnswer(204);
}

void Uploads::deleteParts(const std::string& upload) {
  // Deletes the rows and returns their files in one statement, so no name is lost in between.
  Table files = storage_.database().gatherArrayOfArray(
      "DELETE FROM parts WHERE upload = ? RETURNING file", upload);
  for (const Value& row : files.items()) storage_.deleteLater(row.table()[1].toText());
}

}  // namespace talvo::cloud

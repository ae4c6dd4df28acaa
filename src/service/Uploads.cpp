#include "service/Uploads.h"

#include "util/LkIdGenerator.h"

namespace talvo::cloud {

namespace {

/// Returns the address of the master, which is the path in front of "/parts".
std::string masterOf(const Exchange& exchange) {
  return exchange.path.substr(0, exchange.path.find("/parts"));
}

std::string tagOf(const Storage::Part& part) {
  return part.file + "-" + std::to_string(part.start);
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
  storage_.database().exec("INSERT INTO uploads VALUES( ?, ?, ?, ?, ?, 0 )", id, asset.catalog,
                           asset.id, exchange.id("revision"), Binaries::mediaTypeOf(exchange));
  std::string address = exchange.path + "/" + id;
  return jsonAnswer(201, Table{{"links", Table{{"self", linkTo(address)}}},
                               {"link_templates",
                                Table{{"/rels/create_part", linkTo(address + "/{part_number}")}}}});
}

Table Uploads::uploadOf(const Exchange& exchange) {
  auto upload = storage_.database().exec(
      "SELECT type, isFinished FROM uploads WHERE id = ? AND catalog = ? AND asset = ? AND "
      "revision = ?",
      exchange.id("upload"), exchange.id("catalog"), exchange.id("asset"), exchange.id("revision"));
  if (!upload) refuseAsUnknown("There is no such upload");
  return *upload;
}

std::optional<Storage::Part> Uploads::partOf(const std::string& upload, double number) {
  const auto row = storage_.database().exec(
      "SELECT file, start, size FROM uploadedParts WHERE upload = ? AND number = ?", upload,
      number);
  if (!row) return std::nullopt;
  Storage::Part part{.file = (*row)["file"].toText(),
                     .start = static_cast<uint64_t>((*row)["start"].number()),
                     .size = static_cast<uint64_t>((*row)["size"].number())};
  if (!storage_.has(part)) return std::nullopt;
  return part;
}

HttpResponse Uploads::putPart(const Exchange& exchange) {
  if (uploadOf(exchange)["isFinished"] == 1) refuseAsUnknown("The upload has ended");
  const std::string& upload = exchange.id("upload");
  int number = std::stoi(exchange.id("number"));
  const std::string_view bytes = exchange.request.body.view();
  auto part = partOf(upload, number);
  if (!part || storage_.open(*part).view() != bytes) {
    if (part) storage_.deleteLater(part->file);
    part = storage_.appendPart(upload, bytes);
    storage_.database().exec("INSERT OR REPLACE INTO uploadedParts VALUES( ?, ?, ?, ?, ? )", upload,
                             number, part->file, part->start, part->size);
  }
  return emptyAnswer(201, {{"ETag", "\"" + tagOf(*part) + "\""}});
}

HttpResponse Uploads::finish(const Exchange& exchange) {
  Table upload = uploadOf(exchange);
  HttpResponse response = emptyAnswer(202, {{"Location", url_ + masterOf(exchange)}});
  if (upload["isFinished"] == 1) return response;

  Value parts = exchange.json()["parts"];
  if (!parts.isTable() || parts.table().empty()) refuseAsInvalid();
  std::vector<Storage::Part> known;
  double last = 0;
  for (const Value& part : parts.table().items()) {
    if (!part.isTable() || !part.table()["part_number"].isNumber()) refuseAsInvalid();
    double number = part.table()["part_number"].number();
    auto stored = partOf(exchange.id("upload"), number);
    if (!stored || part.table()["etag"] != tagOf(*stored) || number <= last) refuseAsInvalid();
    known.push_back(std::move(*stored));
    last = number;
  }
  Document asset = binaries_.assetOf(exchange);
  binaries_.putMaster(exchange, std::move(asset), masterOf(exchange), upload["type"].toText(),
                      storage_.join(exchange.id("upload"), known));
  deleteParts(exchange.id("upload"));
  storage_.database().exec("UPDATE uploads SET isFinished = 1 WHERE id = ?", exchange.id("upload"));
  return response;
}

HttpResponse Uploads::cancel(const Exchange& exchange) {
  uploadOf(exchange);
  deleteParts(exchange.id("upload"));
  storage_.database().exec("DELETE FROM uploads WHERE id = ?", exchange.id("upload"));
  return emptyAnswer(204);
}

void Uploads::deleteParts(const std::string& upload) {
  Table files = storage_.database().gatherArrayOfArray(
      "DELETE FROM uploadedParts WHERE upload = ? RETURNING file", upload);
  for (const Value& row : files.items()) storage_.deleteLater(row.table()[1].toText());
}

}  // namespace talvo::cloud

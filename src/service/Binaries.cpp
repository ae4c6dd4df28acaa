#include "service/Binaries.h"

#include <charconv>

#include "core/LkTableUtils.h"
#include "util/LkStringUtils.h"

namespace talvo::cloud {

namespace {

using namespace std::literals;

/// Whether bytes are what their type says, as far as one can see from how they begin.
bool fits(std::string_view type, std::string_view bytes) {
  struct Beginning {
    std::string_view type;
    size_t offset;
    std::string_view bytes;
  };
  static constexpr Beginning kBeginnings[] = {
      {"image/jpeg", 0, "\xff\xd8\xff"}, {"image/png", 0, "\x89PNG"},  {"image/gif", 0, "GIF8"},
      {"image/tiff", 0, "II*\0"sv},      {"image/tiff", 0, "MM\0*"sv}, {"image/dng", 0, "II*\0"sv},
      {"image/dng", 0, "MM\0*"sv},       {"image/heic", 4, "ftyp"},    {"video/mp4", 4, "ftyp"},
  };
  bool isKnown = false;
  for (const Beginning& known : kBeginnings) {
    if (known.type != type) continue;
    isKnown = true;
    if (bytes.size() >= known.offset && bytes.substr(known.offset).starts_with(known.bytes))
      return true;
  }
  bool isMedia = type.starts_with("image/") || type.starts_with("video/") ||
                 type == "application/octet-stream";
  return !isKnown && isMedia && !bytes.empty();
}

std::string typeOf(const Exchange& exchange) {
  std::string type = LkStringUtils::lower(
      LkStringUtils::getBaseContentType(exchange.request.headers["Content-Type"]));
  constexpr std::string_view kAllowed = "abcdefghijklmnopqrstuvwxyz0123456789/.+-_*";
  if (type.size() > 100 || type.find_first_not_of(kAllowed) != type.npos) throw Refusal(415);
  return type;
}

/// The first and the last byte that a Range header asks for; nothing when it asks for all.
std::optional<std::pair<size_t, size_t>> rangeOf(std::string_view header, size_t size) {
  if (!header.starts_with("bytes=") || header.find(',') != header.npos) return std::nullopt;
  header.remove_prefix(6);
  auto numberAt = [](std::string_view text) -> std::optional<size_t> {
    size_t number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
  };
  size_t dash = header.find('-');
  if (dash == header.npos) return std::nullopt;
  auto first = numberAt(header.substr(0, dash));
  auto last = numberAt(header.substr(dash + 1));
  if (!first && !last) return std::nullopt;
  if (!first) return std::pair(size - std::min(*last, size), size - 1);
  if (last && *last < *first) return std::nullopt;
  if (*first >= size) throw Refusal(416);
  return std::pair(*first, std::min(last.value_or(size - 1), size - 1));
}

}  // namespace

Binaries::Binaries(Storage& storage, Documents& documents, Routes& routes)
    : storage_(storage), documents_(documents) {
  const std::string revision = "/v1.0/catalogs/{catalog}/assets/{asset}/revisions/{revision}";
  routes.add(Access::member, "PUT " + revision + "/renditions/{binary}",
             [this](const Exchange& exchange) { return putRendition(exchange); });
  routes.add(Access::member, "PUT " + revision + "/proxies/{binary}",
             [this](const Exchange& exchange) { return putProxy(exchange); });
  routes.add(Access::member, "PUT " + revision + "/master",
             [this](const Exchange& exchange) { return putMaster(exchange); });
  for (const char* place : {"/renditions/{binary}", "/proxies/{binary}", "/master"})
    for (const char* method : {"GET ", "HEAD "})
      routes.add(Access::member, method + revision + place,
                 [this](const Exchange& exchange) { return read(exchange); });
}

Table Binaries::filesOf(const Document& asset) {
  Table files;
  for (auto [relation, link] : asset.value["links"].table()) {
    std::string href = link.table()["href"].toText();
    auto binary = storage_.database().exec(
        "SELECT file FROM binaries WHERE catalog = ? AND asset = ? AND place = ?", asset.catalog,
        asset.id, href.substr(asset.address().size() + 1));
    if (binary) files.set(relation, (*binary)["file"]);
  }
  return files;
}

Document Binaries::assetOf(const Exchange& exchange) {
  Document asset = documents_.get(exchange.id("catalog"), exchange.id("asset"), "asset");
  if (!storage_.database().exec(
          "SELECT 1 FROM revisions WHERE catalog = ? AND asset = ? AND id = ?", asset.catalog,
          asset.id, exchange.id("revision")))
    refuseAsUnknown("There is no such revision");
  return asset;
}

void Binaries::put(const Exchange& exchange, Document asset, const std::string& relation,
                   std::string_view type, const std::string& file) {
  std::string place = exchange.path.substr(asset.address().size() + 1);
  auto before = storage_.database().exec(
      "SELECT file FROM binaries WHERE catalog = ? AND asset = ? AND place = ?", asset.catalog,
      asset.id, place);
  if (before) storage_.giveUp((*before)["file"].toText());
  storage_.database().exec("INSERT OR REPLACE INTO binaries VALUES( ?, ?, ?, ?, ? )", asset.catalog,
                           asset.id, place, type, file);

  Table links = asset.value["links"].table();
  Value old = links[relation];
  Table link{{"href", exchange.path}};
  if (relation == "/rels/master") {
    link.set("content_type", type);
    bool isReplaced = old.isTable() && old.table()["href"] != link["href"];
    if (isReplaced && links["/rels/first_master"].isAbsent())
      links.set("/rels/first_master", Table{{"href", old.table()["href"]}});
  }
  bool isRepeated =
      before && (*before)["file"] == Value(file) && LkTableUtils::deepEquals(old, link);
  if (isRepeated) return;
  links.set(relation, link);
  documents_.write(asset);
}

HttpResponse Binaries::putRendition(const Exchange& exchange) {
  std::string_view type = exchange.request.headers["X-Rendition-Type"];
  std::string_view bytes = exchange.request.body.view();
  if (!isName(type)) refuseAsInvalid();
  if (!fits("image/jpeg", bytes)) throw Refusal(415);
  Document asset = assetOf(exchange);
  put(exchange, std::move(asset), "/rels/rendition_type/" + std::string(type), "image/jpeg",
      storage_.keep(bytes));
  return emptyAnswer(201);
}

HttpResponse Binaries::putProxy(const Exchange& exchange) {
  std::string_view size = exchange.request.headers["X-Proxy-Type"];
  std::string_view bytes = exchange.request.body.view();
  if (!isName(size)) refuseAsInvalid();
  if (!fits("image/dng", bytes)) throw Refusal(415);
  Document asset = assetOf(exchange);
  put(exchange, std::move(asset), "/rels/proxy_type/" + std::string(size), "image/dng",
      storage_.keep(bytes));
  return emptyAnswer(201);
}

HttpResponse Binaries::putMaster(const Exchange& exchange) {
  std::string type = typeOf(exchange);
  std::string_view bytes = exchange.request.body.view();
  if (!fits(type, bytes)) throw Refusal(415);
  Document asset = assetOf(exchange);
  put(exchange, std::move(asset), "/rels/master", type, storage_.keep(bytes));
  return emptyAnswer(201);
}

HttpResponse Binaries::read(const Exchange& exchange) {
  Document asset = documents_.get(exchange.id("catalog"), exchange.id("asset"), "asset");
  auto binary = storage_.database().exec(
      "SELECT type, file FROM binaries WHERE catalog = ? AND asset = ? AND place = ?",
      asset.catalog, asset.id, exchange.path.substr(asset.address().size() + 1));
  if (!binary) refuseAsUnknown("There is no such file");
  SharedBytes bytes = storage_.open((*binary)["file"].toText());
  HttpResponse response{
      .status = 200, .headers = {{"Content-Type", (*binary)["type"].toText()}}, .body = bytes};
  size_t size = bytes.view().size();
  if (auto range = rangeOf(exchange.request.headers["Range"], size)) {
    auto [first, last] = *range;
    response.status = 206;
    response.headers.add("Content-Range", "bytes " + std::to_string(first) + "-" +
                                              std::to_string(last) + "/" + std::to_string(size));
    auto whole = std::make_shared<SharedBytes>(bytes);
    response.body = SharedBytes(whole->view().substr(first, last - first + 1), whole);
  }
  return response;
}

}  // namespace talvo::cloud

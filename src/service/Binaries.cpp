/*
 * Receives, links and delivers the files of assets: masters, renditions and proxies. Each file has
 * a row in the table of binaries, found by its place below the asset's address, and a link in the
 * asset's document, which tells what the file is for. Uploads are checked, stored and then passed
 * to put, which updates row and link; its callers write the document if something has changed.
 * Renditions that a client asks for aren't computed: they are links to a file that the asset has
 * already. Reading looks up the row for the requested path and can answer with a part of the file.
 */
#include "service/Binaries.h"

#include <charconv>

#include "core/LkTableUtils.h"
#include "kernel/NyUri.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo::cloud {

namespace {

using namespace std::literals;

/// Returns whether bytes can have this media type, judging by how they begin.
bool fits(std::string_view type, std::string_view bytes) {
  struct Beginning {
    std::string_view type;
    size_t offset;
    std::string_view bytes;
  };
  // The suffix sv keeps the zero bytes: without it, "MM\0*" would end after "MM" and fit far too
  // much. A type can have several entries, of which one has to match.
  static constexpr Beginning kBeginnings[] = {
      {"image/jpeg", 0, "\xff\xd8\xff"}, {"image/png", 0, "\x89PNG"},  {"image/gif", 0, "GIF8"},
      {"image/tiff", 0, "II*\0"sv},      {"image/tiff", 0, "MM\0*"sv}, {"image/dng", 0, "II*\0"sv},
      {"image/dng", 0, "MM\0*"sv},       {"image/heic", 4, "ftyp"},    {"video/mp4", 4, "ftyp"},
  };
  bool isKnown = false;
  for (const Beginning& known : kBeginnings) {
    if (known.type != type) continue;
    isKnown = true;
    // The size is checked first because substr throws if the offset lies behind the end.
    if (bytes.size() >= known.offset && bytes.substr(known.offset).starts_with(known.bytes))
      return true;
  }
  // A type that isn't in the list can't be checked by its bytes, so any content will do as long as
  // there is some. A type from the list whose beginnings didn't match is refused: a file that
  // starts with "GIF8" can't be sent as image/png.
  bool isMedia = type.starts_with("image/") || type.starts_with("video/") ||
                 type == "application/octet-stream";
  return !isKnown && isMedia && !bytes.empty();
}

// The first two are beginnings to which the name of a size or kind is added, as in
// "/rels/rendition_type/720p". The master's relation is complete.
constexpr const char* kRendition = "/rels/rendition_type/";
constexpr const char* kProxy = "/rels/proxy_type/";
constexpr const char* kMaster = "/rels/master";

/// Returns the first and the last byte that a Range header asks for; std::nullopt if it asks for
/// all.
std::optional<std::pair<size_t, size_t>> rangeOf(std::string_view header, size_t size) {
  // A header in another unit, with several ranges or with a mistake in it is ignored, and the
  // client gets the whole file.
  if (!header.starts_with("bytes=") || header.find(',') != header.npos) return std::nullopt;
  header.remove_prefix(6);
  auto numberAt = [](std::string_view text) -> std::optional<size_t> {
    size_t number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The number has to fill the text. An empty text, a sign, other characters after the digits
    // and a number too large for size_t all give no number.
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
  };
  size_t dash = header.find('-');
  if (dash == header.npos) return std::nullopt;
  auto first = numberAt(header.substr(0, dash));
  auto last = numberAt(header.substr(dash + 1));
  if ((!first && !last) || size == 0) return std::nullopt;
  // A range that runs backwards, such as "5-2", counts as a mistake and not as one that can't be
  // fulfilled.
  if (first && last && *last < *first) return std::nullopt;
  const size_t begin = first ? *first : size - std::min(*last, size);  // "-2": the last two
  // For a file of ten bytes, "10-" is refused, and so is "-0", which also begins at 10. "-20" asks
  // for more than there is and gets everything.
  if (begin >= size) throw Refusal(416);
  // Both ends are inclusive. With ten bytes, "4-99" gives 4 and 9, and "4-" gives the same.
  return std::pair(begin, first && last ? std::min(*last, size - 1) : size - 1);
}

}  // namespace

Binaries::Binaries(Storage& storage, Accounts& accounts, Catalogs& catalogs, Documents& documents,
                   const std::string& url, Routes& routes)
    : storage_(storage),
      accounts_(accounts),
      catalogs_(catalogs),
      documents_(documents),
      url_(url) {
  const std::string revision = "/v1.0/catalogs/{catalog}/assets/{asset}/revisions/{revision}";
  struct Kind {
    std::string address;
    const char* relation;
    const char* header;
    const char* type;
  };
  for (const Kind& kind :
       {Kind{revision + "/renditions/{binary}", kRendition, "X-Rendition-Type", "image/jpeg"},
        Kind{revision + "/proxies/{binary}", kProxy, "X-Proxy-Type", "image/dng"}}) {
    // The handlers hold a copy of kind, since they are called long after this loop and its list
    // are gone.
    routes.add(Access::member, "PUT " + kind.address, [this, kind](const Exchange& exchange) {
      return putPicture(exchange, kind.relation, exchange.request.headers[kind.header], kind.type);
    });
    routes.add(Access::member, "POST " + kind.address, [this, kind](const Exchange& exchange) {
      return copyNearest(exchange, kind.relation, exchange.request.headers[kind.header]);
    });
    routes.add(Access::member, "GET " + kind.address, this, &Binaries::read);
  }
  routes.add(Access::member, "POST " + revision + "/renditions", this, &Binaries::postRenditions);
  routes.add(Access::member, "GET " + revision + "/renditions/{binary}/abuse_report",
             [this](const Exchange& exchange) {
               const Table link = linkTo(url_ + exchange.path);
               return jsonAnswer(200, Table{{"links", Table{{"/rels/abuse_report", link}}}});
             });
  const std::string master = revision + "/master";
  for (const char* method : {"GET ", "HEAD "})
    routes.add(Access::member, method + master, this, &Binaries::read);
  routes.add(Access::member, "PUT " + master, [this](const Exchange& exchange) {
    std::string type = mediaTypeOf(exchange);
    // A body in JSON isn't the file itself but names one that the service has already.
    if (type == "application/json") return copyMaster(exchange);
    std::string_view bytes = exchange.request.body.view();
    if (!fits(type, bytes)) throw Refusal(415);
    Document asset = assetOf(exchange);
    // The bytes are stored last, after the checks of type, asset and revision, so that a refused
    // upload leaves no file behind.
    putMaster(exchange, std::move(asset), exchange.path, type, storage_.store(bytes));
    return emptyAnswer(201);
  });
}

// The files of an asset.

Document Binaries::assetOf(const Exchange& exchange) {
  // Besides the asset, the revision in the address has to be known; files can't be sent for a
  // revision that hasn't been put yet.
  Document asset = documents_.get(exchange.id("catalog"), exchange.id("asset"), "asset");
  if (!storage_.database().exec(
          "SELECT 1 FROM revisions WHERE catalog = ? AND asset = ? AND id = ?", asset.catalog,
          asset.id, exchange.id("revision")))
    refuseAsUnknown("There is no such revision");
  return asset;
}

std::optional<Binaries::Binary> Binaries::find(const Document& asset, std::string_view address) {
  // The table holds places relative to the asset, such as "revisions/R1/master". An address
  // outside this asset has no such place, and therefore no file.
  if (!address.starts_with(asset.address() + "/")) return std::nullopt;
  auto row = storage_.database().exec(
      "SELECT type, file FROM binaries WHERE catalog = ? AND asset = ? AND place = ?",
      asset.catalog, asset.id, address.substr(asset.address().size() + 1));
  if (!row) return std::nullopt;
  return Binary{.type = (*row)["type"].toText(), .file = (*row)["file"].toText()};
}

Table Binaries::filesOf(const Document& asset) {
  Table files;
  // Links that lead to something other than a file, such as a revision, have no row and are left
  // out.
  for (auto [relation, link] : asset.value["links"].table())
    if (auto binary = find(asset, link.table()["href"].text())) files.set(relation, binary->file);
  return files;
}

// Receiving files.

bool Binaries::put(Document& asset, const std::string& relation, const std::string& address,
                   const Binary& binary) {
  // Puts a file at an address and links it in the asset, which is changed in memory only. The
  // result tells the caller whether the document has to be written. The old row has to be read
  // before it is replaced, both to let go of its file and to compare it.
  auto before = find(asset, address);
  if (before) storage_.deleteLater(before->file);
  storage_.database().exec("INSERT OR REPLACE INTO binaries VALUES( ?, ?, ?, ?, ? )", asset.catalog,
                           asset.id, address.substr(asset.address().size() + 1), binary.type,
                           binary.file);
  // The links are changed in place and not set again, so this too relies on sharing the asset's
  // table.
  Table links = asset.value["links"].table();
  Value old = links[relation];
  Table link = linkTo(address);
  if (relation == kMaster) {
    link.set("content_type", binary.type);
    bool isReplaced = old.isTable() && old.table()["href"] != link["href"];
    // Only the first replacement sets this link. If masters arrive for R1, R2 and R3, first_master
    // stays at R1 while the master moves on to R3.
    if (isReplaced && links["/rels/first_master"].isAbsent())
      links.set("/rels/first_master", linkTo(old.table()["href"]));
  }
  links.set(relation, link);
  // If the same file is put at the same address again and its link stays equal, nothing has
  // changed, and the document needn't be written.
  return !before || before->file != binary.file || !LkTableUtils::deepEquals(old, link);
}

void Binaries::putAndWrite(const Exchange& exchange, Document asset, const std::string& relation,
                           const Binary& binary) {
  if (put(asset, relation, exchange.path, binary)) documents_.write(asset);
}

HttpResponse Binaries::putPicture(const Exchange& exchange, const std::string& kind,
                                  std::string_view name, const std::string& mediaType) {
  std::string_view bytes = exchange.request.body.view();
  if (!isName(name)) refuseAsInvalid();
  // The type is that of the route, image/jpeg for renditions and image/dng for proxies. The
  // client's Content-Type isn't consulted.
  if (!fits(mediaType, bytes)) throw Refusal(415);
  Document asset = assetOf(exchange);
  putAndWrite(exchange, std::move(asset), kind + std::string(name),
              {mediaType, storage_.store(bytes)});
  return emptyAnswer(201);
}

std::string Binaries::mediaTypeOf(const Exchange& exchange) {
  std::string type = LkStringUtils::lower(
      LkStringUtils::getBaseContentType(exchange.request.headers["Content-Type"]));
  constexpr std::string_view kAllowed = "abcdefghijklmnopqrstuvwxyz0123456789/.+-_*";
  // The type is stored and later sent back as a header by read, hence the limits on its length and
  // characters. An empty type passes here, but fits refuses it.
  if (type.size() > 100 || type.find_first_not_of(kAllowed) != type.npos) throw Refusal(415);
  return type;
}

void Binaries::putMaster(const Exchange& exchange, Document asset, const std::string& address,
                         const std::string& type, const std::string& file) {
  bool isNew = put(asset, kMaster, address, {type, file});
  // The film comes first in this condition because || would skip it for a new master. One write
  // then covers both changes.
  if (linkMasterAsFilm(exchange, asset) || isNew) documents_.write(asset);
}

HttpResponse Binaries::copyMaster(const Exchange& exchange) {
  Value address = exchange.json()["file_href"];
  Document source = catalogs_.readableAsset(address, exchange.user);
  // Places are compared by path, so the scheme and the host of the address are dropped.
  auto binary = find(source, NyUri(address.text()).rawPath);
  if (!binary) refuseAsUnknown("There is no such file");
  // The new master names the same stored file as the source; the bytes aren't stored a second
  // time.
  putMaster(exchange, assetOf(exchange), exchange.path, binary->type, binary->file);
  return emptyAnswer(201);
}

// Creating files.

HttpResponse Binaries::copyNearest(const Exchange& exchange, const std::string& kind,
                                   std::string_view name) {
  if (!isName(name)) refuseAsInvalid();
  Document asset = assetOf(exchange);
  const std::string relation = kind + std::string(name);
  // The best match comes first: a link that begins with the wanted relation, then one of the same
  // kind, then the master, then any other file. If an asset has only a master, a request for the
  // rendition "2048" links the master's file under that name, with the master's media type.
  for (const std::string& nearest : {relation, kind, std::string(kMaster), std::string("/rels/")})
    for (auto [other, link] : asset.value["links"].table()) {
      if (!other.text().starts_with(nearest)) continue;
      auto binary = find(asset, link.table()["href"].text());
      // Links to revisions also begin with "/rels/" but have no file.
      if (!binary) continue;
      // The asset is moved away while its links are being walked through, so the loop must not go
      // on after this.
      putAndWrite(exchange, std::move(asset), relation, *binary);
      return emptyAnswer(201);
    }
  refuseAsUnknown("There is nothing to make it from");
}

bool Binaries::linkMasterAsFilm(const Exchange& exchange, Document& asset) {
  if (exchange.request.headers["X-Generate-Renditions"].empty()) return false;
  // There has to be a master with a stored file, or this would dereference an empty optional.
  // putMaster has just put one, and postRenditions checks for the link before it calls.
  Binary master = *find(asset, asset.value["links"].table()[kMaster].table()["href"].text());
  if (!master.type.starts_with("video/")) return false;
  const std::string relation = kRendition + std::string("720p");
  Value known = asset.value["links"].table()[relation];
  if (known.isTable()) {
    auto film = find(asset, known.table()["href"].text());
    // Each call makes up a new address, so without this check every repeated request would add
    // another row and change the document.
    if (film && film->file == master.file) return false;
  }
  // The video is offered as its own rendition, without being converted. The caller has to write
  // the asset if this returns true.
  return put(asset, relation,
             asset.address() + "/revisions/" + exchange.id("revision") + "/renditions/" +
                 LkIdGenerator::uuidInLowercaseHex(),
             master);
}

HttpResponse Binaries::postRenditions(const Exchange& exchange) {
  Document asset = assetOf(exchange);
  if (asset.value["links"].table()[kMaster].isAbsent())
    return jsonAnswer(404, Table{{"errors", Table{{"master", Table::list({"does not exist"})}}}});
  // The answer is the same 202 whether a link was added, existed already or wasn't asked for.
  if (linkMasterAsFilm(exchange, asset)) documents_.write(asset);
  return emptyAnswer(202);
}

// Reading.

HttpResponse Binaries::read(const Exchange& exchange) {
  // The revision isn't checked separately, as only a path with a row in the table leads to a file.
  // This one handler therefore serves masters, renditions and proxies.
  Document asset = documents_.get(exchange.id("catalog"), exchange.id("asset"), "asset");
  auto binary = find(asset, exchange.path);
  if (!binary) refuseAsUnknown("There is no such file");
  // A video player has no token of its own. It is redirected to an address with a ticket, which it
  // can't exchange for another one.
  if (exchange.request.headers["X-Authentication-Method"] == "presigned" &&
      exchange.query("ticket").empty())
    return emptyAnswer(302, {{"Location", url_ + exchange.path + "?ticket=" +
                                              accounts_.makeTicket(exchange.user, exchange.path)}});

  SharedBytes bytes = storage_.open(binary->file);
  HttpResponse response{.status = 200, .headers = {{"Content-Type", binary->type}}, .body = bytes};
  size_t size = bytes.view().size();
  // For bytes 4 to 9 of ten, the header says "bytes 4-9/10" and the body has 9 - 4 + 1 = 6 bytes.
  if (auto range = rangeOf(exchange.request.headers["Range"], size)) {
    auto [first, last] = *range;
    response.status = 206;
    response.headers.add("Content-Range", "bytes " + std::to_string(first) + "-" +
                                              std::to_string(last) + "/" + std::to_string(size));
    // The part is only a view into the whole file, so the body also gets shared ownership of the
    // whole, which keeps the bytes alive until the response has been sent.
    auto whole = std::make_shared<SharedBytes>(bytes);
    response.body = SharedBytes(whole->view().substr(first, last - first + 1), whole);
  }
  return response;
}

}  // namespace talvo::cloud

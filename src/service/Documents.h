#pragma once

// The documents of all catalogs, and the feed from which devices read changes. Each document is in
// the feed once, in its latest state; a change moves it to the end.

#include <optional>
#include <string>

#include "service/Routes.h"
#include "service/Storage.h"

namespace talvo::cloud {

struct Document {
  std::string catalog;
  std::string id;
  /// "asset", "album", "album_asset", "space", "space_asset", "space_album" or "comment".
  std::string type;
  std::string created = {};
  std::string updated = {};
  /// The id of the user who has deleted the document; empty if it isn't deleted.
  std::string deletedBy = {};
  /// Only for memberships and comments: the id of the album or space that they belong to. Empty for
  /// comments in the catalog itself.
  std::string container = {};
  /// For memberships, the id of the asset or album that belongs to the container. For comments, the
  /// id of the asset.
  std::string item = {};
  /// The document's own fields, and the links that the service has added.
  Table value = {};

  bool isDeleted() const noexcept { return !deletedBy.empty(); }
  /// The URL path of the catalog that contains this document: "/v1.0/catalogs/" and the catalog's
  /// id.
  std::string catalogAddress() const { return "/v1.0/catalogs/" + catalog; }
  std::string address() const;
};

class Documents {
 public:
  Documents(Storage& storage, const std::string& url, size_t pageSize, Routes& routes);

  /// Returns a document, even if it was deleted.
  std::optional<Document> find(std::string_view catalog, std::string_view id);
  /// Returns a document; std::nullopt if it doesn't exist, was deleted, or has another type.
  std::optional<Document> find(std::string_view catalog, std::string_view id,
                               std::string_view type);
  /// Does the same, but raises a Refusal if there is no such document.
  Document get(std::string_view catalog, std::string_view id, std::string_view type);
  /// Returns one of the item's memberships of this type; std::nullopt if there is none. If
  /// `container` is given, only looks in this album or space.
  std::optional<Document> findMembership(std::string_view catalog, std::string_view type,
                                         std::string_view item,
                                         std::optional<std::string_view> container = {});
  /// Returns all documents that aren't deleted.
  std::vector<Document> all(std::string_view catalog);

  /// Stores a new or changed document, and gives it the time of the change. Raises a Refusal if the
  /// document is too large.
  void write(Document& document);
  /// Merges the fields into a document, and stores it if that has changed anything.
  void change(Document document, const Table& fields);
  /// Deletes a document, and reports the deletion in the feed. Deleting an asset also deletes all
  /// comments on it in this way; deleting a space keeps its comments. The document's memberships
  /// are removed without a report.
  void remove(Document document, std::string_view user);
  /// Deletes a document as a request asks, and returns the response.
  HttpResponse answerDeletion(const Exchange& exchange, std::string_view type,
                              const std::string& id);

  /// Returns a document as clients get it.
  Table entryOf(const Document& document) const;
  HttpResponse answerWith(const Document& document) const;

 private:
  HttpResponse updates(const Exchange& exchange);
  HttpResponse list(const Exchange& exchange, const char* type);
  struct Page {
    std::vector<Document> documents;
    bool isLast;
  };
  /// Returns the documents of one type that changed after the time in the request's parameter
  /// `updated_since`: as many as fit on a page, the earliest first. If `type` is empty, returns
  /// documents of all types, and deleted ones too.
  Page page(const Exchange& exchange, std::string_view type);

  Storage& storage_;
  const std::string& url_;
  size_t pageSize_;
};

}  // namespace talvo::cloud

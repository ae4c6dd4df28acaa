#pragma once

// The documents of all catalogs, and the feed in which devices read what has changed. Each document
// is in the feed once, in its latest state; a change moves it to the end.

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
  /// Empty unless it was deleted.
  std::string deletedBy = {};
  /// What a membership or a comment joins: the album or space, and the asset or album in it.
  std::string container = {};
  std::string item = {};
  /// Its own fields, and the links that the service gave it.
  Table value = {};

  bool isDeleted() const noexcept { return !deletedBy.empty(); }
  /// The address of its catalog, "/v1.0/catalogs/" and the id, and its own.
  std::string catalogAddress() const { return "/v1.0/catalogs/" + catalog; }
  std::string address() const;
};

class Documents {
 public:
  Documents(Storage& storage, const std::string& url, size_t pageSize, Routes& routes);

  /// Also one that was deleted.
  std::optional<Document> find(std::string_view catalog, std::string_view id);
  /// Refuses one that isn't there, or has another type.
  Document get(std::string_view catalog, std::string_view id, std::string_view type);
  /// The membership of that type in which the item takes part, in a container if one is given.
  std::optional<Document> findMembership(std::string_view catalog, std::string_view type,
                                         std::string_view item,
                                         std::optional<std::string_view> container = {});
  /// All that are there.
  std::vector<Document> all(std::string_view catalog);

  /// Writes a new document or a change, with a time of its own.
  void write(Document& document);
  /// Writes the document as the fields change it, unless they say nothing new.
  void change(Document document, const Table& fields);
  /// Leaves the news of the deletion in the feed. The memberships in which the document takes part
  /// go without any; its comments are deleted as well.
  void remove(Document document, std::string_view user);
  /// For a request to delete a document.
  HttpResponse answerDeletion(const Exchange& exchange, std::string_view type,
                              const std::string& id);

  /// As clients get it.
  Table entryOf(const Document& document) const;
  HttpResponse answerWith(const Document& document) const;

 private:
  HttpResponse updates(const Exchange& exchange);
  HttpResponse list(const Exchange& exchange, const char* type);
  struct Page {
    std::vector<Document> documents;
    bool isLast;
  };
  /// Documents of a type, or all and deletions too when it is empty.
  Page page(const Exchange& exchange, std::string_view type);

  Storage& storage_;
  const std::string& url_;
  size_t pageSize_;
};

}  // namespace talvo::cloud

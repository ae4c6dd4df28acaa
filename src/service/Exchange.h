#pragma once

// A request as the parts of the service see it, and helpers for their responses. If a request isn't
// allowed or can't be carried out, a Refusal is thrown, so that the changes made so far are rolled
// back.

#include <map>
#include <string>

#include "core/Error.h"
#include "core/Table.h"
#include "platform/HttpMessages.h"

namespace talvo::cloud {

/// An error response, as an exception. Clients rely on the codes.
class Refusal final : public Error {
 public:
  enum Code {
    none = 0,
    unknown = 1000,
    taken = 1002,
    invalid = 1005,
    tooManyUsers = 1014,
    shared = 1028,
    idTaken = 1029,
    noAccess = 4300
  };
  explicit Refusal(int status, Code code = none, const std::string& description = "")
      : Error(description), status(status), code(code) {}
  HttpResponse response() const;

  const int status;
  const Code code;
};
[[noreturn]] void refuseAsInvalid();
[[noreturn]] void refuseAsUnknown(const std::string& description);

using NamedTexts = std::map<std::string, std::string, std::less<>>;

class Exchange {
 public:
  explicit Exchange(const HttpRequest& request);

  const HttpRequest& request;
  /// The path of the request's URL. It isn't unescaped, since no address of the service has percent
  /// signs.
  std::string path;
  /// The ids in the path, by their names in the route's pattern. All are well-formed.
  NamedTexts ids;
  /// The id of the user whose token came with the request; empty where none is needed.
  std::string user;

  const std::string& id(std::string_view name) const { return ids.find(name)->second; }
  /// Returns a parameter from the query of the URL; empty if there is none.
  std::string query(std::string_view name) const;
  /// Returns the ids in the parameter `asset_ids`, which are separated by semicolons. Raises a
  /// Refusal if there are none, or if one isn't well-formed.
  std::vector<std::string> assetIds() const;
  /// Returns the JSON object or array in the body; an empty table if the body is empty. Raises a
  /// Refusal for any other body. Also refuses an object so large or deep that clients couldn't read
  /// the pages that contain it.
  Table json() const;
  /// Returns the JSON object in the body without the fields that only the service sets, and without
  /// the client's notes, which begin with "_".
  Table fields() const;
  /// Returns the fields of a form in the body. Raises a Refusal if the body is too large.
  NamedTexts form() const;

 private:
  NamedTexts query_;
};

/// Returns whether a text is an id: 32 lower-case hexadecimal digits.
bool isId(std::string_view text) noexcept;
/// Returns the id as a text. Raises a Refusal if it isn't a well-formed id.
std::string checkedId(const Value& id);
/// Returns whether a text consists of 1 to 64 letters, digits and "_".
bool isName(std::string_view text) noexcept;

/// Returns a stored table with the changes in the body of a request. Tables are merged, and null
/// removes a field. A list replaces the stored list, but null in it keeps the stored element at the
/// same position. An empty list doesn't replace a stored list.
Table changedBy(const Table& stored, const Table& changes);

/// Returns a link to an address, as clients get it.
Table linkTo(const Value& address);

HttpResponse emptyAnswer(int status, HttpHeaders headers = {});
HttpResponse jsonAnswer(int status, const Value& value, HttpHeaders headers = {});

}  // namespace talvo::cloud

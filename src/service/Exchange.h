#pragma once

// A request as the service's parts see it, and the answers that they give. What a request must not
// do, or asks for in vain, is thrown as a Refusal, so that it also undoes what was begun.

#include <map>
#include <string>

#include "core/Error.h"
#include "core/Table.h"
#include "platform/HttpMessages.h"

namespace talvo::cloud {

/// An answer with an error status. The codes are part of what clients understand.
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
    noAccess = 4300,
    notPlayable = 4302
  };
  explicit Refusal(int status, Code code = none, const std::string& description = "")
      : Error(description), status(status), code(code) {}
  HttpResponse response() const;

  const int status;
  const Code code;
};
[[noreturn]] void refuseAsInvalid();
[[noreturn]] void refuseAsUnknown(const std::string& description);

class Exchange {
 public:
  explicit Exchange(const HttpRequest& request);

  const HttpRequest& request;
  /// Percent signs in it stay: none of the service's addresses has any.
  std::string path;
  /// The ids in the path, by the names in the route's pattern. All are well-formed.
  std::map<std::string, std::string, std::less<>> ids;
  /// Whose token came with the request; empty where none is needed.
  std::string user;

  const std::string& id(std::string_view name) const { return ids.find(name)->second; }
  /// A value behind the address's "?"; empty if there is none.
  std::string query(std::string_view name) const;
  /// The ids in `asset_ids`, separated by semicolons.
  std::vector<std::string> assetIds() const;
  /// The body's object. Refuses what isn't one, or is so large or deep that it would keep clients
  /// from reading the pages on which it comes back.
  Table json() const;
  /// The same without the fields that only the service sets, and the client's notes, which begin
  /// with "_".
  Table fields() const;
  /// The fields of a form, which may be no larger than that.
  std::map<std::string, std::string, std::less<>> form() const;

 private:
  std::map<std::string, std::string, std::less<>> query_;
};

/// 32 lower-case hexadecimal digits.
bool isId(std::string_view text) noexcept;
/// Refuses what isn't one.
std::string checkedId(const Value& id);
/// Letters, digits and "_", at most 64.
bool isName(std::string_view text) noexcept;

/// A stored table as the body of a request changes it: tables are merged into tables, and null
/// removes. A list takes the place of the one before; null in it stands for an element that stays.
Table changedBy(const Table& stored, const Table& changes);

HttpResponse emptyAnswer(int status, HttpHeaders headers = {});
HttpResponse jsonAnswer(int status, const Value& value, HttpHeaders headers = {});

}  // namespace talvo::cloud

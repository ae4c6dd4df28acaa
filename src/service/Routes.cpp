#include "service/Routes.h"

#include "util/LkStringUtils.h"

namespace talvo::cloud {

namespace {

bool isPlace(std::string_view segment) { return segment.starts_with('{'); }

bool matches(const std::vector<std::string>& pattern, const std::vector<std::string>& path) {
  if (pattern.size() != path.size()) return false;
  for (size_t i = 0; i < path.size(); i++)
    if (!isPlace(pattern[i]) && pattern[i] != path[i]) return false;
  return true;
}

/// Returns whether a text is a number from 1 to 99999.
bool isNumber(std::string_view text) {
  return text.size() <= 5 && text.find_first_not_of("0123456789") == text.npos &&
         text.find_first_not_of('0') != text.npos;
}

}  // namespace

void Routes::add(Access access, std::string_view methodAndPath, Handler handler) {
  size_t blank = methodAndPath.find(' ');
  routes_.push_back({.access = access,
                     .method = std::string(methodAndPath.substr(0, blank)),
                     .pattern = LkStringUtils::split(methodAndPath.substr(blank + 1), "/"),
                     .handler = std::move(handler)});
}

const Routes::Route& Routes::find(Exchange& exchange) const {
  std::vector<std::string> path = LkStringUtils::split(exchange.path, "/");
  bool isKnown = false;
  for (const Route& route : routes_) {
    if (!matches(route.pattern, path)) continue;
    isKnown = true;
    if (route.method != exchange.request.method) continue;
    for (size_t i = 0; i < path.size(); i++) {
      if (!isPlace(route.pattern[i])) continue;
      std::string name = route.pattern[i].substr(1, route.pattern[i].size() - 2);
      if (name == "number" ? !isNumber(path[i]) : !isId(path[i])) refuseAsInvalid();
      exchange.ids[name] = path[i];
    }
    return route;
  }
  if (isKnown) throw Refusal(405);
  refuseAsUnknown("There is nothing at this address");
}

}  // namespace talvo::cloud

#include "runtime/HxCapabilities.h"

#include <algorithm>
#include <map>
#include <vector>

#include "core/HxArguments.h"
#include "core/ModuleRegistry.h"
#include "core/Mutex.h"
#include "core/Universe.h"

namespace talvo::HxCapabilities {

namespace {

struct Filter {
  std::string clientId;
  std::string module;
  std::string function;
};

struct Store {
  Mutex mutex;
  std::map<std::string, std::string, std::less<>> capabilities GUARDED_BY(mutex);
  std::map<std::string, std::vector<Filter>, std::less<>> chains GUARDED_BY(mutex);
};

Store& store() { return Universe::current().process().shared<Store>(); }

Value orAbsent(const std::optional<std::string_view>& text) {
  return text ? Value(*text) : Value();
}

}  // namespace

void setCapability(std::string_view name, std::optional<std::string_view> value) {
  HxArguments::check(Values{name, orAbsent(value)}, {"+string", "?+string"});
  Store& shared = store();
  Lock lock(shared.mutex);
  if (value) {
    shared.capabilities.insert_or_assign(std::string(name), *value);
  } else {
    shared.capabilities.erase(std::string(name));
  }
}

std::optional<std::string> getCapability(std::string_view name) {
  HxArguments::check(Value(name), {"+string"});
  Store& shared = store();
  Lock lock(shared.mutex);
  auto found = shared.capabilities.find(name);
  if (found == shared.capabilities.end()) return std::nullopt;
  return found->second;
}

void addFilter(std::string_view filterName, std::string_view clientId,
               std::optional<std::string_view> selector) {
  HxArguments::check(Values{filterName, clientId, orAbsent(selector)},
                     {"+string", "+string", "?+string"});
  Filter filter{.clientId = std::string(clientId), .module = {}, .function = {}};
  if (selector) {
    size_t point = selector->rfind('.');
    if (point == selector->npos || point == 0 || point + 1 == selector->size())
      throw Error("\"" + std::string(*selector) + "\" doesn't name a module and its function");
    filter.module = selector->substr(0, point);
    filter.function = selector->substr(point + 1);
  }

  Store& shared = store();
  Lock lock(shared.mutex);
  std::vector<Filter>& chain = shared.chains[std::string(filterName)];
  auto place = std::ranges::find(chain, clientId, &Filter::clientId);
  if (!selector) {
    if (place != chain.end()) chain.erase(place);
  } else if (place != chain.end()) {
    *place = std::move(filter);
  } else {
    chain.push_back(std::move(filter));
  }
}

Values callFilters(std::string_view filterName, Values values) {
  HxArguments::check(Value(filterName), {"+string"});
  std::vector<Filter> chain;
  {
    Store& shared = store();
    Lock lock(shared.mutex);
    auto found = shared.chains.find(filterName);
    if (found != shared.chains.end()) chain = found->second;
  }
  for (const Filter& filter : chain) {
    const Function* function = ModuleRegistry::load(filter.module).function(filter.function);
    if (!function)
      throw Error("Module \"" + filter.module + "\" has no function \"" + filter.function + "\"");
    values = (*function)(Args(values));
  }
  return values;
}

}  // namespace talvo::HxCapabilities

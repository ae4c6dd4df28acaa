#include "core/HxUnknown.h"

#include "core/Table.h"
#include "core/Universe.h"

namespace talvo::HxUnknown {

namespace {

class Unknown final : public Object {
 public:
  std::string_view className() const noexcept override { return "HxUnknown.value"; }
  std::string toText() const override { return "< unknown >"; }
};

struct State final : ModuleState {
  void releaseObjects() override { value = {}; }
  Value value{make<Unknown>()};
};

}  // namespace

const Value& value() { return Universe::current().state<State>().value; }

bool isUnknown(const Value& value) noexcept { return value.as<Unknown>() != nullptr; }

const Value& field(const Value& value, std::string_view key) {
  return isUnknown(value) ? value : value.table()[key];
}

}  // namespace talvo::HxUnknown

#include "core/JsonNull.h"

#include "core/Universe.h"

namespace talvo::JsonNull {

namespace {

class Null final : public Object {
 public:
  std::string_view className() const noexcept override { return "JsonNull"; }
  std::string toText() const override { return "null"; }
};

struct State final : ModuleState {
  void releaseObjects() override { value = {}; }
  Value value{make<Null>()};
};

}  // namespace

const Value& value() { return Universe::current().state<State>().value; }

bool isNull(const Value& value) noexcept { return value.as<Null>() != nullptr; }

}  // namespace talvo::JsonNull

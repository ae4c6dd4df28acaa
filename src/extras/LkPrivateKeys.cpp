#include "extras/LkPrivateKeys.h"

#include <list>
#include <unordered_map>

#include "core/Universe.h"

namespace talvo {

namespace {

/// All private fields of one object, which keeps them.
class Fields final : public Closeable {
 public:
  explicit Fields(Closeable& object) : object_(&object) {}
  ~Fields() override { of().erase(object_.identity()); }
  std::string_view className() const noexcept override { return "PrivateFields"; }

  static Fields& of(Closeable& object) {
    Fields*& known = of()[Weak(&object).identity()];
    if (!known) {
      auto made = make<Fields>(object);
      known = made.get();
      object.keep(std::move(made));
    }
    return *known;
  }

  std::list<std::pair<Ref<PrivateKey>, Value>> byKey;

 private:
  struct State final : ModuleState {
    std::unordered_map<const void*, Fields*> byObject;
  };
  static std::unordered_map<const void*, Fields*>& of() {
    return Universe::current().state<State>().byObject;
  }
  const Weak<Closeable> object_;
};

}  // namespace

Value& PrivateKey::in(Closeable& object) {
  auto& fields = Fields::of(object).byKey;
  for (auto& [key, value] : fields)
    if (key.get() == this) return value;
  return fields.emplace_back(this, Value()).second;
}

}  // namespace talvo

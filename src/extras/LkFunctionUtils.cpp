#include "extras/LkFunctionUtils.h"

#include "extras/LkPrivateKeys.h"

namespace talvo {

namespace {

/// The key of the table of members that each object has. It is created when it is needed, even
/// while the thread is ending.
struct SingletonsKey final : ModuleState {
  static PrivateKey& current() {
    Ref<PrivateKey>& key = Universe::current().state<SingletonsKey>().key;
    if (!key) key = LkPrivateKeys::makePrivateKey("LkFunctionUtils.singletons");
    return *key;
  }
  void releaseObjects() override { key = nullptr; }
  Ref<PrivateKey> key;
};

}  // namespace

Value LkFunctionUtils::detail::singletonOf(Closeable& object, const std::string& name,
                                           const std::function<Value()>& make) {
  Value& singletons = SingletonsKey::current().in(object);
  if (singletons.isAbsent()) singletons = Table();
  // In a list, so that an absent value is remembered too.
  if (const Value& known = singletons.table()[name]; known.isTable()) return known.table()[1];
  const Value made = make();
  singletons.table().set(name, Table::list({made}));
  return made;
}

}  // namespace talvo

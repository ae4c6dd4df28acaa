#pragma once

// Fields that a module adds to objects of other classes. They can only be read with their key, and
// are destroyed with their object:
//
//   const Ref<PrivateKey> lastShown = LkPrivateKeys::makePrivateKey("AlbumGrid.lastShown");
//   lastShown->in(*album) = page;
//
// (For modules that belong to the object's own class, see core/WithStates.h.)

#include <string>

#include "core/HxCloseSupport.h"
#include "core/Value.h"

namespace talvo {

class PrivateKey final : public Object {
 public:
  explicit PrivateKey(std::string_view name) : name_(name) {}
  std::string_view className() const noexcept override { return "PrivateKey"; }
  /// Returns, for example, "< Private: AlbumGrid.lastShown >".
  std::string toText() const override { return "< Private: " + name_ + " >"; }

  /// Returns the object's field for this key. At first it is absent. An object that is stored in
  /// its own field is never destroyed.
  Value& in(Closeable& object);

 private:
  const std::string name_;
};

namespace LkPrivateKeys {

/// Creates a key that differs from all others, even from those with the same name. By convention,
/// the name contains the module's and the field's name.
inline Ref<PrivateKey> makePrivateKey(std::string_view name) { return make<PrivateKey>(name); }
inline bool isPrivateKey(const Value& value) noexcept { return value.as<PrivateKey>() != nullptr; }

}  // namespace LkPrivateKeys

}  // namespace talvo

#pragma once

// Fields that a module keeps in objects of others. Nobody without the key finds them, and they go
// with their object:
//
//   const Ref<PrivateKey> lastShown = LkPrivateKeys::makePrivateKey("AlbumGrid.lastShown");
//   lastShown->in(*album) = page;
//
// (What the modules of one class keep for it is a struct, see core/WithStates.h.)

#include <string>

#include "core/HxCloseSupport.h"
#include "core/Value.h"

namespace talvo {

class PrivateKey final : public Object {
 public:
  explicit PrivateKey(std::string_view name) : name_(name) {}
  std::string_view className() const noexcept override { return "PrivateKey"; }
  /// "< Private: AlbumGrid.lastShown >".
  std::string toText() const override { return "< Private: " + name_ + " >"; }

  /// The object's field under this key, absent at first. A field that holds its own object, keeps
  /// it for ever.
  Value& in(Closeable& object);

 private:
  const std::string name_;
};

namespace LkPrivateKeys {

/// A key like no other, whatever their names. By custom that is the module's and the field's.
inline Ref<PrivateKey> makePrivateKey(std::string_view name) { return make<PrivateKey>(name); }
inline bool isPrivateKey(const Value& value) noexcept { return value.as<PrivateKey>() != nullptr; }

}  // namespace LkPrivateKeys

}  // namespace talvo

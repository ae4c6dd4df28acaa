#pragma once

// A collection of typed properties, for host code.

#include <map>
#include <string>

#include "core/HxCloseSupport.h"
#include "core/Value.h"

namespace talvo {

class HxBaseProperties final : public Closeable {
 public:
  static Ref<HxBaseProperties> create() { return make<HxBaseProperties>(); }
  std::string_view className() const noexcept override { return "HxBaseProperties"; }

  /// Sets a property. The types are string, int, uint, bool, float, double, stringlist and LkData;
  /// raises an Error for any other, and for a value that isn't of its type.
  void addProperty(std::string key, std::string_view type, const Value& value);
  /// Returns a property's value, or an absent value if there is no such property of this type.
  Value property(std::string_view key, std::string_view type) const;

 private:
  struct Property {
    std::string type;
    Value value;
  };
  void onClose() override { properties_.clear(); }
  std::map<std::string, Property, std::less<>> properties_;
};

}  // namespace talvo

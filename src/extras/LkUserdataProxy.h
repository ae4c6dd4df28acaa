#pragma once

// Kinds of objects that are defined at runtime. Objects of the same kind share their members:
//
//   const auto pens = LkUserdataProxy::makeFactory("Pen");
//   pens.descriptor().members = Table{{"width", 3}};
//   const Ref<UserdataProxy> pen = pens(Table{{"color", "red"}});
//   pen->member("width");
//   pens.check(value)->environment["color"];

#include <functional>
#include <string>

#include "core/Call.h"
#include "core/Universe.h"

namespace talvo {

class UserdataProxy final : public Object {
 public:
  /// What all objects of a kind share. Changes take effect for existing objects, too.
  struct Descriptor final : Counted {
    explicit Descriptor(std::string_view name) : name(name) {}
    const std::string name;
    /// A table of the members, or a function. The function is called whenever a member is read,
    /// with the object and the member's name.
    Value members;
    /// Called when an object is destroyed, with its environment.
    std::function<void(const Table& environment)> collected;
  };

  UserdataProxy(Ref<Descriptor> descriptor, Table environment) noexcept
      : environment(std::move(environment)), descriptor(std::move(descriptor)) {}
  ~UserdataProxy() override {
    if (const auto collected = descriptor->collected)
      Universe::guarded(descriptor->name, [&] { collected(environment); });
  }
  std::string_view className() const noexcept override { return descriptor->name; }
  Value member(const Value& name) const {
    const Value members = descriptor->members;
    if (members.isFunction()) return members.function()(Value(this), name)[0];
    return members.isTable() ? members.table()[name] : Value();
  }

  const Table environment;
  const Ref<Descriptor> descriptor;
};

namespace LkUserdataProxy {

class Factory {
 public:
  explicit Factory(std::string_view name) : descriptor_(make<UserdataProxy::Descriptor>(name)) {}

  /// Creates an object of this kind. `environment` is a table with the object's own data. The
  /// object uses this table itself, not a copy.
  Ref<UserdataProxy> operator()(const Table& environment = {}) const {
    return make<UserdataProxy>(descriptor_, environment);
  }
  /// Returns the object if it is of this kind, or null for any other value.
  Ref<UserdataProxy> test(const Value& value) const {
    auto* proxy = value.as<UserdataProxy>();
    return proxy && proxy->descriptor == descriptor_ ? Ref(proxy) : nullptr;
  }
  /// Returns the object if it is of this kind. Raises an Error for any other value.
  Ref<UserdataProxy> check(const Value& value) const {
    if (auto proxy = test(value)) return proxy;
    throw Error(descriptor_->name + " expected, got " + value.toText());
  }
  /// Returns the object if it is of this kind, or null for an absent value. Raises an Error for any
  /// other value.
  Ref<UserdataProxy> opt(const Value& value) const {
    return value.isAbsent() ? nullptr : check(value);
  }
  UserdataProxy::Descriptor& descriptor() const noexcept { return *descriptor_; }

 private:
  Ref<UserdataProxy::Descriptor> descriptor_;
};

inline Factory makeFactory(std::string_view name = "userdata") { return Factory(name); }

}  // namespace LkUserdataProxy

}  // namespace talvo

#pragma once

// The functions that reactive nodes call: any callable with typed parameters.
//
//   title->mapB([](std::string_view title) { return title.size(); });
//
// A function can return nothing, one value (which may be a behaviour), or several as Values. It can
// also return an Outcome, whose error becomes an error of the node, or a `Marker`. A function that
// sometimes returns a value and sometimes a marker declares the type `Reaction`: `[](double n) ->
// Reaction { ... }`.
//
// An absent value, an unknown value or an error is only passed to functions whose parameters accept
// it. Otherwise the node sends that value on without calling the function. Any other value that
// doesn't fit raises an Error that names the operation.

#include <memory>

#include "core/Call.h"
#include "core/Outcome.h"
#include "core/Pool.h"
#include "reactive/HandleHolder.h"
#include "reactive/LkRPackedValues.h"

namespace talvo {

/// What a function can return instead of a value.
enum class Marker : uint8_t {
  same,  ///< send the value that came in
  skip,  ///< send nothing
  done,  ///< end the node
};

/// The result of calling a function with a value.
class Reaction {
 public:
  enum class Kind : uint8_t {
    same,
    skip,
    done,
    value,
    notCalled,  ///< the function wasn't called, since its parameters don't accept the value
  };

  Reaction(Marker marker) noexcept : kind(static_cast<Kind>(marker)) {}
  Reaction(Packed value, Kind kind = Kind::value) noexcept : kind(kind), value(std::move(value)) {}
  template <std::convertible_to<Value> T>
  Reaction(const T& value) : kind(Kind::value), value(value) {}
  Reaction(const Values& values) : kind(Kind::value), value(values) {}
  /// Converts an outcome: "data" becomes the values, an error an error of the node, and any other
  /// outcome sends nothing.
  Reaction(const Outcome& outcome);

  Kind kind;
  Packed value;
};

/// A function that a node calls, together with the node handles that it has captured.
class NodeFunction {
 public:
  NodeFunction() noexcept = default;
  template <Callback F>
  NodeFunction(F callable) : body_(new Body<F>(std::move(callable))) {}
  NodeFunction(const Function& function)
      : NodeFunction([function](Args values) { return function(values); }) {}

  explicit operator bool() const noexcept { return body_ != nullptr; }
  Reaction operator()(Args values) { return body_->call(values); }
  /// Calls the function and ignores its result.
  void notify(Args values) { body_->notify(values); }

  /// Sets the name of the operation, which error messages contain.
  NodeFunction&& as(const char* operation) && noexcept {
    if (body_) body_->operation = operation;
    return std::move(*this);
  }
  /// Sets what happens to an absent value, an unknown value or an error that this function can't
  /// take: the node sends what `replace` returns for it. By default, the node sends it unchanged.
  NodeFunction&& replaceMisfits(Packed (*replace)(Packed)) && noexcept {
    body_->replaceMisfit = replace;
    return std::move(*this);
  }
  /// Makes the function part of the node. The handles that the function has captured then only
  /// count while the node is alive (see HandleHolder.h).
  void belongTo(const GraphNode& node) noexcept { body_->holder.node_ = &node; }

 private:
  struct BodyBase {
    virtual ~BodyBase() = default;
    static void* operator new(size_t size) { return Pool::allocate(size); }
    static void operator delete(void* memory, size_t size) noexcept { Pool::release(memory, size); }
    virtual Reaction call(Args values) = 0;
    virtual void notify(Args values) = 0;
    /// Handles values that don't fit the parameters: returns them, or raises an Error.
    Reaction handleMisfit(const detail::ParameterCheck* checks, size_t count, Args values) const;

    const char* operation = "";
    Packed (*replaceMisfit)(Packed) = nullptr;
    HandleHolder holder;
  };

  template <class F>
  struct Body final : BodyBase {
    explicit Body(F&& callable) : function(this->holder, std::move(callable)) {}

    Reaction call(Args values) override {
      if (!fits<F>(values)) return reactToMisfit(values);
      if constexpr (std::is_void_v<ResultOf<F>>) {
        callFitting(function.callable, values);
        return Marker::skip;
      } else {
        return callFitting(function.callable, values);
      }
    }
    void notify(Args values) override {
      if (!fits<F>(values)) return dropMisfit(values);
      callFitting(function.callable, values);
    }
    /// Not inlined, to keep the code for all other values short.
    [[gnu::noinline]] void dropMisfit(Args values) const { reactToMisfit(values); }
    Reaction reactToMisfit(Args values) const {
      return [&]<class... P>(std::type_identity<std::tuple<P...>>) {
        const detail::ParameterCheck checks[] = {detail::checkOf<P>()..., {}};
        return this->handleMisfit(checks, sizeof...(P), values);
      }(std::type_identity<ParametersOf<F>>());
    }

    HeldCallable<F> function;
  };

  std::unique_ptr<BodyBase> body_;
};

/// A function that also gets errors. Its arguments are "data" and the values, or "error" and the
/// message. It can also take both as one `const Outcome&`.
class StatusFunction : public NodeFunction {
 public:
  template <Callback F>
  requires(!std::invocable<F&, const Outcome&>) StatusFunction(F callable)
      : NodeFunction(std::move(callable)) {}
  template <class F>
  requires std::invocable<F&, const Outcome&> StatusFunction(F callable)
      : NodeFunction(
            [callable = std::move(callable)](std::string_view status, Args values) mutable {
              return callable(Outcome(status, values));
            }) {}
};

}  // namespace talvo

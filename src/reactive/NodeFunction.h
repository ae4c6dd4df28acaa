#pragma once

// The functions that reactive nodes call: any callable with typed parameters.
//
//   title->mapB([](std::string_view title) { return title.size(); });
//
// A function gives nothing; or one value, which may be a behaviour; or several as Values; or an
// Outcome, whose error becomes an error of the node; or a marker. One that gives now a value, now a
// marker says so: `[](double n) -> Reaction { ... }`.
//
// An absent value, an unknown one or an error that the function can't take isn't given to it, but
// passes through. Any other value that doesn't fit is an Error that names the operation; unless
// NDEBUG is set, the console shows where the function was given to its node.

#include <memory>

#include "core/Call.h"
#include "core/HxDebugTraceback.h"
#include "core/Outcome.h"
#include "core/Pool.h"
#include "reactive/Holder.h"
#include "reactive/LkRPackedValues.h"

namespace talvo {

/// What a function may give in place of a value.
enum class Marker : uint8_t {
  same,  ///< what came in
  skip,  ///< nothing
  done,  ///< the end
};

/// What a function made of a value.
class Reaction {
 public:
  enum class Kind : uint8_t {
    same,
    skip,
    done,
    value,
    untaken,  ///< the function wasn't called, since it can't take this value
  };

  Reaction(Marker marker) noexcept : kind(static_cast<Kind>(marker)) {}
  Reaction(Packed value, Kind kind = Kind::value) noexcept : kind(kind), value(std::move(value)) {}
  template <std::convertible_to<Value> T>
  Reaction(const T& value) : kind(Kind::value), value(value) {}
  Reaction(const Values& values) : kind(Kind::value), value(values) {}
  /// Data as its values, an error as an error, anything else as nothing.
  Reaction(const Outcome& outcome);

  Kind kind;
  Packed value;
};

class NodeFunction {
 public:
  NodeFunction() noexcept = default;
  template <Callback F>
  NodeFunction(F callable) : body_(new Body<F>(std::move(callable))) {}
  NodeFunction(const Function& function)
      : NodeFunction([function](Args values) { return function(values); }) {}

  explicit operator bool() const noexcept { return body_ != nullptr; }
  Reaction operator()(Args values) { return body_->call(values); }
  /// The same for those who don't ask what comes of it.
  void tell(Args values) { body_->tell(values); }

  /// Names the operation that errors name.
  NodeFunction&& as(const char* operation) && noexcept {
    if (body_) body_->operation = operation;
    return std::move(*this);
  }
  /// What comes of a value that the function can't take, in place of the value.
  NodeFunction&& insteadOfUntaken(Packed (*replace)(Packed)) && noexcept {
    body_->replaceUntaken = replace;
    return std::move(*this);
  }
  /// The function lives and dies with the node from now on.
  void belongTo(const GraphNode& node) noexcept { body_->holder.around_ = &node; }

 private:
  struct BodyBase {
    virtual ~BodyBase() = default;
    static void* operator new(size_t size) { return Pool::allocate(size); }
    static void operator delete(void* memory, size_t size) noexcept { Pool::release(memory, size); }
    virtual Reaction call(Args values) = 0;
    virtual void tell(Args values) = 0;
    /// For values that don't fit.
    Reaction leave(const detail::ParameterCheck* checks, size_t count, Args values) const;

    const char* operation = "";
    Packed (*replaceUntaken)(Packed) = nullptr;
    Holder holder;
#ifndef NDEBUG
    const Traceback given = HxDebugTraceback::traceback();
#endif
  };

  template <class F>
  struct Body final : BodyBase {
    explicit Body(F&& callable) : function(this->holder, std::move(callable)) {}

    Reaction call(Args values) override {
      if (!fits<F>(values)) return leaveMisfit(values);
      if constexpr (std::is_void_v<ResultOf<F>>) {
        callFitting(function.callable, values);
        return Marker::skip;
      } else {
        return callFitting(function.callable, values);
      }
    }
    void tell(Args values) override {
      if (!fits<F>(values)) return dropMisfit(values);
      callFitting(function.callable, values);
    }
    /// Apart, so that the way of all other values stays short.
    [[gnu::noinline]] void dropMisfit(Args values) const { leaveMisfit(values); }
    Reaction leaveMisfit(Args values) const {
      return [&]<class... P>(std::type_identity<std::tuple<P...>>) {
        const detail::ParameterCheck checks[] = {detail::checkOf<P>()..., {}};
        return this->leave(checks, sizeof...(P), values);
      }(std::type_identity<ParametersOf<F>>());
    }

    Held<F> function;
  };

  std::unique_ptr<BodyBase> body_;
};

/// A function that gets "data" and the values, or "error" and the message; or both as one
/// `const Outcome&`.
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

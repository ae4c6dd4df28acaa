#pragma once

// The functions that reactive nodes call: any callable with typed parameters.
//
//   title->mapB([](std::string_view title) { return title.size(); });
//
// What it may give: nothing; one value, which may be a behaviour; several as Values; an Outcome,
// whose error becomes an error of the node; or a marker. One that gives now a value, now a marker
// says so: `[](double n) -> Reaction { ... }`.
//
// An absent or unknown value that the function can't take isn't given to it, but passes through.
// Any other value that doesn't fit is an error that names the operation.

#include <memory>

#include "reactive/Holder.h"
#include "reactive/LkRPackedValues.h"

namespace talvo {

/// What a function may give in place of a value.
enum class Marker : uint8_t {
  same,  ///< the value that came in
  skip,  ///< nothing: the node sends nothing
  done,  ///< the end: the node sends it and ends
};

/// What a function made of a value.
class Reaction {
 public:
  Reaction() noexcept : kind_(Kind::skip) {}
  Reaction(Marker marker) noexcept : kind_(static_cast<Kind>(marker)) {}
  template <std::convertible_to<Value> T>
  Reaction(const T& value) : packed_(value) {}
  Reaction(const Values& values) : packed_(values) {}
  Reaction(const Outcome& outcome);

 private:
  friend class NodeFunction;
  enum class Kind : uint8_t { same, skip, done, packed, untaken };
  Packed packed_;
  Kind kind_ = Kind::packed;
};

class NodeFunction {
 public:
  template <Callback F>
  NodeFunction(F callable) : body_(new Body<F>(std::move(callable))) {}
  NodeFunction(Function function);

 private:
  struct BodyBase {
    virtual ~BodyBase() = default;
    virtual Reaction call(Args args) = 0;
    Holder holder;
  };
  template <class F>
  struct Body final : BodyBase {
    explicit Body(F&& callable) : held(this->holder, std::move(callable)) {}
    Reaction call(Args args) override;
    Held<F> held;
  };
  std::unique_ptr<BodyBase> body_;
};

}  // namespace talvo

#pragma once

// A field of an object that can be set to a plain value, or bound to a promise, an event or a
// behaviour. The object offers a setter for it:
//
//   class Label final : public Closeable {
//     void setText(const Value& text) { text_.set(text); }
//    private:
//     LkReactiveBinding text_{*this, [this](const Value& text) { draw(text); }};
//   };
//   label->setText("Loading...");
//   label->setText(album->titleB());
//
// A promise sets the field when it resolves, an event whenever it is sent, a behaviour immediately
// and whenever it changes. Errors don't change the field. A binding ends when the field is set
// again, or when the object closes. Then a bound event or behaviour closes, too. If others also use
// it, bind a relay of it (`relayE` or `relayB`).

#include <functional>

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class LkReactiveBinding {
 public:
  /// `owner` is the object that this is a member of. `setField` is called with each new value.
  LkReactiveBinding(Closeable& owner, std::function<void(const Value&)> setField)
      : owner_(owner), setField_(std::move(setField)) {}
  ~LkReactiveBinding() { unbind(); }
  LkReactiveBinding(const LkReactiveBinding&) = delete;
  LkReactiveBinding& operator=(const LkReactiveBinding&) = delete;

  /// Sets or binds the field. Values that are closed objects are ignored, and reported on the
  /// console. This also applies to later values of a binding.
  void set(const Value& value);

 private:
  void follow(const AnyPromise& promise);
  void follow(const Event& node);
  void applyOutcome(const Outcome& outcome);
  void setPlain(const Value& value);
  void unbind();

  Closeable& owner_;
  const std::function<void(const Value&)> setField_;
  ActionSlot promise_;
  Event node_;  // the event or behaviour that the field is bound to
  Event sink_;  // its listener
};

}  // namespace talvo

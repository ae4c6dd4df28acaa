#pragma once

// A field that follows what it is set to. An object sets it through a setter of its own, and its
// callers may give a plain value, a promise, an event or a behaviour:
//
//   class Label final : public Closeable {
//     void setText(const Value& text) { text_.set(text); }
//    private:
//     LkReactiveBinding text_{*this, [this](const Value& text) { draw(text); }};
//   };
//   label->setText("Loading...");
//   label->setText(album->titleB());
//
// A promise sets the field when it resolves, an event whenever it sends, a behaviour at once and
// whenever it changes. Errors don't reach the field. Whatever is set next ends that, and so does
// closing the object; an event or a behaviour belongs to the field and closes then.

#include <functional>

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class LkReactiveBinding {
 public:
  /// Both are part of the same object, which this lives and dies with.
  LkReactiveBinding(Closeable& owner, std::function<void(const Value&)> setField)
      : owner_(owner), setField_(std::move(setField)) {}
  ~LkReactiveBinding() { unbind(); }
  LkReactiveBinding(const LkReactiveBinding&) = delete;
  LkReactiveBinding& operator=(const LkReactiveBinding&) = delete;

  /// A closed object is refused with a message on the console, now and when it comes later.
  void set(const Value& value);

 private:
  void follow(const AnyPromise& promise);
  void follow(const Event& node);
  void take(const Outcome& outcome);
  void setPlain(const Value& value);
  void unbind();

  Closeable& owner_;
  const std::function<void(const Value&)> setField_;
  ActionSlot promise_;
  Event node_;  // what the field was set to
  Event sink_;  // and what listens to it
};

}  // namespace talvo

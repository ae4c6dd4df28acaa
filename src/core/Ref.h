#pragma once

// Reference-counted objects. An object never leaves its thread, so the counter isn't atomic.
//
// `make<T>(...)` creates an object, `Ref<T>` keeps it alive, and `Weak<T>` refers to it without
// keeping it alive. The object is destroyed immediately when its last reference goes. Long chains
// of objects are destroyed in a loop instead of recursively, so a chain of a million objects can't
// overflow the stack.
//
// Unless NDEBUG is defined, copying or dropping a reference on the wrong thread aborts the program
// with a message and a stack trace.

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "core/Pool.h"

namespace talvo {

class Universe;

/// Base class of everything that is reference-counted. The count starts at 1; `make` hands this
/// first reference to its caller.
class Counted {
 public:
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;

  void retain() const noexcept {
    checkThread();
    ++references_;
  }
  void release() const noexcept {
    checkThread();
    if (--references_ == 0) const_cast<Counted*>(this)->unreferenced();
  }
  uint32_t references() const noexcept { return references_; }

 protected:
  Counted() = default;
  virtual ~Counted() = default;

  /// Called when the last reference has gone.
  virtual void unreferenced() noexcept { delete this; }
  /// Deletes the object. If it is nested deeply in others that are being deleted, it is deleted by
  /// a loop instead of recursively.
  static void takeDown(Counted* object) noexcept;

 private:
  static void takeDownInTurn(Universe& universe, Counted* object) noexcept;
#ifdef NDEBUG
  void checkThread() const noexcept {}
#else
  void checkThread() const noexcept;
  struct Home {
    Home() noexcept;
    const void* thread;
    const Universe* universe;  // null if there is none; one thread can run several in turn
  };
  const Home home_;
#endif
  mutable uint32_t references_ = 1;
};

/// What weak references point to. It is freed after the object and its last weak reference have
/// gone.
struct WeakCell {
  class Object* object;
  uint32_t holders;
};

/// Base class of objects with an identity. They can be referenced weakly. Their universe keeps a
/// list of them, so that it can report objects that should no longer exist.
class Object : public Counted {
 public:
  /// The name of the class, as argument checks, messages and lists of live objects show it.
  virtual std::string_view className() const noexcept = 0;
  /// Returns a text that describes the object in messages.
  virtual std::string toText() const { return std::string(className()); }
  /// Whether this object is a node of the reactive graph, which has to track who refers to it.
  virtual bool isGraphNode() const noexcept { return false; }

  WeakCell* weakCell() const;
  Object* nextAlive() const noexcept { return next_; }

  static void* operator new(size_t size) { return Pool::allocate(size); }
  static void operator delete(void* memory, size_t size) noexcept { Pool::release(memory, size); }

 protected:
  Object() noexcept;
  ~Object() override;

  /// Called when the last reference has gone. A class that overrides this may keep the object
  /// longer, but must call `destroy` in the end.
  void unreferenced() noexcept override { destroy(); }
  /// Makes the object invisible to weak references, then deletes it. Deeply nested objects are
  /// deleted by a loop instead of recursively.
  void destroy() noexcept;
  /// Makes all weak references to this object empty.
  void forgetWeakly() noexcept;

 private:
  friend class Universe;

  mutable WeakCell* weak_ = nullptr;
  Object* previous_;
  Object* next_;
};

/// A reference that keeps its object alive. It may be empty.
template <class T>
class Ref {
 public:
  constexpr Ref() noexcept = default;
  constexpr Ref(std::nullptr_t) noexcept {}
  explicit Ref(T* object) noexcept : object_(object) {
    if (object_) object_->retain();
  }
  Ref(const Ref& other) noexcept : Ref(other.object_) {}
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::convertible_to<U*, T*> Ref(const Ref<U>& other)
  noexcept : Ref(static_cast<T*>(other.get())) {}
  template <class U>
  requires std::convertible_to<U*, T*> Ref(Ref<U>&& other)
  noexcept : object_(other.detach()) {}
  ~Ref() {
    if (object_) object_->release();
  }
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  /// Wraps a pointer whose reference has already been counted, without counting it again.
  static Ref adopt(T* object) noexcept {
    Ref result;
    result.object_ = object;
    return result;
  }
  /// Gives up the pointer without releasing the reference. The caller must release it.
  T* detach() noexcept { return std::exchange(object_, nullptr); }

  T* get() const noexcept { return object_; }
  T* operator->() const noexcept { return object_; }
  T& operator*() const noexcept { return *object_; }
  explicit operator bool() const noexcept { return object_ != nullptr; }
  template <class U>
  bool operator==(const Ref<U>& other) const noexcept {
    return object_ == other.get();
  }
  bool operator==(std::nullptr_t) const noexcept { return object_ == nullptr; }

 private:
  T* object_ = nullptr;
};

/// Creates an object and returns the first reference to it.
template <class T, class... Args>
Ref<T> make(Args&&... args) {
  return Ref<T>::adopt(new T(std::forward<Args>(args)...));
}

/// A reference that doesn't keep its object alive.
template <class T>
class Weak {
 public:
  constexpr Weak() noexcept = default;
  Weak(T* object) : cell_(object ? object->weakCell() : nullptr) {
    if (cell_) ++cell_->holders;
  }
  Weak(const Ref<T>& object) : Weak(object.get()) {}
  Weak(const Weak& other) noexcept : cell_(other.cell_) {
    if (cell_) ++cell_->holders;
  }
  Weak(Weak&& other) noexcept : cell_(std::exchange(other.cell_, nullptr)) {}
  ~Weak() {
    if (cell_ && --cell_->holders == 0) delete cell_;
  }
  Weak& operator=(Weak other) noexcept {
    std::swap(cell_, other.cell_);
    return *this;
  }

  /// Returns the object; null if it no longer exists.
  T* get() const noexcept { return cell_ ? static_cast<T*>(cell_->object) : nullptr; }
  Ref<T> lock() const noexcept { return Ref<T>(get()); }
  explicit operator bool() const noexcept { return get() != nullptr; }
  /// Whether both refer to the same object. Still works after the object has gone.
  bool operator==(const Weak& other) const noexcept { return cell_ == other.cell_; }
  /// A pointer that is equal for all weak references to one object, also after it has gone. Null if
  /// there never was one.
  const void* identity() const noexcept { return cell_; }

 private:
  WeakCell* cell_ = nullptr;
};

}  // namespace talvo

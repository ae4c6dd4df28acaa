#pragma once

// Counted references. Objects never leave their thread, so counting costs no atomics.
//
// `Ref<T>` keeps an object, `Weak<T>` knows it without keeping it, `make<T>(...)` makes one. When
// the last reference goes, the object is destroyed at once; long chains of objects that hold each
// other are taken down in a loop, so that a million links don't end the stack.
//
// Unless NDEBUG is set, a reference that is copied or dropped on another thread ends the process
// with a message that says where.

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

/// Base of all that is counted. Starts with one reference, which `make` hands to its caller.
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

  /// The last reference has gone.
  virtual void unreferenced() noexcept { delete this; }
  /// Deletes, in a loop when many go down inside one another.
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
    const Universe* universe;  // null without one; several may take turns on a thread
  };
  const Home home_;
#endif
  mutable uint32_t references_ = 1;
};

/// What a weak reference sees; outlives its object.
struct WeakCell {
  class Object* object;
  uint32_t holders;
};

/// Base of all that has an identity in the running program: it can be held weakly, and its universe
/// counts and lists it by class, so that whatever outlives its use is found.
class Object : public Counted {
 public:
  /// The name that argument checks, messages and lists of live objects show.
  virtual std::string_view className() const noexcept = 0;
  /// How the object shows in messages.
  virtual std::string toText() const { return std::string(className()); }
  /// Whether this is a node of the reactive graph, which has to know who holds it.
  virtual bool isGraphNode() const noexcept { return false; }

  WeakCell* weakCell() const;
  Object* nextAlive() const noexcept { return next_; }

  static void* operator new(size_t size) { return Pool::allocate(size); }
  static void operator delete(void* memory, size_t size) noexcept { Pool::release(memory, size); }

 protected:
  Object() noexcept;
  ~Object() override;

  /// Whoever overrides this may keep the object for a while longer, and calls `destroy` in the end.
  void unreferenced() noexcept override { destroy(); }
  /// Destroys the object, in a loop when many go down inside one another. Weak references no longer
  /// see it from here on.
  void destroy() noexcept;
  /// From here on weak references no longer see the object.
  void forgetWeakly() noexcept;

 private:
  friend class Universe;

  mutable WeakCell* weak_ = nullptr;
  Object* previous_;
  Object* next_;
};

/// A strong reference; may be empty.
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

  /// Takes over a reference that somebody else counted.
  static Ref adopt(T* object) noexcept {
    Ref result;
    result.object_ = object;
    return result;
  }
  /// Gives the reference away uncounted.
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

template <class T, class... Args>
Ref<T> make(Args&&... args) {
  return Ref<T>::adopt(new T(std::forward<Args>(args)...));
}

/// Knows an object without keeping it.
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

  /// The object, or null once it has gone.
  T* get() const noexcept { return cell_ ? static_cast<T*>(cell_->object) : nullptr; }
  Ref<T> lock() const noexcept { return Ref<T>(get()); }
  explicit operator bool() const noexcept { return get() != nullptr; }
  /// Whether both know one object, also once it has gone.
  bool operator==(const Weak& other) const noexcept { return cell_ == other.cell_; }
  /// The same for all that know one object.
  const void* identity() const noexcept { return cell_; }

 private:
  WeakCell* cell_ = nullptr;
};

}  // namespace talvo

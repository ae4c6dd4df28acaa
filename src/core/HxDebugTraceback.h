#pragma once

// Stack traces: for messages that help a developer, and for objects that record where they were
// created. Capturing one takes some tens of nanoseconds; it is only converted to text when somebody
// reads it.
//
//   stack traceback:
//   	LkReactive.cpp:120: in function SourceNode::post
//   	ZuCatalog.cpp:88: in function ZuCatalog::addAlbum::lambda
//
// Frames of libraries, and of internal functions that only forward calls, are left out.

#include <initializer_list>
#include <string>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "core/Ref.h"

namespace talvo {

class Traceback;

namespace HxDebugTraceback {

/// Captures the stack, beginning with the caller.
Traceback traceback();

/// Writes up to `most` return addresses of the stack to `addresses`, in the form that
/// Traceback::ofBytes reads, and returns their number. Slower than `traceback`, but safe in a
/// signal handler.
size_t unwind(const void** addresses, size_t most) noexcept;

/// Returns a readable name for a callable's type, such as "function ZuCatalog::addAlbum::lambda".
/// If a template in namespace `detail` wraps the callable, the wrapped callable is described.
std::string describeFunction(const std::type_info& callable);

/// Shortens a C++ name: "talvo::(anonymous namespace)::Album::open(int)::{lambda()#1}" becomes
/// "Album::open::lambda".
std::string readableName(std::string_view name);

}  // namespace HxDebugTraceback

/// A captured stack. It is cheap to copy.
class Traceback {
 public:
  /// An empty traceback, which converts to false.
  Traceback() = default;
  explicit operator bool() const noexcept { return addresses_ != nullptr; }

  /// A frame, with its position in the source code.
  struct Frame {
    std::string file;  ///< without its folder
    int line = 0;
    std::string function;  ///< empty if the function has no name
  };
  /// The frames, innermost first.
  std::vector<Frame> frames() const;

  /// Returns the traceback as text, innermost frame first. `folded` lists modules (source files
  /// without their extension, such as "LkReactive"): if the innermost frames belong to them, they
  /// are shown as one line.
  std::string toText(std::initializer_list<std::string_view> folded = {}) const;

  // A traceback can be sent to another thread as bytes, and converted to text there.

  std::string toBytes() const;
  static Traceback ofBytes(std::string_view bytes);

 private:
  friend Traceback HxDebugTraceback::traceback();
  Ref<Counted> addresses_;
};

}  // namespace talvo

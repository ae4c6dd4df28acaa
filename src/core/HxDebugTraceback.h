#pragma once

// Where code was called from: for messages that help a developer, and for objects that can say
// where they were made. Taking a traceback costs some tens of nanoseconds; it becomes text only
// when somebody reads it.
//
//   stack traceback:
//   	LkReactive.cpp:120: in function SourceNode::post
//   	ZuCatalog.cpp:88: in function ZuCatalog::addAlbum::lambda
//
// Frames of the libraries underneath, and of the plumbing that passes calls on, give no line.

#include <initializer_list>
#include <string>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "core/Ref.h"

namespace talvo {

class Traceback;

namespace HxDebugTraceback {

/// The stack from the caller on.
Traceback traceback();

/// Writes the stack's return addresses, for Traceback::ofBytes, and gives their number. Slower, but
/// works in a signal handler, whatever the thread was doing.
size_t unwind(const void** addresses, size_t most) noexcept;

/// What kind of function a callable is, by its type: "function ZuCatalog::addAlbum::lambda". One
/// that a template of `detail` wraps is looked for in there.
std::string describeFunction(const std::type_info& callable);

/// "talvo::(anonymous namespace)::Album::open(int)::{lambda()#1}" becomes "Album::open::lambda".
std::string readableName(std::string_view name);

}  // namespace HxDebugTraceback

class Traceback {
 public:
  /// None was taken.
  Traceback() = default;
  explicit operator bool() const noexcept { return frames_ != nullptr; }

  /// A line of source code that was being run.
  struct Place {
    std::string file;  ///< without folders
    int line = 0;
    std::string function;  ///< empty for one that has no name
  };
  /// The innermost frame first.
  std::vector<Place> places() const;

  /// The innermost frame first. Where the innermost ones belong to the given modules, they shrink
  /// to one line; a module is a source file without its ending, such as "LkReactive".
  std::string toText(std::initializer_list<std::string_view> folded = {}) const;

  // As bytes it may travel to another thread, to become text only there.

  std::string toBytes() const;
  static Traceback ofBytes(std::string_view bytes);

 private:
  friend Traceback HxDebugTraceback::traceback();
  Ref<Counted> frames_;
};

}  // namespace talvo

#include "core/HxDebugTraceback.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <pthread.h>
#include <unwind.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "core/Contains.h"
#include "core/Mutex.h"
#include "core/Universe.h"

namespace talvo {

namespace {

constexpr size_t kMostFrames = 48;

/// Return addresses, innermost first. They are stored directly after the object.
struct Addresses final : Counted {
  static Ref<Addresses> make(const void* const* addresses, size_t count) {
    auto* memory = ::operator new(sizeof(Addresses) + count * sizeof *addresses);
    auto result = Ref<Addresses>::adopt(new (memory) Addresses);
    result->count = count;
    std::copy_n(addresses, count, const_cast<const void**>(result->begin()));
    return result;
  }
  void operator delete(void* memory) { ::operator delete(memory); }
  const void* const* begin() const { return reinterpret_cast<const void* const*>(this + 1); }
  const void* const* end() const { return begin() + count; }
  size_t count;
};

/// The address at which this thread's stack ends.
struct Stack final : ModuleState {
  Stack() {
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return;
    void* start = nullptr;
    size_t size = 0;
    pthread_attr_getstack(&attributes, &start, &size);
    pthread_attr_destroy(&attributes);
    end = reinterpret_cast<uintptr_t>(start) + size;
  }
  uintptr_t end = 0;
};

using Frame = Traceback::Frame;

std::string_view moduleOf(const Frame& frame) {
  return std::string_view(frame.file).substr(0, frame.file.rfind('.'));
}

std::string textOf(const Frame& frame) {
  std::string where = frame.file + ":" + std::to_string(frame.line);
  if (frame.function.empty()) return "\t" + frame.file + ": in function <" + where + ">";
  return "\t" + where + ": in function " + frame.function;
}

std::string demangled(const char* name) {
  int status = 0;
  std::unique_ptr<char, void (*)(void*)> text(abi::__cxa_demangle(name, nullptr, nullptr, &status),
                                              std::free);
  return status == 0 ? text.get() : name;
}

/// Whether a traceback shows lines of this source file. Files of other libraries, and those that
/// only forward calls, are left out. Those of an app's own project have absolute paths.
bool isWorthALine(std::string_view path, std::string_view file) {
  constexpr std::string_view kPlumbing[] = {"Call.h", "Ref.h", "Universe.h"};
  const bool isOfApp = path.starts_with('/') && !path.starts_with("/usr/");
  return (isOfApp || path.starts_with("src/")) && !contains(kPlumbing, file);
}

/// The program's debug information. It is loaded once for the whole program instead of once for
/// each Process, since it can't be freed.
class DebugInformation {
 public:
  static DebugInformation& get() {
    static DebugInformation information;
    return information;
  }

  /// Returns the source positions of an address, innermost first. There are several where functions
  /// were inlined.
  std::vector<Frame> framesAt(const void* returnAddress) {
    Lock lock(mutex_);
    Found found;
    auto address = reinterpret_cast<uintptr_t>(returnAddress) - 1;  // inside the call instruction
    backtrace_pcinfo(state_, address, &addFrame, &ignoreError, &found);
    // The debug information contains function names without their classes, so take the name from
    // the symbol table.
    if (found.isLastWorthALine)
      backtrace_syminfo(state_, address, &setFunction, &ignoreError, &found.frames.back().function);
    return std::move(found.frames);
  }

 private:
  struct Found {
    std::vector<Frame> frames;
    bool isLastWorthALine = false;
  };

  DebugInformation() : state_(backtrace_create_state(nullptr, 0, &ignoreError, nullptr)) {}

  static int addFrame(void* data, uintptr_t, const char* path, int line, const char* function) {
    auto& found = *static_cast<Found*>(data);
    std::string_view file = path ? path : "";
    file.remove_prefix(file.rfind('/') + 1);
    found.isLastWorthALine = path && isWorthALine(path, file);
    if (!found.isLastWorthALine) return 0;
    std::string name = function ? HxDebugTraceback::readableName(demangled(function)) : "";
    if (name == "operator()") name.clear();
    found.frames.push_back({std::string(file), line, std::move(name)});
    return 0;
  }
  static void setFunction(void* function, uintptr_t, const char* name, uintptr_t, uintptr_t) {
    if (name)
      *static_cast<std::string*>(function) = HxDebugTraceback::readableName(demangled(name));
  }
  static void ignoreError(void*, const char*, int) {}

  Mutex mutex_;  // the library finds one address at a time
  backtrace_state* const state_;
};

}  // namespace

// Every function keeps its frame pointer (see CMakeLists.txt), so the stack frames form a linked
// list.
[[gnu::noinline, gnu::no_sanitize_address]] Traceback HxDebugTraceback::traceback() {
  Traceback result;
  const uintptr_t end = Universe::exists() ? Universe::current().state<Stack>().end : Stack().end;
  const void* addresses[kMostFrames];
  size_t count = 0;
  auto frame = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
  while (count < kMostFrames && frame + 2 * sizeof(void*) <= end && frame % sizeof(void*) == 0) {
    auto* record = reinterpret_cast<const uintptr_t*>(frame);
    if (!record[1]) break;
    addresses[count++] = reinterpret_cast<const void*>(record[1]);
    if (record[0] <= frame) break;
    frame = record[0];
  }
  result.addresses_ = Addresses::make(addresses, count);
  return result;
}

size_t HxDebugTraceback::unwind(const void** addresses, size_t most) noexcept {
  struct Found {
    const void** addresses;
    size_t most, count;
  } found{addresses, most, 0};
  _Unwind_Backtrace(
      [](_Unwind_Context* context, void* data) {
        auto& found = *static_cast<Found*>(data);
        if (found.count == found.most) return _URC_END_OF_STACK;
        found.addresses[found.count++] = reinterpret_cast<const void*>(_Unwind_GetIP(context));
        return _URC_NO_REASON;
      },
      &found);
  return found.count;
}

std::vector<Frame> Traceback::frames() const {
  std::vector<Frame> result;
  if (addresses_)
    for (const void* address : static_cast<const Addresses&>(*addresses_))
      std::ranges::move(DebugInformation::get().framesAt(address), std::back_inserter(result));
  return result;
}

std::string Traceback::toText(std::initializer_list<std::string_view> folded) const {
  std::string text = "stack traceback:";
  if (!addresses_) return text;
  bool folds = true;
  size_t foldedCount = 0;
  std::string lastFolded;
  auto endFolding = [&] {
    folds = false;
    if (foldedCount > 1) lastFolded = "\t(skipped " + std::to_string(foldedCount) + " frames)";
    if (foldedCount > 0) text += "\n" + lastFolded;
  };
  for (const Frame& frame : frames()) {
    if (folds && contains(folded, moduleOf(frame))) {
      foldedCount++;
      lastFolded = textOf(frame);
      continue;
    }
    if (folds) endFolding();
    text += "\n" + textOf(frame);
  }
  if (folds) endFolding();
  return text;
}

std::string Traceback::toBytes() const {
  if (!addresses_) return "";
  auto& addresses = static_cast<const Addresses&>(*addresses_);
  return {reinterpret_cast<const char*>(addresses.begin()), addresses.count * sizeof(void*)};
}

Traceback Traceback::ofBytes(std::string_view bytes) {
  std::vector<const void*> addresses(bytes.size() / sizeof(void*));
  if (!addresses.empty()) std::memcpy(addresses.data(), bytes.data(), bytes.size());
  Traceback result;
  result.addresses_ = Addresses::make(addresses.data(), addresses.size());
  return result;
}

std::string HxDebugTraceback::describeFunction(const std::type_info& callable) {
  const std::string full = demangled(callable.name());
  std::string_view name = full;
  // Methods such as mapDataP wrap their callback in a template, such as
  // talvo::detail::DataMapping<...>.
  if (name.starts_with("talvo::detail::") && name.ends_with('>')) {
    name.remove_prefix(name.find('<') + 1);
    name.remove_suffix(1);
  }
  const std::string readable = readableName(name);
  return readable.empty() ? "native code" : "function " + readable;
}

std::string HxDebugTraceback::readableName(std::string_view name) {
  std::string readable;
  auto skip = [&](std::string_view word) {
    if (!name.starts_with(word)) return false;
    name.remove_prefix(word.size());
    return true;
  };
  int depth = 0;
  while (!name.empty() && !name.starts_with(" [clone")) {
    if (skip("(anonymous namespace)::")) continue;
    if (depth == 0) {
      if (skip("talvo::") || skip(" const")) continue;
      if (name.starts_with("{lambda") || name.starts_with("<lambda")) readable += "lambda";
      if (skip("$_")) {  // clang numbers some lambdas
        readable += "lambda";
        name.remove_prefix(std::min(name.find_first_not_of("0123456789"), name.size()));
        continue;
      }
      if (name.starts_with("operator")) {
        // The characters of an operator aren't brackets.
        size_t size =
            std::min(name.find('(', name.starts_with("operator()") ? 10 : 0), name.size());
        readable += name.substr(0, size);
        name.remove_prefix(size);
        continue;
      }
      if (name.front() == ' ') readable.clear();  // what came before was the result type
    }
    char sign = name.front();
    name.remove_prefix(1);
    if (std::string_view("(<{[").find(sign) != std::string_view::npos) {
      depth++;
    } else if (std::string_view(")>}]").find(sign) != std::string_view::npos) {
      depth--;
    } else if (depth == 0 && sign != ' ') {
      readable += sign;
    }
  }
  constexpr std::string_view kCall = "lambda::operator()";
  if (readable.ends_with(kCall)) readable.resize(readable.size() - kCall.size() + 6);
  return readable;
}

}  // namespace talvo

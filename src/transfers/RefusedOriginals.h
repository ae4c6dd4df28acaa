#pragma once

// Originals that the service has refused, or has failed to take. That may be a mistake, or an
// upload took too long; so the next try follows at once. After that the pauses grow, up to an hour:
// a file that the service never takes isn't sent all day.

#include <map>
#include <string>

#include "core/Universe.h"

namespace talvo {

/// Those of this thread, by their photos' ids. A part has its number behind that: "id/3".
class RefusedOriginals final : public ModuleState {
 public:
  static RefusedOriginals& current() { return Universe::current().state<RefusedOriginals>(); }

  void add(const std::string& original);
  void remove(const std::string& original) { entries_.erase(original); }
  bool isPausing(const std::string& original) const;

 private:
  struct Entry {
    double pause = 0;
    double refusedAt = 0;
  };
  std::map<std::string, Entry> entries_;
};

}  // namespace talvo

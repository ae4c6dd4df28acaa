#pragma once

// Originals that the service has refused. One may be refused by mistake, or because an upload took
// too long; so the next try follows at once. After that the pauses grow, up to an hour: a file that
// the service never takes isn't sent all day.

#include <map>
#include <string>

#include "core/Universe.h"

namespace talvo {

/// Those of this thread, by their photos' ids.
class RefusedOriginals final : public ModuleState {
 public:
  static RefusedOriginals& current() { return Universe::current().state<RefusedOriginals>(); }

  void add(const std::string& photoId);
  void remove(const std::string& photoId) { entries_.erase(photoId); }
  bool isPausing(const std::string& photoId) const;

 private:
  struct Entry {
    double pause = 0;
    double refusedAt = 0;
  };
  std::map<std::string, Entry> entries_;
};

}  // namespace talvo

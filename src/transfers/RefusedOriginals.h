#pragma once

// Originals that the service has refused or failed to store. The cause may be temporary, so the
// first retry follows at once. After that the pauses between retries grow, up to an hour, so that a
// file that the service never accepts isn't sent all day.

#include <map>
#include <string>

#include "core/Universe.h"

namespace talvo {

/// The refused originals of this thread, by the ids of their photos. For a part of an original, the
/// part's number follows the id: "id/3".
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

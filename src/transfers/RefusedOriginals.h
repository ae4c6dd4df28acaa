#pragma once

// Originals that the service has refused or failed to store. The cause may be temporary, so the
// first retry follows at once. After that the pauses between retries grow, up to an hour, so that a
// file that the service never accepts isn't sent all day.

#include <map>
#include <string>

#include "core/Universe.h"

namespace talvo {

/// The originals that the service has refused, and when to retry them. The key is the photo's id;
/// for one part of a chunked upload, the id and the part's number: "id/3".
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

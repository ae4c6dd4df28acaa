#pragma once

// Delays work for the grid until there is a good moment. All work that is waiting for the same
// moment shares an *epoch*: a behaviour that is false until the moment comes, and then true. The
// host sees in the model's value that work is waiting, and signals the good moment with an event. If
// it never does, the grid stays without pictures.

#include "bridge/HxModel.h"

namespace talvo::TalEpochModel {

/// Returns the host's model. The fields of its value, `primaryTrigger` and
/// `scrollingStoppedTrigger`, are true while work is waiting. The events "signal" and
/// "scrollingStopped" let that work continue.
Ref<HxModel> makeEpochModel();

/// False until the host's next event "signal", then true.
Behavior<bool> currentEpochB();
/// False until the host's next event "scrollingStopped", then true. So it is also false at first if
/// the grid isn't scrolling.
Behavior<bool> currentScrollingStoppedEpochB();

}  // namespace talvo::TalEpochModel

#pragma once

// Pacing of what the grid asks for. Whoever wants to wait for a good moment takes the current
// epoch, which is false until that moment comes. The host is told through the model's value that
// somebody waits, and signals the moment.

#include "bridge/HxModel.h"

namespace talvo::TalEpochModel {

/// The value's fields, `primaryTrigger` and `scrollingStoppedTrigger`, are true while somebody
/// waits; the events "signal" and "scrollingStopped" let them go on.
Ref<HxModel> makeEpochModel();

/// True from the next signal on.
Behavior<bool> currentEpochB();
/// True from when the grid has stopped scrolling.
Behavior<bool> currentScrollingStoppedEpochB();

}  // namespace talvo::TalEpochModel

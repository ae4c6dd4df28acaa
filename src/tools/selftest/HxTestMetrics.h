#pragma once

// What performance tests measure, with facts about the build and the device, as JSON files in the
// app's folder. Tools from outside collect them there.
//
//   function DocumentsTest.testWrites_testPerformance(test)
//     local record = HxTestMetrics.populateTestMetrics(test)
//     local begin = LkDate.timeNowForAnimation()
//     ...
//     record.hxp_execution_time = LkDate.timeNowForAnimation() - begin
//     HxTestMetrics.writeTestMetrics(record)
//   end
//
// A record may also have `hxp_other_data`, a table of whatever else was measured.

#include "core/Outcome.h"
#include "core/Table.h"
#include "tools/selftest/LkLuaTestCase.h"

namespace talvo::HxTestMetrics {

/// A new record; what this device can't tell isn't in it.
Table populateTestMetrics(const LkLuaTestCase& test);
/// Gives the path of the file. Earlier ones of the same test stay.
Outcome writeTestMetrics(const Table& record);

}  // namespace talvo::HxTestMetrics

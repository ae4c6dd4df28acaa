#pragma once

// Stores the results of performance tests, with facts about the build and the device. They are JSON
// files in the app's folder, where other tools collect them.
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

/// Returns a new record with the test's name, and with facts about the build and the device. Leaves
/// out facts that can't be found out on this device.
Table populateTestMetrics(const LkLuaTestCase& test);
/// Writes the record to a new file, and returns the file's path. Older files of the same test are
/// kept.
Outcome writeTestMetrics(const Table& record);

}  // namespace talvo::HxTestMetrics

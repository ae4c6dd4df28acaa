-- Checks the device's clock, by which photos are sorted.

require "HxTimer"
require "LkDate"
require "LkFileUtils"
require "LkPathUtils"

local ClockTest = {}

function ClockTest.testIsNotBehind()
  local app = LkFileUtils.fileAttributesAtPath(LkPathUtils.getStandardFilePath "Resources")
  if LkDate.timeNow() < app.fileModificationDate then
    error("The clock shows " .. LkDate.timeInIso8601FormatWithTimeZone() ..
          ", which is before this app was built. Please set it")
  end
end

function ClockTest.testRunsEvenly()
  local date, clock = LkDate.timeNow(), LkDate.timeNowForAnimation()
  wait(HxTimer.afterDelayP(1))
  local byClock = LkDate.timeNowForAnimation() - clock
  local byDate = LkDate.timeNow() - date
  if math.abs(byDate - byClock) > 0.5 then
    error(("The date moved by %.1f s within %.1f s: something sets the clock"):format(
        byDate, byClock))
  end
  if byClock < 1 or byClock > 3 then
    error(("This machine is too busy: what was due after 1 s came after %.1f s"):format(byClock))
  end
end

return ClockTest

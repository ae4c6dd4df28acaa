-- The command `talvo selftest`: checks that this machine has what the app needs. Users can pass on
-- its messages to those who help them.
--
--   talvo selftest                          all tests below
--   talvo selftest DiskTest ./MyTest.lua    those of these modules
--   talvo selftest DocumentsTest.testEdits_testPerformance
--   talvo selftest --coverage FOLDER ...    the tests' workers write their coverage there

require "HxLuaTestRunner"
require "HxPlatformInfo"

-- This runs first, since the others need a disk that works.
local FIRST = "DiskTest"
local OTHERS = {"DocumentsTest", "ClockTest", "PicturesTest", "KeychainTest", "ServiceTest",
                "LibraryTest"}

local coverage
local passed, failed = 0, 0

-- "DiskTest.lua:7: The disk is full" becomes "The disk is full (DiskTest.lua:7)".
local function readable(message)
  local unknown = message:match "^module '(.*)' not found$"
  if unknown then
    return ("There is no test %s; there are %s, %s"):format(
        unknown, FIRST, table.concat(OTHERS, ", "))
  end
  return (message:gsub("^(%S+%.lua:%d+): (.*)$", "%2 (%1)"))
end

-- Waits for the promise. Returns true and its first value, or false after printing the error.
local function try(name, promise)
  local status, value, log = wait(promise:mapP(function(...) return ... end))
  if status == "data" then return true, value end
  failed = failed + 1
  print("FAILED  " .. name)
  print("        " .. readable(value))
  if log and log ~= "" then print(log) end
  return false
end

-- Returns whether a test runs without being named. Not if it needs test accounts or takes long.
local function runsUnnamed(test)
  return not test:find "_testNightly$" and not test:find "_testPerformance$"
end

local function runTest(runner, module, test, isNamed)
  local name = module .. "." .. test
  local hasPassed, log = try(name, runner:runTest(test))
  if not hasPassed then return end
  passed = passed + 1
  print("ok      " .. name)
  if isNamed and log ~= "" then print(log) end
end

local function runModule(name, only)
  local runner = HxLuaTestRunner.make(name, coverage)
  local isLoaded, tests = try(name, runner:listTests())
  if isLoaded and try(name .. ".setUpClass", runner:setUp()) then
    for _, test in ipairs(only and {only} or tests) do
      if only or runsUnnamed(test) then runTest(runner, name, test, only) end
    end
    try(name .. ".tearDownClass", runner:tearDown())
  end
  runner:close()
end

local function runNamed(names)
  for _, name in ipairs(names) do
    name = name:match "([^/]+)%.lua$" or name
    runModule(name:match "^[^.]+", name:match "%.(.+)")
  end
end

local function runAll()
  runModule(FIRST)
  if failed > 0 then
    print "The other tests weren't run, because they need the disk."
  else
    runNamed(OTHERS)
  end
end

local names = {...}
if names[1] == "--coverage" then
  table.remove(names, 1)
  coverage = table.remove(names, 1) or error("Expected a folder after --coverage", 0)
end

local function describeMachine()
  local known = {"Talvo"}
  for _, name in ipairs {"getAppVersion", "getBuild", "getBuildTarget", "getOS", "getOSVersion",
                         "getDeviceManufacturer", "getDeviceModel"} do
    local fact = HxPlatformInfo[name] and HxPlatformInfo[name]()
    if fact and fact ~= "Unknown" then known[#known + 1] = fact end
  end
  return table.concat(known, ", ")
end

print(describeMachine())
if #names > 0 then runNamed(names) else runAll() end
if passed + failed == 0 then error("There was no test to run", 0) end
if failed > 0 then
  error(("%d of %d tests failed. If you ask for help, send all of these lines."):format(
      failed, passed + failed), 0)
end
print(("All tests passed: %d."):format(passed))

-- Checks for self-tests. They raise an error if something isn't as expected.
--
--   LkTestUtils.assertEquals("sum")(3)(add(1, 2))
--   LkTestUtils.runFunctionTestCases(add, {
--     case "whole numbers" (1, 2) (3),
--     case "a text" (1, "x") (LkTestUtils.Failure),
--   })                                          -- local case = LkTestUtils.functionTestCase
--
-- The number of values counts: a function that returns one more than expected doesn't match, even
-- if that is nil. Only assertTableMatches compares what is in tables.

require "LkTableArchiving"
require "LkTableUtils"

local LkTestUtils = {
  -- Stands for the expected results of a call that has to fail.
  Failure = {},
}

local DEEPEST = 20 -- maximum depth of tables that are compared

local function pack(...) return {n = select("#", ...), ...} end

local function unpackAll(values) return unpack(values, 1, values.n) end

-- Returns the first position at which the values differ, or nil.
local function differenceOf(expected, actual)
  for i = 1, expected.n do
    if expected[i] ~= actual[i] then return i end
  end
end

local function textsOf(values)
  local texts = {}
  for i = 1, values.n do texts[i] = tostring(values[i]) end
  return texts
end

-- Returns whether a call succeeded, and a list of its results, some of which may be nil.
local function split(isWell, ...) return isWell, pack(...) end

-- Returns a function that takes the expected results. It calls `fn`, and returns true if the
-- results match, otherwise false and the reason.
function LkTestUtils.testResults(fn, ...)
  local arguments = pack(...)
  return function(...)
    local expected = pack(...)
    local isWell, results = split(pcall(fn, unpackAll(arguments)))
    if not isWell then return false, "Function failed" end
    if results.n ~= expected.n then
      return false, "Wrong number of results: Expected " .. expected.n .. " got " .. results.n
    end
    local difference = differenceOf(expected, results)
    if difference then return false, "Result mismatch at position " .. difference end
    return true
  end
end

-- Returns whether the call fails.
function LkTestUtils.testFails(fn, ...) return not pcall(fn, ...) end

function LkTestUtils.assertFails(fn, ...)
  if not LkTestUtils.testFails(fn, ...) then error("Expected failure: " .. debug.traceback(), 0) end
end

-- functionTestCase(name)(arguments...)(results...) is a case for runFunctionTestCases.
function LkTestUtils.functionTestCase(name)
  return function(...)
    local arguments = pack(...)
    return function(...)
      return {name, arguments, (...) ~= LkTestUtils.Failure and pack(...)}
    end
  end
end

function LkTestUtils.runFunctionTestCases(fn, cases)
  for _, case in ipairs(cases) do
    local name, arguments, expected = unpack(case, 1, 3)
    if not expected then
      if not LkTestUtils.testFails(fn, unpackAll(arguments)) then
        error("Test should have failed: " .. name, 0)
      end
    elseif not LkTestUtils.testResults(fn, unpackAll(arguments))(unpackAll(expected)) then
      error("Test failed: " .. name, 0)
    end
  end
end

-- Returns a function that raises an error unless it gets exactly these arguments.
function LkTestUtils.assertMatchArgs(...)
  local expected = pack(...)
  local function check(a, b, what)
    if a == b then return end
    error(("%s ~= %s (%s): \n%s"):format(tostring(a), tostring(b), what, debug.traceback()), 0)
  end
  return function(...)
    local actual = pack(...)
    check(expected.n, actual.n, "argument count")
    for i = 1, expected.n do check(expected[i], actual[i], "argument " .. i) end
  end
end

function LkTestUtils.assertTableMatches(actual, expected)
  if type(actual) ~= "table" or type(expected) ~= "table" then
    error("assertTableMatches takes two tables", 2)
  end
  if LkTableUtils.deepEquals(actual, expected, DEEPEST) then return end
  print("\nactual: " .. LkTableArchiving.simpleTableToChunkString(actual) .. "\n")
  print("\nexpected: " .. LkTableArchiving.simpleTableToChunkString(expected) .. "\n")
  error("actual results table did not match expected table", 2)
end

-- assertEquals(label)(expected...)(actual...) raises an error if the values differ. With
-- assertEquals(test, label), the test's log has both lists of values.
function LkTestUtils.assertEquals(logger, label)
  if not label then logger, label = nil, logger end
  return function(...)
    local expected = pack(...)
    return function(...)
      local actual = pack(...)
      local difference = differenceOf(expected, actual)
      local reason = expected.n ~= actual.n and "length mismatch" or
          difference and "value mismatch at " .. difference
      if not reason then return end
      local function log(title, values)
        logger:log("\n" .. title .. "\n - " .. table.concat(textsOf(values), "\n - "))
      end
      if logger then
        logger:log("Failed to match: " .. label)
        log("Expected:", expected)
        log("Actual:", actual)
      end
      print("Failed to match: ", label)
      print("Expected: ", unpackAll(expected))
      print("Actual: ", unpackAll(actual))
      error(label .. ": " .. reason, 0)
    end
  end
end

return LkTestUtils

-- Checks for self-tests. They raise an error when something isn't as it should be.
--
--   LkTestUtils.assertEquals("sum")(3)(add(1, 2))
--   LkTestUtils.runFunctionTestCases(add, {
--     case "whole numbers" (1, 2) (3),
--     case "a text" (1, "x") (LkTestUtils.Failure),
--   })                                          -- local case = LkTestUtils.functionTestCase
--
-- The count of values matters: a function that gives one more than expected, even an absent one,
-- doesn't match. Only assertTableMatches looks into tables.

require "LkTableArchiving"
require "LkTableUtils"

local LkTestUtils = {
  -- In place of expected results: the call has to fail.
  Failure = {},
}

local DEEPEST = 20 -- levels of tables that are compared

local function pack(...) return {n = select("#", ...), ...} end

local function unpackAll(values) return unpack(values, 1, values.n) end

-- The first place where the values differ.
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

-- Whether a call is well, and what it gives, which may have gaps.
local function split(isWell, ...) return isWell, pack(...) end

-- Gives a function of the expected results. It calls `fn`, and gives true, or false and the reason.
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

-- Whether the call fails.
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

-- Gives a function that has to be called with just these arguments.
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

-- assertEquals(label)(expected...)(actual...). With a test in front of the label, its log tells
-- what differs.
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

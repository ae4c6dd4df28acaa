-- Tests the runner of self-tests itself.

local LkLuaTestCaseTest = {}

for _, hook in ipairs {"setUpClass", "setUp", "tearDown", "tearDownClass"} do
  LkLuaTestCaseTest[hook] = function() print("LkLuaTestCaseTest." .. hook) end
end

function LkLuaTestCaseTest.testDoNothing() end

function LkLuaTestCaseTest.testRaisedExceptionSpecialCase(test)
  test:expectFailure()
  error("Expected failure")
end

function LkLuaTestCaseTest.testTraceback()
  print("Direct from Lua:")
  print(debug.traceback())
  print("Single call:")
  debug.printTraceback("LkLuaTestCaseTest.testTraceback")
end

return LkLuaTestCaseTest

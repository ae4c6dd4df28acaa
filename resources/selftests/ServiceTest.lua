-- Checks that the cloud service can be reached, without signing in.

require "HxHttpClient"
require "HxReachability"
require "ServiceAccess"

local ServiceTest = {}

function ServiceTest.testAnswers()
  local url = ServiceAccess.url()
  if HxReachability.hostIsReachableB(url):valueNow() == "unreachable" then
    error("No network leads to the cloud service at " .. url, 0)
  end
  local isWell, answer, info = pcall(function()
    return wait(HxHttpClient.getP(url .. "/v1.0/catalogs",
                                  {timeout = 20, returnHttpErrorsAsData = true}))
  end)
  if not isWell then error("The cloud service at " .. url .. " doesn't answer: " .. answer, 0) end
  local status = info.status_code
  if tonumber(status) >= 500 then
    error("The cloud service at " .. url .. " is out of order: it answers " .. status, 0)
  end
  -- The service answers 401 to requests without a sign-in.
  if status ~= "401" then
    error("Something else than the cloud service answers at " .. url .. " (" .. status ..
          "). Some networks do so until you have signed in to them in a browser", 0)
  end
end

return ServiceTest

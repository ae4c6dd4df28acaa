-- Signs up at the cloud service inside the program, shows the first library, and signs out:
--
--   ./talvo examples/account.lua

signOut()  -- in case somebody is signed in
if not pcall(signUp, "ann@example.com", "secret", "Ann", "Example") then
  signIn("ann@example.com", "secret")  -- the account exists if the script has run before
end

local account = open "TalZuAccountService.appStateModel"
local libraries = account:open("libraryList")
local owned = waitFor(libraries, "ownedCatalogs")
print("The first library is " .. owned[1].name .. ".")

signOut()

-- Makes an account at the cloud service inside the program, shows its first library, and signs out:
--
--   ./talvo examples/account.lua

signOut()  -- whoever was signed in
if not pcall(signUp, "ann@example.com", "secret", "Ann", "Example") then
  signIn("ann@example.com", "secret")  -- the script has run before
end

local account = open "TalZuAccountService.appStateModel"
local libraries = account:open("libraryList")
local owned = waitFor(libraries, "ownedCatalogs")
print("The first library is " .. owned[1].name .. ".")

signOut()

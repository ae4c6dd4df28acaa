-- Checks that the device's keychain keeps secrets. If not, people have to sign in again and again.

require "LkKeychainService"

local KeychainTest = {}

local KEY = "selftest"

function KeychainTest.testKeepsASecret()
  wait(LkKeychainService.writeP(KEY, "Müller"))
  local kept = wait(LkKeychainService.readP(KEY))
  wait(LkKeychainService.deleteP(KEY))
  if kept ~= "Müller" then error "The keychain returns another value than was stored" end
  if wait(LkKeychainService.readP(KEY)) then error "The keychain doesn't delete values" end
end

return KeychainTest

-- Used by the other examples: signs Ada in at the cloud service inside the program, and imports her
-- photos into her library.

local Ada = {}

--- Returns her library, as an open model.
function Ada.library()
  signOut()  -- whoever is signed in, so that the photos don't come into somebody else's library
  if not pcall(signUp, "ada@example.com", "secret", "Ada", "Example") then
    signIn("ada@example.com", "secret")  -- her account exists already
  end
  import(here() .. "/pictures")
  local account = open "TalZuAccountService.appStateModel"
  return open("TalLibraryService.makeCatalogModel", account.value.defaultCatalogId)
end

--- Waits until a grid has photos, and returns them as a list of records with an `id`.
function Ada.photos(grid) return waitFor(grid, "photos") end

return Ada

-- What the other examples begin with: Ada, signed in at the cloud service inside the program, with
-- her photos in her library.

local Ada = {}

--- Her library, open.
function Ada.library()
  local account = open "TalZuAccountService.appStateModel"
  if not account.value.currentUserId and
      not pcall(signUp, "ada@example.com", "secret", "Ada", "Example") then
    signIn("ada@example.com", "secret")  -- she has been here before
  end
  import(here() .. "/pictures")
  return open("TalLibraryService.makeCatalogModel", account.value.defaultCatalogId)
end

--- The photos of a grid, once it has any: a list of records with an `id`.
function Ada.photos(grid) return waitFor(grid, "photos") end

return Ada

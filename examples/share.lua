-- Ada creates a web link to an album, and invites Ben to her library. Then Ben sees the album too.
-- (The link doesn't open in a browser: it leads to the cloud service inside the program.)
--
--   ./talvo examples/share.lua

local Ada = require "Ada"

local library = Ada.library()
local account = open "TalZuAccountService.appStateModel"
local libraries = account:open "libraryList"
local id = account.value.defaultCatalogId

local albums = library:open "albumsViewModel"
local making = albums:open("createAlbum", "For friends")
local made = wait(function() return making.value end)
if made.AlbumId then  -- nil if the script has run before
  albums:addToAlbum(made.AlbumId, {Ada.photos(library:open "allPhotos")[1].id})
  local people = libraries:open("catalogInfo", id, "Ada's Library")
  people:addInvitedEmails {"ben@example.com"}
  wait(function()
    local first = people.value.sections[3].rows[1]
    return first and first.email
  end)
end
local album = wait(function() return albums.value.albums[1] end)
print("The album is at " .. library:open("photoAddToNewAlbum"):open("shareAlbum", album.id).value)
signOut()

if not pcall(signUp, "ben@example.com", "secret", "Ben", "Example") then
  signIn("ben@example.com", "secret")
end
local function first(list) return list and list[1] end
wait(function()
  return first(libraries.value.invitations) or first(libraries.value.acceptedSharedCatalogs)
end)
if first(libraries.value.invitations) then libraries:open("acceptInvitation", id) end

local shared = open("TalLibraryService.makeCatalogModel", id):open "albumList"
print("Ben sees the album " .. wait(function() return first(shared.value) end).name .. ".")
signOut()

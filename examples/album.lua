-- Creates an album of the latest three photos, renames it, and deletes it again.
--
--   ./talvo examples/album.lua

local Ada = require "Ada"

local library = Ada.library()
local latest = {}
for i, photo in ipairs(Ada.photos(library:open "allPhotos")) do
  if i <= 3 then latest[i] = photo.id end
end

local id = library:open("photoAddToNewAlbum"):open("createAlbum", "Summer", latest).value
local albums = library:open "albumsViewModel"
albums:open("renameAlbum", id, "Summer in Norway")

local album = albums:open("albumDetailViewModelForAlbumId", id)
wait(function() return album.value.title == "Summer in Norway" end)
print(album.value.title, #Ada.photos(library:open("album", id)) .. " photos")
show(waitFor(album, "coverImage"))
albums:open("deleteAlbum", id)

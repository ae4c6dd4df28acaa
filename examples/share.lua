-- An album gets a web link.
--
--   ./talvo examples/share.lua

local Ada = require "Ada"

local library = Ada.library()
local photo = Ada.photos(library:open "allPhotos")[1]
local adding = library:open "photoAddToNewAlbum"
local isNew, album = pcall(adding.open, adding, "createAlbum", "For friends", {photo.id})

local id = isNew and album.value
if not isNew then  -- the script has run before
  local albums = library:open "albumList"
  id = wait(function()
    for _, known in ipairs(albums.value or {}) do
      if known.name == "For friends" then return known.id end
    end
  end)
end
print("The album is at " .. adding:open("shareAlbum", id).value)

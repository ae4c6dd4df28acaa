-- An album gets a web link.
--
--   ./talvo examples/share.lua

local Ada = require "Ada"

local library = Ada.library()
local photo = Ada.photos(library:open "allPhotos")[1]
local adding = library:open "photoAddToNewAlbum"
local albums = library:open "albumList"
local id
for _, album in ipairs(wait(function() return albums.value end)) do  -- of the last time
  if album.name == "For friends" then id = album.id end
end
id = id or adding:open("createAlbum", "For friends", {photo.id}).value
print("The album is at " .. adding:open("shareAlbum", id).value)

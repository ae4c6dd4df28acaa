-- Gives a photo a caption, turns it and makes it brighter. Saves before.jpg and after.jpg.
--
--   ./talvo examples/edit.lua

local Ada = require "Ada"

local library = Ada.library()
local photo = library:open("loupe", Ada.photos(library:open "allPhotos")[1].id)
photo:setCaption "Autumn, upside down"
wait(function() return photo.value.captionText == "Autumn, upside down" end)
print(photo.value.captionText)

local function preview() return photo:open("shareDataAndCaption").value.data end
save(preview(), "before.jpg")
develop(photo, {turn = 180, exposure = 0.5})
save(preview(), "after.jpg")
print "The photo is in before.jpg and after.jpg."

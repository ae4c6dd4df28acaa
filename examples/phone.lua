-- The first device of the example two-devices.

local Ada = require "Ada"

local library = Ada.library()
local latest = Ada.photos(library:open "allPhotos")[1]
library:open("photoAddToNewAlbum"):open("createAlbum", "Norway", {latest.id})

local status = library:open "conciseStatusBar"
wait(function() return status.value.libraryStatusString == "Syncing" end)
wait(function() return status.value.libraryStatusString == "Up-to-date" end, 120)
print "12 photos and an album are on their way."

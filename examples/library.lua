-- Imports Ada's photos into her library, and prints how many there are of each day.
--
--   ./talvo examples/library.lua

local Ada = require "Ada"

local library = Ada.library()
print(waitFor(library, "catalogName"))

local days = library:open "tracksArray"
for _, day in ipairs(wait(function() return days.value and days.value[1] and days.value end)) do
  local photos = Ada.photos(library:open("trackCollection", false, "date", nil, day.id))
  print(day.displayTitle, #photos)
end

-- Show the latest photo, in the size that the grid uses.
local latest = Ada.photos(library:open "allPhotos")[1]
local cell = library:open("thumbnailCell", latest.id)
show(waitFor(cell, "image"))

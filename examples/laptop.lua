-- The second device of the example two-devices.

signIn("ada@example.com", "secret")
local account = open "TalZuAccountService.appStateModel"
local library = open("TalLibraryService.makeCatalogModel", account.value.defaultCatalogId)

local photos = library:open "allPhotos"
wait(function() return photos.value.photos and #photos.value.photos == 12 end, 120)
local albums = library:open "albumList"
local album = wait(function() return albums.value and albums.value[1] end)
print("There are 12 photos, and the album " .. album.name .. ".")

local cell = library:open("thumbnailCell", photos.value.photos[1].id)
show(waitFor(cell, "image"))

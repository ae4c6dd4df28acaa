-- Checks that a library works: imports a photo, looks for it in the grid, and syncs it.

require "HxWorkerThread"
require "HxZuCatalogTestSession"
require "LkPathUtils"
require "ServiceAccess"
require "ZuCatalogService"

local LibraryTest = {}

local session, library

function LibraryTest.setUp()
  session = HxZuCatalogTestSession.make()
  library = ZuCatalogService.make(wait(session:catalogP()))
end

function LibraryTest.tearDown()
  if library then library:close() end
  wait(session:releaseTestUserP())
end

local function testTakesInPhotos()
  local folder = LkPathUtils.getStandardFilePath "Resources"
  local importer = HxWorkerThread.make "LkImportJpegServiceEPInit"
  wait(importer:requestP("importFile", wait(session:catalogP()), wait(session:zuUserIdP()),
                         LkPathUtils.child(folder, "selftests/flag.jpg")))
  importer:close()
  local photos = wait(library:globalGridCollectionInfoP()).photos
  if #photos ~= 1 then error "An imported photo is missing from its library" end
  if not wait(library:encodedPreviewP(photos[1].id)) then error "A photo has no preview" end
  library:setSyncEnabled(true)
  wait(library:syncNowP())
  library:setSyncEnabled(false)
end

-- Other people use a real service. It only gets test accounts if this test is asked for by name.
local isOwnService = ServiceAccess.url():find "%.localhost$"
LibraryTest[isOwnService and "testTakesInPhotos" or "testTakesInPhotos_testNightly"] =
    testTakesInPhotos

return LibraryTest

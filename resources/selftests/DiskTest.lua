-- Checks that the disk keeps what the app writes.

require "HxZuPurgeSettings"
require "LkFileUtils"
require "LkPathUtils"

local DiskTest = {}

local MB = 1024 * 1024
local folder

function DiskTest.setUp()
  folder = LkPathUtils.child(LkPathUtils.getStandardFilePath "spindaraDocuments", "disk")
  LkFileUtils.mkdir(folder)
end

-- Writes and reads a file that is as large as a photo.
function DiskTest.testKeepsWhatIsWritten()
  local path = LkPathUtils.child(folder, "photo.jpg")
  local bytes = ("0123456789abcdef"):rep(8 * MB / 16)
  LkFileUtils.replaceFile(path, bytes)
  if LkFileUtils.readFile(path) ~= bytes then
    error("The disk changed what was written to " .. path .. ": it isn't safe for photos")
  end
  LkFileUtils.remove(path)
end

-- Some disks, such as old ones, don't allow such names, or can't name a file in a single step.
function DiskTest.testTakesNamesInAllLanguages()
  local path = LkPathUtils.child(folder, "Müller, 北京 🏔.jpg")
  local first = LkFileUtils.saveToUniquelyNamedFile("first", path)
  local second = LkFileUtils.saveToUniquelyNamedFile("second", path)
  if LkFileUtils.readFile(first) ~= "first" or LkFileUtils.readFile(second) ~= "second" then
    error("Two photos of the same name can't both be stored in " .. folder)
  end
  LkFileUtils.remove(first)
  LkFileUtils.remove(second)
end

function DiskTest.testHasRoomForPhotos()
  local free = LkFileUtils.checkFreeSpaceAtPath(folder)
  local needed = HxZuPurgeSettings.minimumFreeSpace()
  if free and free < needed then
    error(("Only %d MB are free on the disk of %s. Importing photos needs %d MB"):format(
        free / MB, folder, needed / MB))
  end
end

return DiskTest

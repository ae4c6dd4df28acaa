-- Checks that this machine can show photos and videos of each format. All samples show one flag.

require "HxWorkerThread"
require "LkPathUtils"

local PicturesTest = {}

local FLAG = "red green blue white"
local KINDS = {
  Jpeg = {"flag.jpg", "JPEG photos"},
  Heic = {"flag.heic", "HEIC photos, as phones take them"},
  Png = {"flag.png", "PNG pictures"},
  Tiff = {"flag.tif", "TIFF pictures"},
  Raw = {"flag.dng", "raw photos of cameras"},
  Video = {"flag.mp4", "videos", isVideo = true},
}

local decoder

function PicturesTest.setUpClass() decoder = HxWorkerThread.make "LkJpegDecodeServiceEPInit" end

function PicturesTest.tearDownClass() decoder:close() end

local function nameOf(red, green, blue)
  local function isLight(part) return part > 128 end
  if isLight(red) and isLight(green) and isLight(blue) then return "white" end
  return isLight(red) and "red" or isLight(green) and "green" or isLight(blue) and "blue" or "black"
end

local function colorsOf(path, isVideo)
  local preview = select(3, wait(decoder:requestP("makeRenditions", path, isVideo, {})))
  local picture = wait(decoder:requestP("decode", preview))
  local width, height = picture:size()
  local colors = {}
  for _, place in ipairs {{1, 1}, {3, 1}, {1, 3}, {3, 3}} do
    local x, y = math.floor(width * place[1] / 4), math.floor(height * place[2] / 4)
    colors[#colors + 1] = nameOf(picture:colorAt(x, y))
  end
  return colors
end

for name, kind in pairs(KINDS) do
  PicturesTest["testShows" .. name] = function()
    local folder = LkPathUtils.getStandardFilePath "Resources"
    local path = LkPathUtils.child(folder, "selftests/" .. kind[1])
    local isWell, colors = pcall(colorsOf, path, kind.isVideo or false)
    if not isWell then error("This machine can't show " .. kind[2] .. ": " .. colors, 0) end
    colors = table.concat(colors, " ")
    if colors ~= FLAG then
      error("This machine shows " .. kind[2] .. " in wrong colours: " .. colors, 0)
    end
  end
end

return PicturesTest

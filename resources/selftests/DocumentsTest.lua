-- Checks that databases work on this disk, and with the system's version of SQLite.

require "HxIndexStore"
require "HxTestMetrics"
require "LkDate"
require "ZuDocStore"

local DocumentsTest = {}

local CATALOG = "00000000000000000000000000000001"
local store

function DocumentsTest.setUp() store = ZuDocStore.make(CATALOG) end

function DocumentsTest.tearDown() store:close() end

local function edit(id, title)
  return {docType = "album", docId = ("%032x"):format(id), overlay = {name = title}}
end

function DocumentsTest.testKeepsDocuments()
  wait(store:applyOverlayToDocumentP(edit(1, "Müller, 北京")))
  store:close()
  store = ZuDocStore.make(CATALOG)
  local document = wait(store:docValueOnceP("album", ("%032x"):format(1)))
  if document.name ~= "Müller, 北京" then error("A document was lost") end
end

function DocumentsTest.testFindsDocuments()
  wait(store:applyOverlayToDocumentP(edit(2, "ÅLESUND")))
  local index = HxIndexStore.make(store, "ZuCatalogIndexDefinitions")
  local albums = wait(index:queryP("SELECT name FROM albums WHERE nameLC == ?", "ålesund"))
  index:close()
  if #albums ~= 1 or albums[1][1] ~= "ÅLESUND" then error("An album isn't found by its name") end
end

-- Measures a thousand edits, as an import of many photos makes.
function DocumentsTest.testEdits_testPerformance(test)
  local record = HxTestMetrics.populateTestMetrics(test)
  local begin = LkDate.timeNowForAnimation()
  for first = 1, 1000, 100 do
    local edits = {}
    for id = first, first + 99 do edits[#edits + 1] = edit(id, "Album " .. id) end
    wait(store:applyOverlaysP(edits))
  end
  record.hxp_execution_time = LkDate.timeNowForAnimation() - begin
  test:log(HxTestMetrics.writeTestMetrics(record))
end

return DocumentsTest

-- The last step of scripts/coverage: creates the reports from the files that it has collected in a
-- folder.

require "GcovCoverage"
require "HeadlessLoader"

local folder = ...
local function at(name) return folder .. "/" .. name end

GcovCoverage.convert {
  gcov = at "gcov", sources = at "sources", symbols = at "symbols", log = at "app.lcr"}
HeadlessLoader.run(at "symbols", at "sources", at "logs", at "merged.lcr", at "coverage.json",
                   at "index.html", folder)

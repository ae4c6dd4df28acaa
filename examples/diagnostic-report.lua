-- Creates a report on the running program, which takes 15 seconds, and saves it as a web page:
--
--   ./talvo examples/diagnostic-report.lua
--
-- A library that is open has a section of its own, with what keeps it from being synced.

local report = open "TalDiagnosticLog.diagnosticModel"
show(report)  -- prints the report's values, and from now on their changes
report:generateDiagnosticLog()

local page = waitFor(report, "htmlBody")
save(page, "report.html")
print "The report is in report.html:"
for section in page:gmatch "<h2>(.-)</h2>" do print(section) end

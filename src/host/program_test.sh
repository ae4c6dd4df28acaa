#!/bin/bash
# Drives the program through scripts of commands, and compares what it prints.
set -euo pipefail
talvo=$(readlink -f "$1")
examples=$(readlink -f "$(dirname "$0")/../../examples")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder"

"$talvo" --data data --file - >printed 2>errors <<'COMMANDS'
# Comments may hold "anything, [too
open	TalDiagnosticLog.diagnosticModel
wait 1 {"diagnosticRunning":true}
event 1 nonsense "with arguments" 7
open 1 nothing
wait 2 end
open Nobody.knowsThis [1,2]
wait 3 end
close 1
quit
open TalDiagnosticLog.neverReached
COMMANDS
diff - printed <<'EXPECTED'
{"model":1,"value":{"automationFile":false,"diagnosticRunning":true,"htmlBody":false}}
{"model":2,"error":"No submodel support for selector nothing"}
{"model":2,"end":true}
{"model":3,"error":"There is no model Nobody.knowsThis"}
{"model":3,"end":true}
{"model":1,"end":true}
EXPECTED
grep -q "No event handler for model TalDiagnosticLog.diagnosticModel for event: nonsense" errors

fails() {
  if "$talvo" --data data "$@" >/dev/null 2>errors; then
    echo "succeeded: $*"
    exit 1
  fi
}
fails 'opne something'
grep -q "There is no command opne; expected open," errors
fails --file "$folder"
grep -q "The commands can't be read" errors
fails 'event 7 x'
grep -q "Expected the number of an open model, got 7" errors
fails 'open TalDiagnosticLog.diagnosticModel' 'wait 1 {"diagnosticRunning":false} 0.2'
grep -q "Nothing matched within 0.2 seconds" errors

# starts PATTERN COMMAND...: leaves the program running once it has printed the pattern.
starts() {
  rm printed
  "$talvo" --data data "${@:2}" >printed &
  until grep -qs "$1" printed; do sleep 0.05; done
}

# It ends soon, though the worker that makes a report holds a handle of itself.
report=('open TalDiagnosticLog.diagnosticModel' 'event 1 generateDiagnosticLog')
timeout -s KILL 3 "$talvo" --data data "${report[@]}" 'wait 1 {"progress":0}' quit >printed
for signal in INT TERM; do
  starts '"progress":0\.' "${report[@]}" 'wait 1 end'
  kill -$signal $!
  if ! timeout 3 tail --pid=$! -f /dev/null; then
    kill -KILL $!
    echo "still runs after SIG$signal"
    exit 1
  fi
done

"$talvo" --data data --file "$examples/diagnostic-report" >printed
grep -q '"progress":0\.' printed
grep -q "<h2>Platform Description</h2>" report.html
grep -q "<b>main</b>" report.html

# One program at a time works with the data.
starts '"model":1' 'open TalDiagnosticLog.diagnosticModel' 'wait 1 end 60'
fails 'open TalDiagnosticLog.diagnosticModel'
grep -q "Another program is at work with the data in $folder/data" errors
kill $!
wait $! || true
"$talvo" --data data 'open TalDiagnosticLog.diagnosticModel' >printed

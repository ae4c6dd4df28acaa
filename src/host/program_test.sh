#!/bin/bash
# Uses the program as people do: with scripts, in pipes and at a terminal.
set -euo pipefail
talvo=$(readlink -f "$1")
examples=$(readlink -f "$(dirname "$0")/../../examples")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder"
umask 022
mkdir data

# expect STATUS TEXT ARGUMENT...: runs the program, which exits so and prints the text.
expect() {
  local status=0
  timeout -k 5 60 "$talvo" --data data "${@:3}" >printed 2>&1 </dev/null || status=$?
  if [ "$status" != "$1" ] || ! grep -qF -- "$2" printed; then
    printf 'talvo %s\nexited with %s, not %s, or did not print "%s":\n' "${*:3}" "$status" "$1" "$2"
    cat printed
    exit 1
  fi
}

expect 0 "Müller, 北京" -e '"Müller, 北京"'
[ "$(echo '6 * 7' | "$talvo" --data data)" = 42 ]
expect 1 "There is no opne; did you mean open?" -e 'opne "x"'
expect 1 "There is no command servce" servce
expect 1 "Expected a value after --data" --data "" -e 1
expect 1 "put it in quotes" -e 6 "*" 7
expect 1 "Put --data FOLDER before all else" script.lua --data other
expect 1 "Expected a port" service http
expect 1 "There is no file nothing.lua" nothing.lua
expect 1 "There is no file ./nothing.lua" selftest ./nothing.lua
expect 1 "There is no test Dsik; there are DiskTest, " selftest Dsik
expect 1 "There is no folder card" --phone card

cp "$talvo" moved
talvo=$PWD/moved expect 1 "There is no folder $PWD/Resources; link Talvo's folder resources" -e 1
rm moved

echo 'print(#{...}, ...) require "Helper" Helper.fail()' >script.lua
printf 'return {\n  fail = function() error("Oops") end}' >Helper.lua
expect 1 "2  a  b c" script.lua a "b c"
expect 1 "Helper.lua:2: Oops" script.lua
cp script.lua Helper.lua data
expect 1 "module 'Helper' not found" data/script.lua
echo 'wait(function() end, 0.2)' >never.lua
expect 1 "never.lua:1: Gave up waiting after 0.2 seconds" never.lua

printf '%s\n' 'local a, b = ...' 'print(titel)' 'if not a == 1 then' '  local a = 2 show(a)' 'end' 'os.time()' >faulty.lua
expect 1 "faulty.lua:1: The local b is never read" lint faulty.lua
expect 1 "faulty.lua:2: Undeclared global titel" lint script.lua faulty.lua
expect 1 "faulty.lua:3: \`not a == b\` means (not a) == b" lint faulty.lua
expect 1 "faulty.lua:4: The local a hides another" lint faulty.lua
expect 1 "faulty.lua:6: Undeclared global os" lint faulty.lua
echo 'local Album = {} function Album:kind() return "album" end return Album' >sound.lua
[ -z "$("$talvo" lint sound.lua)" ]
long=$(printf "long%.0s" {1..20})
mkdir "$long"
echo 'x = = 1' >"$long/wrong.lua"
expect 1 "$long/wrong.lua:1: unexpected symbol near '='" lint "./$long/wrong.lua"

# Ctrl-C ends an endless loop, and a pattern that takes for ever to match.
echo 'while true do pcall(function() while true do end end) end' >loop.lua
echo 'string.find(string.rep("a", 40), string.rep("a?", 40) .. string.rep("a", 40))' >match.lua
for script in loop.lua match.lua; do
  status=0
  timeout --preserve-status -s INT -k 5 0.5 "$talvo" --data data $script || status=$?
  [ "$status" = 130 ]
done

# At a terminal, with a text pasted over several lines, a tab in it, and changes in between.
type=$'help wait\rreport = open "TalDiagnosticLog.diagnosticModel"\r'
type+=$'page = "\e[200~M\xc3\xbcller\e[201~, \xe5\x8c\x97\xe4\xba\xac"\r'
type+=$'text = [[\e[200~one\n\ttwo\e[201~]]\r save(page .. text, "typed.txt")\r\x04'
printf '%s' "$type" | timeout -k 5 60 script -qec "$talvo --data data" /dev/null >screen
grep -q "waits until a function returns true" screen
grep -q "report.diagnosticRunning  true" screen
printf 'Müller, 北京one\n\ttwo' | cmp - typed.txt

# The next prompt knows what was typed last, but no passwords.
type=$'\e[A\rpcall(signIn, "ann@example.com", "pa55word")\r\x04'
printf '%s' "$type" | timeout -k 5 60 script -qec "$talvo --data data" /dev/null >screen
grep -q "There is no page" screen
[ -z "$(grep -r pa55word data)" ]

# The terminal of a text editor gets plain lines, and sends each line when it is complete. Ctrl-C
# stops nothing here, and doesn't end the program; without exec, it would end the shell around it.
for term in "TERM=dumb" "-u TERM"; do
  rm screen
  {
    until grep -qs "^> " screen; do sleep 0.05; done
    printf '\x03'
    until [ "$(grep -c "^> " screen)" = 2 ]; do sleep 0.05; done
    printf '%s\n' 'for i = 1, 2 do' 'print(i * 21) end' 'signIn "ann@example.com"'
    until grep -qs "Password: " screen; do sleep 0.05; done
    echo pa55word
  } | env $term timeout -k 5 60 script -qec "exec $talvo --data data" /dev/null >screen
  grep -q "^42" screen
  [ -z "$(grep -e $'\e' -e pa55word screen)" ]
done

expect 0 "before.jpg and after.jpg" "$examples/edit.lua"
[ -n "$(cmp before.jpg after.jpg)" ]

# Self-tests pass on this machine, and leave nothing behind. Those that fail say why.
expect 0 "All tests passed" selftest
[ ! -e data/selftest ]
echo 'service = { url = "http://127.0.0.1:9", clientId = "a", clientSecret = "b" }' >data/config.lua
expect 1 "The cloud service at http://127.0.0.1:9 doesn't answer" selftest ServiceTest
rm data/config.lua
cat >EndlessTest.lua <<'END'
return {test1 = function(test) test:waitForTestToFinish(0.2) while true do end end,
        test2 = function() end}
END
expect 1 "The test didn't finish within 0.2 seconds" selftest ./EndlessTest.lua
grep -q "ok      EndlessTest.test2" printed

# A photo's caption is the subject of its mail. The real mail program refuses an empty subject.
mkdir bin
printf '#!/bin/sh\necho "$*" >>mails\ntest -s "$2" -a -n "${4-none}"' >bin/xdg-email
chmod +x bin/xdg-email
cat >mail.lua <<'END'
local account = open "TalZuAccountService.appStateModel"
local library = open("TalLibraryService.makeCatalogModel", account.value.defaultCatalogId)
local photos = waitFor(library:open "allPhotos", "photos")
local second = library:open("loupe", photos[2].id)
second:setCaption "Two\nlines"
waitFor(second, "caption")
print(mail {photos[1].id, photos[2].id, photos[3].id})
END
PATH=$PWD/bin:$PATH expect 0 3 mail.lua
for caption in "Autumn, upside down" "Two lines"; do
  grep -q -- "--attach .*\.jpg --subject $caption$" mails
done

# An import tells of each file what became of it.
mkdir -p card
cp "$examples/pictures/dunes.jpg" card
echo Norway >card/notes.txt
expect 0 'failed      1' -e 'import "card"'
HOME=$folder expect 0 'duplicates  1' -e 'import "~/card"'
expect 1 "There is no file or folder 'crad'" -e 'import "crad"'
expect 1 "import takes a photo, a folder, or a list of them" -e 'import()'
expect 1 "There is no such library" -e 'import("card", string.rep("a", 32))'

# Who stops an import isn't asked to repeat it.
mkdir many
for i in {1..40}; do { cat "$examples/pictures/dunes.jpg"; echo "$i"; } >"many/$i.jpg"; done
"$talvo" --data data -e 'import "many"' >stopped 2>&1 &
until grep -q "1 of" stopped; do sleep 0.1; done
kill -INT $!
wait $! || true
echo 'open "TalZuAccountService.appStateModel" pcall(wait, function() end, 2) print "Done"' >later.lua
expect 0 Done later.lua
[ -z "$(grep "not imported" printed)" ]

# If the program is killed during an import, the next one tells how many files are missing.
"$talvo" --data data -e 'import "many"' >killed 2>&1 &
until grep -q "1 of" killed; do sleep 0.1; done
kill -KILL $!
wait $! 2>/dev/null || true
expect 0 "files were not imported. Please import them again." -e 'import "card"'

# Work that fails after the end of a script is reported, too.
cat >last.lua <<'END'
local account = open "TalZuAccountService.appStateModel"
libraries = account:open "libraryList"
libraries:open("catalogInfo", account.value.defaultCatalogId, ""):deleteNotAllowed()
libraries:open("acceptInvitation", string.rep("a", 32))
END
expect 1 "Could not delete the last active library." last.lua
grep -q "last.lua:4: There is no such catalog" printed

# A video can't be edited, and the user hears so.
cat >develop.lua <<'END'
import "/usr/share/forensics-samples/original-files/movie2/movie-hello.mp4"
local account = open "TalZuAccountService.appStateModel"
local library = open("TalLibraryService.makeCatalogModel", account.value.defaultCatalogId)
local photos, video = library:open "allPhotos"
repeat
  for _, photo in ipairs(waitFor(photos, "photos")) do
    local loupe = library:open("loupe", photo.id)
    if not waitFor(loupe, "canDevelop")[1] then video = loupe end
  end
until video
develop(video, {turn = 90})
END
expect 1 "This file cannot be developed with this version of Talvo." develop.lua

# A name that comes from elsewhere can't control the terminal: this one would set its title.
mkdir odd
echo Norway >odd/$'\e]0;Title\a.jpg'
echo 'import "odd" error("\27]0;Title")' >odd.lua
for output in "" ">printed"; do
  script -qc "$talvo --data data odd.lua $output" /dev/null </dev/null >screen
  grep -q "]0;Title" screen
  [ -z "$(grep $'\e]' screen)" ]
done

# Somebody new gets a library, and can come back with the right password only.
expect 0 "Ann's Library" "$examples/account.lua"
expect 0 "isNewAccount  true" -e 'signUp("ben@example.com", "pa55word", "Ben", "Example")'
expect 0 "done" -e 'signOut()'
expect 1 "The address or the password is wrong." -e 'signIn("ben@example.com", "secret")'
expect 1 "Password is missing, and there is no terminal to ask for it" -e 'signIn("ben@example.com")'
expect 0 "false" -e 'print(signIn("ben@example.com", "pa55word").isNewAccount)'

# It says so when the service doesn't know the sign-in any more.
mv data/service forgotten
echo 'local account = open "TalZuAccountService.appStateModel"
wait(function() return account.value.hasValidLogin == false end)
pcall(wait, function() return false end, 0.5)' >ended.lua
expect 0 "Your sign-in has ended" ended.lua
rm -r data/service
mv forgotten data/service
expect 0 "done" -e 'signOut()'
mkdir offline
echo 'service = { url = "http://127.0.0.1:1", clientId = "a", clientSecret = "b" }' >offline/config.lua
expect 1 "The cloud service can't be reached" --data offline -e 'signIn("ben@example.com")'
[ -z "$(grep -r pa55word data)" ]

# Nobody else on this machine sees what it keeps. The folder that was there stays as it was.
[ "$(find data -type d -perm /077)" = data ]

# starts TEXT: leaves waits.lua running once it has printed the text.
starts() {
  rm -f started
  "$talvo" --data data waits.lua >started 2>&1 &
  until grep -qs -- "$1" started; do sleep 0.05; done
}

# It ends soon, though the worker that makes a report holds a handle of itself.
echo 'isDone, report = ..., open "TalDiagnosticLog.diagnosticModel" show(report)
report:generateDiagnosticLog() wait(function() return isDone end, 60)' >waits.lua
timeout -s KILL 15 "$talvo" --data data waits.lua done >printed
for signal in INT TERM; do
  starts "report.progress  0"
  kill -$signal $!
  if ! timeout 15 tail --pid=$! -f /dev/null; then
    kill -KILL $!
    echo "still runs after SIG$signal"
    exit 1
  fi
done

# The cloud service answers other programs, without a token only with where to get one.
timeout -k 5 60 "$talvo" --data cloud service >printed &
until grep -q "^service = " printed; do sleep 0.05; done
port=$(sed -nE 's/.*127.0.0.1:([0-9]+)".*/\1/p' printed)
exec 3<>"/dev/tcp/127.0.0.1/$port"
printf 'GET /v1.0/catalogs HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n' >&3
grep -q "auth_url=\"http://127.0.0.1:$port/identity/authorize" <&3
kill $!
wait $! || true

# The debugger says how to ask it.
echo 'ObDebugger.port = 0' >data/config.lua
starts "^Debugger: "
eval "$(sed -n 's/^Debugger: //p' started)" | grep -q '"name":"main"'
kill $!
wait $! || true
rm data/config.lua

# One program at a time works with the data.
starts "report.progress  0"
expect 1 "Another program is using the data in $folder/data; --data FOLDER" -e 1
kill $!
wait $! || true
expect 0 1 -e 1

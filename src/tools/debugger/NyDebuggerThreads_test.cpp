// Tests with an app that has real threads, and a developer who uses the debugger over HTTP.

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "core/ModuleRegistry.h"
#include "core/Mutex.h"
#include "docstore/DocStoreModules.h"
#include "docstore/slots/HxDocStore.h"
#include "kernel/NyConfiguration.h"
#include "net/CurlHttp.h"
#include "net/HxURI.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "reactive/HxTimer_promises.h"
#include "testing/OwnFolder.h"
#include "testing/Seeds.h"
#include "tools/debugger/NyDebugger.h"
#include "tools/debugger/RandomScriptFixture.h"

namespace talvo {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// Returns the whole content of a file, or an empty string if it can't be opened.
std::string textOf(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// Returns the token. The app's file has the whole header, as `curl` needs it.
std::string tokenOf(const OwnFolder& folder) {
  const std::string header = textOf(folder.path + "/debugger-token");
  // The token follows the last space of "Authorization: Bearer TOKEN". For an empty file, rfind
  // gives npos, and npos + 1 is 0, so the result is empty too.
  return header.substr(header.rfind(' ') + 1);
}

/// A process with a debugger, as the program `talvo` creates it.
class App {
 public:
  explicit App(const std::string& folder, const std::string& configuration, bool distribution)
      : process_({.clock = clock_,
                  .print =
                      [](std::string_view line) {
                        // Fails the test if the process ever prints that a thread has ended while
                        // its objects were still in use.
                        EXPECT_THAT(line, Not(HasSubstr("still uses objects of the thread")));
                      },
                  .distribution = distribution}) {
    // Has to be written before NyConfiguration starts below, because NyDebugger::start takes its
    // settings from there.
    std::ofstream(folder + "/config.lua") << configuration;
    std::filesystem::create_directory(folder + "/Resources");
    process_.provide<Files>(std::make_shared<LinuxFiles>(folder));
    process_.provide<Randomness>(std::make_shared<LinuxRandomness>());
    process_.provide(std::make_shared<StandardFolders>(
        StandardFolders{{{"zorvaAppData", folder}, {"Resources", folder + "/Resources"}}}));
    DocStoreModules::addTo(process_.modules());
    // The configuration and the debugger need a current universe while they start. This one ends
    // with the constructor, before the app has any threads.
    Universe universe(process_, "start");
    Universe::Entered entered(universe);
    struct : NativeSwitches {
      bool areNativeSwitchesInited() const override { return true; }
      Outcome setNativeSwitch(std::string_view, const Value&) override { return Outcome::data(); }
    } switches;
    NyConfiguration::start(switches);
    debugger = NyDebugger::start(process_);
  }

  ~App() {
    Lock lock(mutex_);
    // The flag and the messages share one lock with the registration in `start`. So a thread that
    // is just starting either is in the list and gets the message, or sees the flag and ends
    // itself.
    isOver_ = true;
    for (auto& mailbox : mailboxes_) mailbox->post(Message());
  }

  /// Starts a thread that begins by calling `work`. The thread ends with the app.
  void start(std::string name, std::function<void()> work) {
    threads_.start(
        std::move(name),
        [this, work = std::move(work)] {
          Universe& universe = Universe::current();
          // The empty message that the destructor of App posts ends the thread. Until then it goes
          // on handling messages after `work` has returned.
          universe.addMessageHandler(Message::Kind::notification, [&](const Message& message) {
            if (message.name().empty()) universe.requestEnd();
          });
          {
            Lock lock(mutex_);
            mailboxes_.push_back(universe.mailbox());
            // The app may have ended before this mailbox was in the list. Nobody would post to it
            // any more, and the thread would never end.
            if (isOver_) universe.requestEnd();
          }
          ModuleRegistry::beginThread();
          work();
        },
        nullptr);
  }

 private:
  SystemClock clock_;
  Process process_;

 public:
  std::unique_ptr<NyDebugger> debugger;

 private:
  Mutex mutex_;
  std::vector<std::shared_ptr<Mailbox>> mailboxes_ GUARDED_BY(mutex_);
  bool isOver_ GUARDED_BY(mutex_) = false;
  // Declared last and so destroyed first, while `debugger` and `process_` still exist. The
  // debugger has to outlive all threads.
  LinuxThreads threads_{process_};
};

// Plays the developer: `startApp` creates an app in a folder of the test's own, and `ask` talks to
// its debugger over HTTP with the token from that folder. What threads do shows up with a delay,
// so tests use `askUntil` for a state that is still to come, and plain `ask` for one that is
// already reached.
class NyDebuggerThreads : public testing::Test {
 protected:
  /// Sends a command to the debugger. Returns the answer, or the HTTP status if that isn't 200.
  std::string ask(const std::string& command, std::optional<std::string> token = std::nullopt,
                  std::string body = "") {
    // The callback refers to this queue. That works because the function doesn't return before the
    // callback has added an answer.
    TransitQueue<std::string> answers;
    HttpRequest request{.url = "http://127.0.0.1:" + std::to_string(port) + command};
    if (!body.empty()) request.method = "POST";
    request.body = std::move(body);
    // Only a missing token is replaced by the right one. An empty string is sent as it is, so that
    // a test can do without a valid header.
    if (!token) token = tokenOf(folder);
    request.headers.add("Authorization", "Bearer " + *token);
    auto running = http.getOrPut(request, {}, [&](const HxHttpClientImp_native::Event& event) {
      auto* response = std::get_if<HttpResponse>(&event);
      // Without this header, browsers don't let the pages of other sites read the answer.
      if (response) EXPECT_EQ(response->headers.find("Access-Control-Allow-Origin"), nullptr);
      answers.enqueue(!response                 ? "nobody"
                      : response->status != 200 ? std::to_string(response->status)
                                                : std::string(response->body.view()));
    });
    return answers.dequeue();
  }
  /// Repeats the command until the answer contains `expected`.
  std::string askUntil(const std::string& command, const std::string& expected) {
    std::string answer;
    // Asks without a pause and gives up after 100000 answers. The last answer is returned, so that
    // the caller can check more of the same state.
    for (int i = 0; i < 100000 && answer.find(expected) == answer.npos; i++) answer = ask(command);
    EXPECT_THAT(answer, HasSubstr(expected));
    return answer;
  }
  App& startApp(const std::string& configuration, bool distribution = false) {
    // Destroys the app before, if there is one, and then creates the new one in the same folder.
    // Files that the first app stored there remain, except config.lua, which is written anew.
    app.emplace(folder.path, configuration, distribution);
    // The configuration usually asks for port 0, so the real port is known only now.
    if (app->debugger) port = app->debugger->port();
    return *app;
  }

  const OwnFolder folder{testing::TempDir() + "talvo-debugger-XXXXXX"};
  CurlHttp http{std::make_shared<LinuxFiles>(folder.path), folder.path};
  uint16_t port = 0;
  std::atomic<bool> mayGoOn = false;  // ends the function `hang`
  // Comes last, so that its threads end while `mayGoOn`, which they may read, still exists.
  std::optional<App> app;
};

// With port 0 the system picks a free one, so tests can run side by side.
constexpr const char* kOn = "ObDebugger.port = 0";

TEST_F(NyDebuggerThreads, AStrangerGetsNothing) {
  startApp(kOn).start("main", [] {});
  const std::string file = folder.path + "/debugger-token";
  const std::string token = tokenOf(folder);
  EXPECT_EQ(textOf(file), "Authorization: Bearer " + token);
  EXPECT_EQ(token.size(), 64);
  struct stat status {};
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  // The mask leaves the permission bits: the owner may read and write, and others may do nothing.
  EXPECT_EQ(status.st_mode & 0777, 0600);

  askUntil("/listThreads.json", R"([{"halted":false,"id":0,"name":"main"}])");
  // Here the header holds no token, so the one in the path has to be enough.
  EXPECT_THAT(ask("/" + token + "/listThreads.json", ""), HasSubstr("main"));
  // Nothing at all, a token that is one character short, and one of the right length with other
  // digits. They fail at the comparison of lengths or at that of characters.
  for (std::string wrong : {std::string(), token.substr(1), std::string(64, '0')}) {
    EXPECT_EQ(ask("/listThreads.json", wrong), "401");
    EXPECT_EQ(ask("/" + wrong + "/listThreads.json", ""), "401");
  }

  startApp(kOn);
  EXPECT_EQ(ask("/listThreads.json", token), "401") << "each start has its own";
}

TEST_F(NyDebuggerThreads, IsThereOnRequestOnlyAndNeverForCustomers) {
  EXPECT_EQ(startApp("").debugger, nullptr);
  // The setting is there, but a build for customers ignores it.
  EXPECT_EQ(startApp(kOn, true).debugger, nullptr);
}

TEST_F(NyDebuggerThreads, ABadWriteHaltsTheStoreWhereTheErrorIsMade) {
  startApp(kOn);
  EXPECT_THAT(ask("/toggleBreakOnThrow.json"), HasSubstr("true"));
  // The switch is stored, so it also holds at the next start, where the constructor of NyDebugger
  // reads it.
  EXPECT_THAT(textOf(folder.path + "/config-kernel.lua"), HasSubstr("breakOnThrow = true"));
  TransitQueue<std::string> outcomes;
  app->start("main", [&] {
    // The empty value is refused on the store's own thread. So that thread halts, while "main"
    // only waits for the outcome.
    HxDocStore::atPath(":memory:")
        ->setDocValueP({})
        ->whenResolvedDo([&](const Outcome& outcome) { outcomes.enqueue(outcome.toText()); })
        ->runUntilDone();
  });

  std::string threads = askUntil("/listThreads.json", R"("halted":true)");
  EXPECT_THAT(threads, ContainsRegex(R"("halted":true,"id":1,"name":"HxDocStoreMessageProcessor)"));
  EXPECT_THAT(threads, HasSubstr(R"("halted":false,"id":0,"name":"main")"));
  std::string stack = ask("/traceback.json?thread=1");
  // At most 40 characters may come before this frame, so it has to be the first in the list, which
  // is the innermost.
  EXPECT_THAT(stack, ContainsRegex(R"(^.{0,40}"chunk":"DocumentFormat.cpp","currentline":[0-9]+,)"
                                   R"("name":"DocumentFormat::nonEmptyText")"));
  EXPECT_THAT(stack, HasSubstr(R"("name":"HxDocStoreImp::setDocValue")"));
  // Without ".json" the answer is written as Lua, hence "reason = ".
  EXPECT_THAT(ask("/traceback?thread=1"), HasSubstr("reason = \"HxDocStoreImp:setDocValue"));
  // With 0 seconds this doesn't wait. There is no outcome yet, since the halted thread hasn't
  // passed the error on.
  EXPECT_FALSE(outcomes.dequeue(0));

  EXPECT_THAT(ask("/continue?thread=1"), HasSubstr("ok"));
  EXPECT_THAT(outcomes.dequeue(), HasSubstr("error, HxDocStoreImp:setDocValue"));
  EXPECT_THAT(ask("/traceback.json"),
              HasSubstr("Can't get traceback.  Thread 1 is not currently halted."));
}

/// Blocks the thread until `mayGoOn` is true.
constexpr int kLineOfHang = __LINE__ + 2;
void hang(const std::atomic<bool>& mayGoOn) {
  while (!mayGoOn) std::this_thread::yield();
}

TEST_F(NyDebuggerThreads, ASampleTellsWhereAThreadHangs) {
  startApp(kOn);
  app->start("main", [] {});
  app->start("worker", [&] { hang(mayGoOn); });
  askUntil("/listThreads.json", "main");
  askUntil("/listThreads.json", "worker");
  std::string samples;
  // Take samples until each of the threads has started.
  while (samples.find(R"("name":"hang")") == samples.npos ||
         samples.find(R"("name":"main")") == samples.npos) {
    ask("/takeProfilingSample");
    samples = ask("/listProfilerSamples.json");
  }
  // kLineOfHang is computed from its own place in the source, so nothing may be inserted between
  // it and the loop in `hang`.
  EXPECT_THAT(samples,
              HasSubstr("\"currentline\":" + std::to_string(kLineOfHang) + ",\"name\":\"hang\""));
  EXPECT_THAT(ask("/listProfilerSamples.json"), HasSubstr(R"("value":[])"));
  // Lets the worker leave its loop. It handles no messages there, so the app couldn't end it.
  mayGoOn = true;
}

TEST_F(NyDebuggerThreads, ThreadsPauseAndGoOn) {
  startApp(kOn);
  app->start("main", [] {});
  app->start("worker", [] {});
  askUntil("/listThreads.json", "worker");
  askUntil("/listThreads.json", "main");
  EXPECT_THAT(ask("/continueAll.json"), HasSubstr("Can't continue.  Thread 1 is not"));
  // The value is the number of threads that were newly told to pause. The second request finds
  // none left, even if they haven't halted yet.
  EXPECT_THAT(ask("/pause.json"), HasSubstr(R"("value":2)"));
  EXPECT_THAT(ask("/pause.json"), HasSubstr(R"("value":0)"));
  // A thread halts only when it gets to the hub's task, so this state has to be awaited.
  askUntil("/listThreads.json", R"("halted":true,"id":0)");
  askUntil("/listThreads.json", R"("halted":true,"id":1)");
  EXPECT_THAT(ask("/continue.json?thread=1"), HasSubstr("ok"));
  EXPECT_THAT(ask("/listThreads.json"), HasSubstr(R"("halted":true,"id":0)"));
  EXPECT_THAT(ask("/listThreads.json"), HasSubstr(R"("halted":false,"id":1)"));
  // The app can end while a thread is halted.
}

TEST_F(NyDebuggerThreads, CodeCanAskToHalt) {
  startApp(kOn);
  TransitQueue<bool> hasGoneOn;
  auto work = [&] {
    // Goes through the interface that any code of the app can use. The call returns only after the
    // thread has been told to continue.
    Universe::current().process().debugger()->halt("two devices disagree");
    hasGoneOn.enqueue(true);
  };
  app->start("main", work);
  askUntil("/listThreads.json", R"("halted":true)");
  EXPECT_THAT(ask("/traceback"), HasSubstr("reason = \"two devices disagree\""));
  EXPECT_FALSE(hasGoneOn.dequeue(0));
  ask("/continue");
  hasGoneOn.dequeue();
  // The switch is on at first, so toggling it gives false. After that the same call returns
  // without halting, and the worker gets through with no /continue.
  EXPECT_THAT(ask("/toggleBreakOnHalt.json"), HasSubstr("false"));
  app->start("worker", work);
  hasGoneOn.dequeue();
}

TEST_F(NyDebuggerThreads, ToldWhatIsWrong) {
  startApp(kOn);
  // Each command comes with a part of the expected message. In the two about config.lua, an
  // encoded slash stays part of the resource's name, whereas a plain "../" is resolved first,
  // which leaves "/config.lua" as the command. Neither gives out the file, though it exists beside
  // the folder Resources.
  const std::pair<const char*, const char*> cases[] = {
      {"/traceback.json?thread=top",
       "The required number parameter 'thread' for command "
       "'traceback' must be a valid number"},
      {"/nothing", "Command '/nothing' not understood"},
      {"/", "Command '/' not understood"},
      {"/resource/nofile", "Missing arguments resource and extension. Got args: /resource/nofile"},
      {"/resource/no.css", "Resource not found: no.css"},
      {"/resource/..%2Fconfig.lua", "Resource not found: ../config.lua"},
      {"/resource/../config.lua", "Command '/config' not understood"},
  };
  for (auto [command, expected] : cases) EXPECT_THAT(ask(command), HasSubstr(expected)) << command;
  std::ofstream(folder.path + "/Resources/help.css") << "p {}";
  EXPECT_EQ(ask("/resource/help.css"), "p {}");
}

/// Runs a script on a thread of its own, as soon as the test allows it.
struct ScriptOnThread {
  ScriptOnThread(App& app, const std::string& name, std::string text,
                 std::function<bool()> isStopped = nullptr) {
    // `outcomes` is captured by itself, because [=] alone would capture `this`. The thread thus
    // owns a share of the queue and can add the outcome even if the ScriptOnThread is gone.
    app.start(name, [=, outcomes = outcomes] {
      ScriptEngine::current().stopWhen(isStopped);
      ScriptEngine::current().setGlobal("afterDelayP", Function(HxTimer::afterDelayP));
      ScriptEngine::current()
          .runP({text, name})
          ->whenResolvedDo([=](const Outcome& outcome) { outcomes->enqueue(outcome.toText()); })
          ->runUntilDone();
    });
  }
  // Waits for the script's end. The text begins with "data, " or "error, ", followed by the values
  // or the message.
  std::string outcome() { return outcomes->dequeue(); }
  std::shared_ptr<TransitQueue<std::string>> outcomes =
      std::make_shared<TransitQueue<std::string>>();
};

constexpr const char* kLoop = R"(local seen = {}
for n = 1, 6 do
  local x = n
  seen[#seen + 1] = x
end
return table.concat(seen, " "))";
// Tests add 1 or 0, and after it perhaps "&code=" with a condition.
constexpr const char* kBreakpoint = "/setClearBreakpoint.json?chunkName=Loop.lua&lineNumber=4&set=";

TEST_F(NyDebuggerThreads, ABreakpointShowsAndChangesVariables) {
  startApp(kOn);
  // The condition is "return x > 3", so passes 1 to 3 run through and the script first halts with
  // x = 4. No thread exists yet, hence the zeros.
  EXPECT_THAT(ask(kBreakpoint + std::string("1&code=return+x+%3E+3")),
              HasSubstr(R"({"numPending":0,"numThreads":0})"));
  ScriptOnThread script(*app, "Loop.lua", kLoop);
  askUntil("/listThreads.json", R"("halted":true)");

  EXPECT_THAT(ask("/traceback.json"),
              HasSubstr(R"([{"chunk":"Loop.lua","currentline":4,"name":"< ? >",)"));
  std::string stack = ask("/stack.json");
  EXPECT_THAT(stack, ContainsRegex(R"("name":"x",[^}]*"type":"number","value":4)"));
  // A table isn't sent whole but gets a number, by which /objectInfo finds it.
  EXPECT_THAT(stack,
              ContainsRegex(R"("name":"seen",[^}]*"type":"table","value":\{"marshal_value":2)"));
  EXPECT_THAT(ask("/objectInfo.json?marshal_value=2"),
              ContainsRegex(R"("name":"3",[^}]*"type":"number","value":3)"));
  EXPECT_THAT(ask("/code.json"), HasSubstr(R"(for n = 1, 6 do\n  local x = n\n)"));
  // This assigns to the local variable of the halted script itself, as the outcome shows below.
  EXPECT_THAT(ask("/runLua?code=x+%3D+40"), HasSubstr("value = \"\""));
  // `n` is still 4, since only the copy in `x` has changed. The values from the first nil on are
  // left out.
  EXPECT_THAT(ask("/runLua?code=return+x,n,nil,1"), HasSubstr("value = \"40\t4\""));
  EXPECT_THAT(ask("/runLua?code=nothing()"), HasSubstr("runLua:1: attempt to read undefined"));

  // Without this the script would halt again in the next pass, where x = 5.
  EXPECT_THAT(ask(kBreakpoint + std::string("0")),
              HasSubstr(R"({"numPending":0,"numThreads":1,"success":1})"));
  ask("/continue");
  // The fourth element was stored after `x` had become 40.
  EXPECT_EQ(script.outcome(), "data, 1 2 3 40 5 6");
  EXPECT_THAT(ask("/stack"), HasSubstr("Can't get stack.  Thread 1 is not currently halted."));
}

TEST_F(NyDebuggerThreads, AHaltedScriptGoesOnInSteps) {
  startApp(kOn);
  ask("/setClearBreakpoint?chunkName=Steps.lua&lineNumber=5&set=1");
  ScriptOnThread script(*app, "Steps.lua", R"(local function double(n)
  local twice = n * 2
  return twice
end
local two = double(1)
local four = double(two)
return pcall(double, four))");
  auto isAt = [&](int line) {
    askUntil("/traceback.json",
             R"([{"chunk":"Steps.lua","currentline":)" + std::to_string(line) + ",");
  };
  isAt(5);
  EXPECT_THAT(ask("/continue?step=over"), HasSubstr("there are Into, Over and Out"));
  const std::pair<const char*, int> steps[] = {{"Over", 6}, {"Into", 2}, {"Into", 3},
                                               {"Out", 7},  {"Into", 2}, {"Over", 3}};
  for (auto [step, line] : steps) {
    EXPECT_THAT(ask(std::string("/continue?step=") + step), HasSubstr("\"ok\"")) << step;
    isAt(line);
  }
  ask("/continue");
  // The calls give 2, 4 and 8, so halting has changed nothing.
  EXPECT_EQ(script.outcome(), "data, true, 8");
}

TEST_F(NyDebuggerThreads, APersonCanEndAHaltedProgram) {
  startApp(kOn);
  ask(kBreakpoint + std::string("1"));
  ScriptOnThread script(*app, "Loop.lua", kLoop, [&] { return mayGoOn.load(); });
  askUntil("/listThreads.json", R"("halted":true)");
  // Nobody sends /continue here. The halted thread notices by itself that its script is to be
  // stopped. The complete list shows that it wasn't held in the later passes either.
  mayGoOn = true;
  EXPECT_EQ(script.outcome(), "data, 1 2 3 4 5 6");
}

// Sends random commands with random code to a thread that runs random scripts. It checks only that
// each request gets an answer; what the answer says doesn't matter.
TEST_F(NyDebuggerThreads, AnythingCanBeAskedOfAnyScript) {
  const std::vector<const char*> commands{
      "/stack?level=",
      "/code?level=",
      "/runLua?level=",
      "/objectInfo?marshal_value=",
      "/traceback?",
      "/continue?step=Into&",
      "/continue?step=Over&",
      "/continue?step=Out&",
      "/continueAll?",
      "/pause?",
      "/takeProfilingSample?",
      "/listProfilerSamples?",
      "/toggleBreakOnThrow?",
      "/runMainThreadCode?",
      "/setClearBreakpoint?chunkName=Any.lua&set=1&lineNumber=",
      "/setClearBreakpoint?chunkName=Any.lua&set=0&lineNumber="};
  for (uint64_t seed : seeds(3)) {
    // Names the seed in a failure, so that the same run can be repeated.
    SCOPED_TRACE(seed);
    RandomScript scripts(seed);
    std::mt19937_64 random(seed);
    startApp(kOn);
    ask("/setClearBreakpoint?chunkName=Any.lua&set=1&lineNumber=1");
    std::string text;
    // Each piece runs in a pcall of its own, so an error in one doesn't keep the next from
    // running.
    for (int i = 0; i < 9; i++) text += "pcall(function(...) " + scripts.next() + " end)\n";
    // The first 99 calls return false and all later ones true, so that an endless script is
    // stopped at some time.
    ScriptOnThread script(*app, "Any.lua", text, [looks = 0]() mutable { return ++looks > 99; });
    for (int i = 0; i < 60; i++) {
      const std::string code = HxURI::buildQueryString({{"code", scripts.next()}});
      const std::string command = commands[random() % commands.size()];
      // Commands that end with "=" get a number from 0 to 11, as in "/stack?level=7&code=...". The
      // others end with "?" or "&", so the code can follow directly.
      const bool takesNumber = command.ends_with('=');
      const std::string asked =
          command + (takesNumber ? std::to_string(random() % 12) + "&" : "") + code;
      EXPECT_THAT(ask(asked), HasSubstr("message")) << asked;
    }
  }
  // The app can end whatever the threads do now.
}

TEST_F(NyDebuggerThreads, ShowsWhatATableHolds) {
  startApp(kOn);
  ask("/setClearBreakpoint?chunkName=Album.lua&lineNumber=3&set=1");
  // `key` can't be turned into text, because its __tostring throws. `album` has that key, a text
  // of 20007 characters and a metatable. The debugger has to show all of it without failing
  // itself.
  ScriptOnThread script(*app, "Album.lua", R"(local key = setmetatable({}, {__tostring = error})
local album = setmetatable({[2] = ("x"):rep(20007), b = 1, [key] = print}, {})
return album)");
  askUntil("/listThreads.json", R"("halted":true)");
  EXPECT_THAT(ask("/stack.json"), HasSubstr(R"("name":"album","string_rep")"));
  std::string items = ask("/objectInfo.json?marshal_value=3");
  // The items are in the order of their names: "!" comes before digits, and these before letters.
  // The name of a table used as a key begins with "!>".
  EXPECT_THAT(items, ContainsRegex(R"("item":\[.*"name":"!>.*"name":"2".*"name":"b".*\],)"));
  // Of the 20007 characters, 20000 are shown.
  EXPECT_THAT(items, HasSubstr("x ... (truncated 7 characters)"));
  EXPECT_THAT(items, HasSubstr(R"("mt":[{"extendedInfo":[],"name":"< metatable >")"));
  EXPECT_THAT(items, ContainsRegex(R"("table_key":\[.*"name":"!>.*<!<-")"));
  // A number that belongs to no value gives an answer without a value.
  EXPECT_THAT(ask("/objectInfo.json?marshal_value=99"), Not(HasSubstr("value")));
}

TEST_F(NyDebuggerThreads, ABreakpointWhoseCodeFailsHalts) {
  startApp(kOn);
  // This code is a plain "return", which would give no value and so never halt. It is replaced
  // below by code that can't be compiled.
  ask(kBreakpoint + std::string("1&code=return+"));
  ask("/setClearBreakpoint?chunkName=Album.lua&lineNumber=1&set=1");
  ask(kBreakpoint + std::string("1&code=oops("));
  ScriptOnThread script(*app, "Loop.lua", kLoop);
  askUntil("/listThreads.json", R"("halted":true)");
  EXPECT_THAT(ask("/traceback"), HasSubstr("breakpoint breakpoint code error: runLua:1: "));
  // The new code has taken the place of the old at the start of the list, before the breakpoint of
  // Album.lua that was set in between.
  EXPECT_THAT(ask("/listSetBreakpoints.json"),
              HasSubstr(R"([{"chunkName":"Loop.lua","code":"oops(")"));
}

TEST_F(NyDebuggerThreads, AFailingScriptHaltsWhereItFails) {
  startApp(kOn);
  ask("/toggleBreakOnThrow");
  ScriptOnThread script(*app, "Fails.lua", R"(local function open(name)
  local album = nil
  return album.title
end
local isWell, reason = pcall(open, "Norway")
return isWell, reason)");
  // The script catches the error with pcall, but the thread halts before that, while the failing
  // function is still on the stack.
  askUntil("/listThreads.json", R"("halted":true)");
  std::string frames = ask("/traceback.json");
  EXPECT_THAT(frames, HasSubstr(R"([{"chunk":"Fails.lua","currentline":3,)"));
  EXPECT_THAT(frames, HasSubstr(R"({"chunk":"Fails.lua","currentline":5,)"));  // called pcall
  EXPECT_THAT(frames, HasSubstr(R"("chunk":"NyDebuggerThreads_test.cpp")"));   // ran the script
  EXPECT_THAT(ask("/runLua?code=return+name"), HasSubstr("Norway"));
  // Once is enough: the error halts the thread only where it arises, not again on its way through
  // pcall.
  ask("/continue");
  EXPECT_THAT(script.outcome(), HasSubstr("data, false, Fails.lua:3: attempt to index"));
}

TEST_F(NyDebuggerThreads, CodeRunsOnAnyThread) {
  startApp(kOn);
  app->start("main", [] {});
  askUntil("/listThreads.json", "main");
  app->start("worker", [] {});
  askUntil("/listThreads.json", "worker");
  const std::string run = "/runMainThreadCode.json?universe=worker&code=";
  // The variable is kept for later code on this thread, which can also reach it as `env.a`.
  EXPECT_THAT(ask(run + "a+%3D+5"), HasSubstr(R"("value":"")"));
  EXPECT_THAT(ask(run + "a"), HasSubstr(R"("value":"\n-- 5")"));
  EXPECT_THAT(ask(run + "print(a,nil)+print(env.a)"), HasSubstr(R"("value":"-- 5\tnil\n-- 5")"));
  // The answer is only the error. What was printed before it isn't lost, but comes with the next
  // answer.
  EXPECT_THAT(ask(run + "print(1)+error('Oops')"), HasSubstr("interactive code:1: Oops"));
  EXPECT_THAT(ask(run + "print(2)"), HasSubstr(R"("value":"-- 1\n\n-- 2")"));
  EXPECT_THAT(ask(run + "if"), HasSubstr("interactive code:1: "));
  // %1B is the escape character, with which Lua's compiled chunks begin.
  EXPECT_THAT(ask(run + "%1BLua"), HasSubstr("Precompiled scripts can't be run"));
  EXPECT_THAT(ask("/runMainThreadCode?code=a"),  // without a name, it runs on the main thread
              HasSubstr("undefined global variable a"));
  EXPECT_THAT(ask(run + "1&timeout=0"), HasSubstr("Timeout must be positive: 0"));
  EXPECT_THAT(ask("/runMainThreadCode?code=1&universe=x"), HasSubstr("Universe x not found!"));
  EXPECT_THAT(
      ask("/runMainThreadCode"),
      HasSubstr("Missing required string parameter 'code' for command 'runMainThreadCode'"));

  // Code also runs while a script on the same thread hangs.
  for (std::string name : {"Busy.lua", "Waited.lua"}) {
    // Busy.lua loops from the start, whereas Waited.lua gets into its loop only after it has
    // waited for a promise and been resumed.
    ScriptOnThread busy(*app, name,
                        std::string(name == "Waited.lua" ? "wait(afterDelayP(0.01)) " : "") +
                            "isDone = false while not isDone do end return isDone");
    askUntil("/listThreads.json", "\"name\":\"" + name + "\"");
    // Until the script has set `isDone` this gives an error, so "-- false" shows that the script
    // has got to its loop.
    askUntil("/runMainThreadCode.json?code=isDone&universe=" + name, "-- false");
    ask("/pause");
    // Ids follow the order of the starts: main is 0, worker 1, Busy.lua 2 and Waited.lua 3.
    askUntil(name == "Busy.lua" ? "/traceback.json?thread=2" : "/traceback.json?thread=3",
             R"("value":[{"chunk":")" + name);
    ask("/continueAll");
    // A plain assignment would stay among the variables of the typed code. The script sees only
    // its globals, so `_G` is needed.
    EXPECT_THAT(ask("/runMainThreadCode?code=_G.isDone+%3D+%22yes%22&universe=" + name),
                HasSubstr("value = \"\""));
    EXPECT_EQ(busy.outcome(), "data, yes");
  }
  EXPECT_THAT(ask(run + "while+true+do+end&timeout=0.01"),
              HasSubstr("Code runner timed out for: worker"));
  // The app can end while this code still runs.
}

/// A debugger that listens at the port where the app looks for one.
struct Listener {
  explicit Listener(HttpHandler handler) : server(0, std::move(handler)) {}
  // Returns settings that make the app use this listener. The port in them is the app's own, and
  // `more` can add further settings, beginning with a comma.
  std::string configuration(const std::string& more = "") const {
    return "ObDebugger = { port = 0, ostrelUrl = \"" + server.url() + "/\"" + more + " }";
  }
  HttpServer server;
};

TEST_F(NyDebuggerThreads, BreakpointsCountOnlyIfTheyComeWithTheToken) {
  // The entries 7 and {} aren't breakpoints and have to be skipped. The code of the real one sets
  // `x` to 0 and returns nothing, so the script never halts, but its outcome shows whether the
  // breakpoint was used. In the same way, Album.lua returns 2 if its text was replaced.
  const std::string breakpoints =
      "s = { 7, {}, { chunkName = 'Loop.lua', lineNumber = 4, code = 'x = 0' },"
      "codeLoading = { ['Album.lua'] = 'return 2' }}";
  std::string text;
  for (char sign : breakpoints) text += sign == '\'' ? '"' : sign;
  std::atomic<bool> isFriend = false;
  std::atomic<int> requests = 0;
  Listener listener([&](const HttpRequest& request) {
    requests++;
    EXPECT_THAT(request.url, testing::StartsWith("/getBreakpoints?port="));
    // The file is there in time, because the constructor writes it before it starts the thread
    // that sends requests.
    const std::string token = tokenOf(folder);
    EXPECT_THAT(request.url, Not(HasSubstr(token)));
    EXPECT_EQ(request.headers["Authorization"], "");
    return HttpResponse{.body = "-- " + (isFriend ? token : std::string(64, '0')) + "\n" + text};
  });
  for (bool is : {false, true}) {
    isFriend = is;
    startApp(listener.configuration());
    ScriptOnThread script(*app, "Loop.lua", kLoop);
    EXPECT_EQ(script.outcome(), is ? "data, 0 0 0 0 0 0" : "data, 1 2 3 4 5 6");
    EXPECT_EQ(ScriptOnThread(*app, "Album.lua", "return 1").outcome(), is ? "data, 2" : "data, 1");
  }
  // One request for each app, although both ran two scripts on two threads.
  EXPECT_EQ(requests, 2);

  // The app only uses addresses that it knows to be this machine. 127.1 is one too, but isn't
  // recognised.
  std::string configuration = listener.configuration();
  // Still the listener's machine, but the count below stays at 2, so the app hasn't even asked.
  startApp(configuration.replace(configuration.find("127.0.0.1"), 9, "127.1"));
  EXPECT_EQ(ScriptOnThread(*app, "Loop.lua", kLoop).outcome(), "data, 1 2 3 4 5 6");
  EXPECT_EQ(requests, 2);
}

TEST_F(NyDebuggerThreads, TheAppStartsThoughADebuggerNeverAnswers) {
  Listener listener([](const HttpRequest&, const HttpAnswer&) {});
  // First the app only asks for breakpoints, then it expects all commands from there. In both
  // cases its threads have to get going without an answer.
  for (const char* more : {"", ", activeDebugger = true"}) {
    startApp(listener.configuration(more));
    const auto begin = std::chrono::steady_clock::now();
    for (int thread = 0; thread < 4; thread++)
      EXPECT_EQ(ScriptOnThread(*app, "Loop.lua", kLoop).outcome(), "data, 1 2 3 4 5 6");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(15))
        << "only the first thread waits";
  }
  // This one answers, but has no command yet.
  Listener idle([&](const HttpRequest&) {
    // The first line is right and nothing follows, so the app takes this as "no command" and asks
    // again later.
    return HttpResponse{.body = "-- " + tokenOf(folder) + "\n"};
  });
  startApp(idle.configuration(", activeDebugger = true"));
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(ScriptOnThread(*app, "Loop.lua", kLoop).outcome(), "data, 1 2 3 4 5 6");
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(4));
}

TEST_F(NyDebuggerThreads, AnAttachedDebuggerOpensAndGivesScripts) {
  TransitQueue<std::string> opened;
  Listener listener([&](const HttpRequest& request) {
    std::string text = "-- " + tokenOf(folder) + "\n";
    if (request.url == "/windows/loadChunk/Album.lua") text += "return 'from the debugger'";
    if (request.url.starts_with("/windows/openDebugger")) {
      opened.enqueue(request.url);
      // This answer lets the thread that has halted go on, without a request to /continue.
      text += "continue";
    }
    return HttpResponse{.body = text};
  });
  startApp(kOn);
  const std::string url = listener.server.url() + "/windows/";
  const std::string attach =
      "/attach.json?service=windows&port=" + std::to_string(listener.server.port());
  EXPECT_THAT(ask(attach), HasSubstr("\"newBaseUrl\":\"" + url + "\",\"status\":true"));
  EXPECT_THAT(ask(attach), HasSubstr("Already attached."));
  EXPECT_THAT(textOf(folder.path + "/config-kernel.lua"), HasSubstr("ostrelUrl = \"" + url));

  // Being attached isn't enough for the listener to provide the texts of scripts.
  EXPECT_EQ(ScriptOnThread(*app, "Album.lua", "return 'a file'").outcome(), "data, a file");
  EXPECT_THAT(ask("/updateCodeLoading", {}, "s = true"), HasSubstr("\"ok\""));
  // The refused value doesn't undo the one before, as the next script shows.
  EXPECT_THAT(ask("/updateCodeLoading", {}, "s = 7"), HasSubstr("malformed request"));
  // The script halts at its first line, which makes the app ask the listener to open its window.
  ask("/setClearBreakpoint?chunkName=Album.lua&lineNumber=1&set=1");
  EXPECT_EQ(ScriptOnThread(*app, "Album.lua", "return 'a file'").outcome(),
            "data, from the debugger");
  EXPECT_EQ(opened.dequeue(), "/windows/openDebugger?port=" + std::to_string(port));

  EXPECT_THAT(ask("/detach.json"), HasSubstr("\"oldBaseUrl\":\"" + url));
  EXPECT_THAT(textOf(folder.path + "/config-kernel.lua"), Not(HasSubstr("ostrelUrl")));
}

TEST_F(NyDebuggerThreads, ADebuggerCanGiveTheCommands) {
  for (bool hasToken : {true, false}) {
    TransitQueue<std::string> answers;
    Listener listener([&](const HttpRequest& request) {
      EXPECT_EQ(request.url, "/debugger_call");
      if (request.method == "POST") answers.enqueue(std::string(request.body.view()));
      // The raw string begins with a line break, which ends the line with the token. Each request
      // gets the same command, so the app carries it out again and again.
      return HttpResponse{.body = "-- " + (hasToken ? tokenOf(folder) : "no token") + R"(
s = { message = "runMainThreadCode.json", request_id = 7, args = { code = "6 * 7" } })"};
    });
    startApp(listener.configuration(", activeDebugger = true"));
    EXPECT_EQ(app->debugger->port(), 0);
    TransitQueue<bool> hasBegun;
    app->start("main", [&] { hasBegun.enqueue(true); });
    // The command needs a main thread, so wait until there is one.
    hasBegun.dequeue();
    if (hasToken) {
      std::string answer;
      while (answer.find("42") == answer.npos) answer = answers.dequeue();
      EXPECT_EQ(answer, R"({"message":"runMainThreadCode","request_id":7,"value":"\n-- 42"})");
    } else {
      EXPECT_FALSE(answers.dequeue(0.2)) << "a stranger's command was carried out";
    }
    // The app belongs to the fixture and would outlive `listener` and `answers`, which end with
    // this round.
    app.reset();
  }
}

}  // namespace
}  // namespace talvo

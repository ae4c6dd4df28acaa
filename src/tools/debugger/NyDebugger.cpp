/*
 * Runs the debugger's hub on a thread of its own and connects it with developers and with the app.
 * Requests to the HTTP server, and answers from another debugger, become tasks in `work_`, which
 * `runHub` carries out one after the other. The app's threads call `halt` and `onError`, which
 * look at the hub's switches and then act on the caller's own NyDebugLoop. The constructor needs
 * its order: token, file, hub's thread, then the hooks through which new threads and script
 * engines are watched.
 */
#include "tools/debugger/NyDebugger.h"

#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "kernel/NyConfiguration.h"
#include "kernel/NyUri.h"
#include "platform/Files.h"
#include "platform/Randomness.h"
#include "platform/StandardFolders.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("NyDebugBottleneck"); }

std::string makeToken(Process& process) {
  std::string bytes(32, '\0');
  process.platform<Randomness>().fill(std::as_writable_bytes(std::span(bytes)));
  return LkStringUtils::convertToHex(bytes);
}

/// Compares two texts. The time that it takes doesn't show how much of a wrong token is right.
bool isEqual(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  unsigned char difference = 0;
  // XOR gives 0 for equal characters, and OR keeps each bit that ever differed, so the loop runs
  // to the end wherever the first wrong character is.
  for (size_t i = 0; i < a.size(); i++) difference |= static_cast<unsigned char>(a[i] ^ b[i]);
  return difference == 0;
}

constexpr const char* kHeader = "Authorization";
constexpr double kTimeout = 2;     // seconds to wait for a debugger's answer
constexpr size_t kMost = 1 << 24;  // maximum size of its answers, in bytes
constexpr double kPause = 1;       // seconds before it is asked for a command again

using HttpEvent = HxHttpClientImp_native::Event;

/// Returns the text of an answer, or std::nullopt for an event that isn't the end of the request.
/// The text is std::nullopt if the request failed.
std::optional<std::optional<std::string>> textOf(const HttpEvent& event) {
  if (std::holds_alternative<HxHttpClientImp_native::Progress>(event)) return std::nullopt;
  auto* response = std::get_if<HttpResponse>(&event);
  // The type is spelled out because a plain std::nullopt would make the outer optional empty,
  // which means that the request is still running.
  if (!response || response->status != 200) return std::optional<std::string>();
  return std::string(response->body.view());
}

/// Returns a pointer to a service of a process. It doesn't keep the service alive, so it may only
/// be used while the process exists.
template <class I>
std::shared_ptr<I> share(const Process& process) {
  return {std::shared_ptr<void>(), &process.platform<I>()};
}

}  // namespace

std::unique_ptr<NyDebugger> NyDebugger::start(Process& process) {
  const Table settings = NyConfiguration::section("ObDebugger");
  if (process.distribution() || settings["port"].isAbsent()) return nullptr;
  try {
    return std::make_unique<NyDebugger>(process, settings);
  } catch (const Error& error) {
    process.print("The debugger can't start. " + error.message());
    return nullptr;
  }
}

// The server can receive requests before `hub_` exists. They wait in `work_`, which is declared
// earlier, until `runHub` starts. The hub comes after the server because it needs the port that
// was really opened.
NyDebugger::NyDebugger(Process& process, const Table& settings)
    : process_(process),
      token_(makeToken(process)),
      tokenFile_(process.platform<StandardFolders>().paths.at("zorvaAppData") + "/debugger-token"),
      own_({.clock = process.clock(),
            .print = [&process](std::string_view line) { process.print(line); }}),
      http_(share<Files>(process), process.platform<StandardFolders>().paths.at("zorvaAppData")),
      server_(serve(settings)),
      hub_([this](const std::string& url) { return fetch(url); },
           server_ ? std::to_string(server_->port()) : "none") {
  own_.provide(share<Files>(process));
  own_.provide(share<StandardFolders>(process));
  // Comes before the thread starts: if this throws, there is no running std::thread yet, whose
  // destruction would end the program.
  writeTokenFile();
  hub_.breakOnThrow = settings["breakOnThrow"].isTrue();
  std::optional<std::string> url;
  if (settings["ostrelUrl"].isText()) url = settings["ostrelUrl"].text();
  thread_ = std::thread([this, url] { runHub(url); });

  process.setDebugger(this);
  // Each new thread registers itself, as Universe::current() is its own. Ids count from 0 in the
  // order of these calls. The counter is atomic because threads can start at the same time.
  process.modules().onThreadStart(
      [this] { Universe::current().state<NyDebugLoop>().begin(hub_, threadCount_++); });
  process.shared<ScriptWatchers>().onNewEngine.push_back(
      [](ScriptEngine& engine) { Universe::current().state<NyDebugLoop>().watch(engine); });
  process.whenEnding([this] { hub_.shutDown(); });
  if (server_)
    process.print("Debugger: curl -sH @'" + tokenFile_ + "' " + server_->url() +
                  "/listThreads.json");
  // Remind people of this setting, which is stored. Otherwise they would wonder why the app halts.
  if (hub_.breakOnThrow) process.print("Threads halt at errors; /toggleBreakOnThrow ends that");
}

NyDebugger::~NyDebugger() {
  process_.setDebugger(nullptr);
  // The flag has to be set before the empty task is added. `runHub` may be waiting without a time
  // limit, and the task wakes it. In the other order it could take the task, still see false, and
  // wait for ever, and so would join().
  isEnding_ = true;
  work_.enqueue([] {});
  thread_.join();
  try {
    process_.platform<Files>().remove(tokenFile_);
  } catch (const Error&) {
    // A file with an old token does no harm.
  }
}

void NyDebugger::writeTokenFile() const {
  auto& files = process_.platform<Files>();
  if (files.attributes(tokenFile_)) files.remove(tokenFile_);
  auto file = files.makeDraft(tokenFile_.substr(0, tokenFile_.rfind('/')));
  // The rights are narrowed before the token is written, and the file gets its final name last, so
  // nobody finds it there half-written.
  file->restrictToOwner();
  file->write(kHeader + (": " + bearer()));
  if (!file->publish(tokenFile_)) throw Error("Somebody else has made " + tokenFile_);
}

// Answering requests.

std::unique_ptr<HttpServer> NyDebugger::serve(const Table& settings) {
  if (settings["activeDebugger"].isTrue()) return nullptr;
  const Value& port = settings["port"];
  // Written as a negation so that NaN, for which both comparisons are false, is refused too. 0
  // lets the system choose a free port.
  if (!port.isNumber() || !(port.number() >= 0 && port.number() <= 65535))
    throw Error("ObDebugger.port is no port: " + port.toText());
  return std::make_unique<HttpServer>(
      static_cast<uint16_t>(port.number()),
      [this](HttpRequest request, HttpAnswer answer) {
        receive(std::move(request), std::move(answer));
      },
      [this](const HttpRequest& request) { return hasToken(request); });
}

bool NyDebugger::hasToken(const HttpRequest& request) const {
  return isEqual(request.headers[kHeader], bearer()) ||
         isEqual(std::string_view(request.url).substr(0, inPath().size()), inPath());
}

void NyDebugger::receive(HttpRequest request, HttpAnswer answer) {
  // Keeps the slash that ends the token: "/TOKEN/listThreads.json" becomes "/listThreads.json".
  if (request.url.starts_with(inPath())) request.url.erase(0, inPath().size() - 1);
  work_.enqueue([this, request = std::move(request), answer = std::move(answer)] {
    answer(hub_.answer(request));
  });
}

void NyDebugger::runHub(const std::optional<std::string>& url) {
  Universe universe(own_, "debugger");
  Universe::Entered entered(universe);
  Universe::guarded("the debugger's beginning", [&] {
    if (server_) return hub_.begin(url);
    commandUrl_ = url.value_or(NyDebugBottleneck::urlOf()) + "debugger_call";
    log().debug("Setting url to find Ostrel: %s", commandUrl_);
    askForCommand(std::nullopt);
  });
  while (!isEnding_) {
    // `work` is empty only if the pause has passed without a task, which means that it is time to
    // ask again.
    auto work = willAskAgain_ ? work_.dequeue(kPause) : work_.dequeue();
    willAskAgain_ = false;
    Universe::guarded("a command of the debugger",
                      [&] { work ? (*work)() : askForCommand(std::nullopt); });
  }
  log().info("Shutdown");
}

// Asking another debugger.

std::optional<std::string> NyDebugger::trusted(std::optional<std::string> text) const {
  const std::string first = "-- " + token_ + "\n";
  if (!text || !isEqual(std::string_view(*text).substr(0, first.size()), first))
    return std::nullopt;
  return text->substr(first.size());
}

std::optional<std::string> NyDebugger::fetch(const std::string& url) {
  if (!isLocalHost(NyUri(url).host())) return std::nullopt;
  // Shared with the callback, since an event may still come after the wait below has ended and
  // this function has returned.
  auto texts = std::make_shared<TransitQueue<std::optional<std::string>>>();
  auto asking = http_.getOrPut({.url = url}, {.timeout = kTimeout, .most = kMost},
                               [texts](const HttpEvent& event) {
                                 if (auto text = textOf(event)) texts->enqueue(std::move(*text));
                               });
  return trusted(texts->dequeue(kTimeout).value_or(std::nullopt));
}

void NyDebugger::askForCommand(std::optional<std::string> lastAnswer) {
  if (!isLocalHost(NyUri(commandUrl_).host())) return hub_.continueWithoutBreakpoints();
  HttpRequest request{.method = lastAnswer ? "POST" : "GET", .url = commandUrl_};
  if (lastAnswer) {
    request.headers.add("Content-Type", "text/x-lua");
    request.body = std::move(*lastAnswer);
  }
  // The hub's thread doesn't wait for this request. The answer comes back as a task, so that
  // `hub_` and `willAskAgain_` are used on that thread.
  asking_ = http_.getOrPut(std::move(request), {.most = kMost}, [this](const HttpEvent& event) {
    auto text = textOf(event);
    if (!text) return;
    work_.enqueue([this, text = trusted(std::move(*text))] {
      if (!text) hub_.continueWithoutBreakpoints();
      auto answer = text ? hub_.answer(*text) : std::nullopt;
      // A command with a result is followed at once by a POST that carries the result. Otherwise
      // `runHub` asks again after kPause.
      willAskAgain_ = !answer;
      if (answer) askForCommand(std::move(answer));
    });
  });
}

// Called by the app's threads.

void NyDebugger::halt(std::string_view reason) {
  if (hub_.breakOnHalt) Universe::current().state<NyDebugLoop>().halt(reason);
}

void NyDebugger::onError(std::string_view message) {
  if (hub_.breakOnThrow) Universe::current().state<NyDebugLoop>().haltAtError(message);
}

}  // namespace talvo

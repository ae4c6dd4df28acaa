#include "tools/debugger/NyDebugBottleneck.h"

#include <algorithm>

#include "core/Format.h"
#include "core/Literals.h"
#include "core/LkLogging.h"
#include "core/LkTableArchiving.h"
#include "kernel/NyConfiguration.h"
#include "kernel/NyTableArchiver.h"
#include "net/HxURI.h"
#include "util/Json.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

/// How long threads wait for the first breakpoints.
constexpr std::chrono::seconds kBreakpointTimeout{5};

Log& log() { return LkLogging::log("NyDebugBottleneck"); }

/// Reads a body such as `s = { thread = 3 }`. Returns the value of `s`, or an absent value if there
/// is none.
Value readBody(std::string_view body) {
  try {
    LkTableArchiving::skipComments(body);
    if (Literals::readName(body) != "s") return {};
    LkTableArchiving::skipComments(body);
    if (!body.starts_with('=')) return {};
    body.remove_prefix(1);
    LkTableArchiving::skipComments(body);
    Value value = LkTableArchiving::readHandwritten(body);
    LkTableArchiving::skipComments(body);
    return body.empty() ? value : Value();
  } catch (const Error&) {
    return {};
  }
}

Value argumentsOf(const NyUri& uri, std::string_view body) {
  Value value = readBody(body);
  if (value.isAbsent()) value = Table();
  if (!uri.query) return value;
  Table arguments = value.tableOrEmpty().copy();
  for (const auto& [name, text] : HxURI::parseQueryString(*uri.query))
    if (!text.empty() && text.find('=') == text.npos) arguments.set(name, NyUri::decode(text));
  return arguments;
}

Table errorRecord(const std::string& text) { return {{"message", "error"}, {"value", text}}; }

/// Prepares a value for JSON, where a list can't have named fields too.
Value withPlainLists(const Value& value) {
  if (!value.isTable()) return value;
  const Table table = value.table();
  Table plain;
  for (auto [key, inner] : table)
    if (table[1].isAbsent() || key.isNumber()) plain.set(key, withPlainLists(inner));
  return plain;
}

std::string encode(const Table& answer, std::string_view format) {
  if (format == "raw" && !answer["value"].isTable()) return answer["value"].toText();
  auto write = [&](const Table& answer) {
    return format == "json" ? Json::to_string(withPlainLists(answer))
                            : "return " + NyTableArchiver(answer);
  };
  try {
    return write(answer);
  } catch (const Error& error) {
    return write(errorRecord(error.message()));
  }
}

HttpResponse respond(std::string body, std::string_view type) {
  return {.headers = {{"Content-Type", std::string(type)}}, .body = std::move(body)};
}

/// Returns the answer to a request for one of the app's resource files, such as
/// "/resource/help.css".
HttpResponse resource(std::string_view path) {
  constexpr std::pair<std::string_view, std::string_view> kTypes[] = {
      {"html", "text/html"}, {"js", "text/javascript"}, {"txt", "text/plain"},
      {"css", "text/css"},   {"png", "image/png"},      {"json", "application/json"}};
  constexpr std::string_view kLua = "text/x-lua";
  const std::string name(path.substr(path.find('/', 1) + 1));
  const size_t point = name.rfind('.');
  if (point == 0 || point >= name.size() - 1) {
    std::string text = "Missing arguments resource and extension. Got args: ";
    return respond(encode(errorRecord(text.append(path)), "lua"), kLua);
  }
  // Refuse names with a "/", which could lead to other folders.
  auto content =
      name.find('/') == name.npos ? LkPathUtils::getTextResourceContent(name) : std::nullopt;
  if (!content) return respond(encode(errorRecord("Resource not found: " + name), "lua"), kLua);
  auto type = std::ranges::find(kTypes, std::string_view(name).substr(point + 1),
                                &std::pair<std::string_view, std::string_view>::first);
  return respond(*content, type == std::end(kTypes) ? kLua : type->second);
}

}  // namespace

void NyDebugBottleneck::begin(const std::optional<std::string>& url) {
  log().info("Starting.");
  const std::string base = url.value_or(urlOf());
  auto text = fetch_(base + "getBreakpoints?port=" + port_);
  if (text) {
    Lock lock(mutex_);
    url_ = base;
  }
  const Value list = readBody(text.value_or(""));
  if (!text) log().debug("Breakpoints unavailable or not pulled.");
  if (text && !list.isTable()) log().debug("Unexpected breakpoint data: %s", *text);
  (void)installBreakpoints(list.tableOrEmpty());
}

std::string NyDebugBottleneck::urlOf(const Value& port, const Value& path) {
  return formatText("http://127.0.0.1:%d/%s/", port.isAbsent() ? 19570 : port,
                    path.isAbsent() ? "remote_debugger" : path);
}

Breakpoint NyDebugBottleneck::breakpointOf(const Table& record) {
  const Value& code = record["code"];
  return {record["chunkName"].toText(), record["lineNumber"].number(),
          code.isText() ? std::optional(code.toText()) : std::nullopt};
}

HttpResponse NyDebugBottleneck::answer(const HttpRequest& request) {
  const NyUri uri(request.url);
  log().debug("Got url: %s query: %s and data %s", uri.path, uri.query.value_or(""),
              request.body.view());
  if (uri.path.starts_with("/resource/")) return resource(uri.path);
  return respond(answer(uri.path, argumentsOf(uri, request.body.view()), Value()), "text/x-lua");
}

std::optional<std::string> NyDebugBottleneck::answer(std::string_view command) {
  const Value body = readBody(command);
  if (!body.isTable() || !body.table()["message"].isText()) {
    expectNoBreakpoints();
    log().debug("No command received");
    return std::nullopt;
  }
  const Table record = body.table();
  const Value& arguments = record["args"];
  return answer("/" + record["message"].toText(), arguments.isAbsent() ? Table() : arguments,
                record["request_id"]);
}

std::string NyDebugBottleneck::answer(const std::string& path, const Value& arguments,
                                      const Value& requestId) {
  const size_t point = path.rfind('.');
  const bool hasFormat = point != path.npos && point > 0;
  Table answer;
  try {
    answer = execute(hasFormat ? path.substr(0, point) : path, arguments);
  } catch (const Error& error) {
    answer = errorRecord(error.message());
  }
  if (!requestId.isAbsent()) answer.set("request_id", requestId);
  return encode(answer, hasFormat ? path.substr(point + 1) : "lua");
}

void NyDebugBottleneck::continueWithoutBreakpoints() {
  if (!installBreakpoints(Table()).isData()) return;
  log().warn("Error trying to contact Ostrel.");
  log().debug("Initializing blank breakpoints since Ostrel is unavailable.");
}

std::vector<Breakpoint> NyDebugBottleneck::addThread(std::shared_ptr<DebuggedThread> thread) {
  log().debug("Sending setup messages to thread %d (%s)", thread->id, thread->name);
  Lock lock(mutex_);
  threads_.push_back(std::move(thread));
  while (!breakpoints_ && !hasEnded_ &&
         areInstalled_.waitUntil(mutex_, begin_ + kBreakpointTimeout)) {
  }
  return breakpoints_.value_or(std::vector<Breakpoint>());
}

void NyDebugBottleneck::removeThread(const DebuggedThread& thread) {
  Lock lock(mutex_);
  for (Threads* threads : {&threads_, &halted_, &pausing_})
    std::erase_if(*threads, [&](auto& other) { return other.get() == &thread; });
}

void NyDebugBottleneck::addHalted(std::shared_ptr<DebuggedThread> thread) {
  Lock lock(mutex_);
  std::erase(pausing_, thread);
  if (hasEnded_) return thread->send(&NyDebugLoop::resume);
  halted_.push_back(thread);
  const auto url = url_;
  lock.unlock();
  if (!url || fetch_(*url + "openDebugger?port=" + port_) != "continue") return;
  Lock lockAgain(mutex_);
  if (std::erase(halted_, thread) > 0) thread->send(&NyDebugLoop::resume);
}

void NyDebugBottleneck::removeHalted(const std::shared_ptr<DebuggedThread>& thread) {
  Lock lock(mutex_);
  std::erase(halted_, thread);
}

void NyDebugBottleneck::shutDown() {
  Lock lock(mutex_);
  hasEnded_ = true;
  areInstalled_.notifyAll();
  for (auto& thread : std::exchange(halted_, {})) thread->send(&NyDebugLoop::resume);
}

Outcome NyDebugBottleneck::installBreakpoints(const Value& list) {
  if (!list.isTable()) return Outcome::error("Malformed request: breakpoints table missing");
  std::vector<Breakpoint> breakpoints;
  for (auto [key, record] : list.table()) {
    if (!key.isNumber() || !record.isTable() || !record.table()["lineNumber"].isNumber()) continue;
    setOrClear(breakpoints, breakpointOf(record.table()), true);
  }
  {
    Lock lock(mutex_);
    if (breakpoints_) return Outcome::error("Breakpoints already set.");
  }
  // Before threads stop waiting for the breakpoints, and load scripts.
  setCodeLoading(list.table()["codeLoading"]);
  Lock lock(mutex_);
  breakpoints_ = std::move(breakpoints);
  areInstalled_.notifyAll();
  // Send the breakpoints to threads that stopped waiting for them.
  for (auto& thread : threads_)
    thread->send([list = *breakpoints_](NyDebugLoop& loop) { loop.setBreakpoints(list); });
  return Outcome::data("ok");
}

void NyDebugBottleneck::expectNoBreakpoints() {
  if (installBreakpoints(Table()).isData())
    log().debug("Ostrel did not provide initial breakpoints first, falling back.");
}

bool NyDebugBottleneck::setCodeLoading(const Value& setting) {
  if (setting.isTable())
    for (auto [name, code] : setting.table())
      log().debug("Seeding code loader: %s -> %s", name, code);
  Lock lock(mutex_);
  if (setting.isBoolean()) {
    loadsCode_ = setting.boolean();
  } else if (setting.isTable()) {
    loadsCode_ = knowsAllCode_ = true;
    for (auto [name, code] : setting.table()) {
      if (code.isText()) code_[name.toText()] = code.toText();
      if (code.isBoolean() && code.boolean()) code_[name.toText()] = std::nullopt;
    }
  } else {
    return false;
  }
  return true;
}

std::optional<std::string> NyDebugBottleneck::replacementOf(const std::string& chunkName) {
  Lock lock(mutex_);
  if (!loadsCode_ || !url_) return std::nullopt;
  auto known = code_.find(chunkName);
  if (known == code_.end() && knowsAllCode_) return std::nullopt;
  if (known != code_.end() && known->second) return known->second;
  const std::string url = *url_ + "loadChunk/" + chunkName;
  lock.unlock();
  auto code = fetch_(url);
  Lock lockAgain(mutex_);
  if (code) code_[chunkName] = code;
  return code;
}

std::optional<std::string> NyDebugBottleneck::attachedUrl() {
  Lock lock(mutex_);
  return url_;
}

Table NyDebugBottleneck::setUrl(const std::optional<std::string>& url, bool isKept) {
  {
    Lock lock(mutex_);
    url_ = url;
  }
  if (!isKept) return {{"message", "Debugger URL not updated."}};
  Outcome kept = NyConfiguration::update(
      [&](Configuration& configuration) { configuration.set("ObDebugger", "ostrelUrl", url); });
  if (kept.isData()) return {{"status", true}};
  log().error("Failed to write ObDebugger.ostrelUrl into kernel config: %s", kept.message());
  return {{"status", false}, {"message", kept.message()}};
}

}  // namespace talvo

#include "tools/NyDebugger.h"

#include "core/ModuleRegistry.h"
#include "kernel/NyConfiguration.h"
#include "platform/Files.h"
#include "platform/Randomness.h"
#include "platform/StandardFolders.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

std::string makeToken(Process& process) {
  std::string bytes(32, '\0');
  process.use<Randomness>().fill(std::as_writable_bytes(std::span(bytes)));
  return LkStringUtils::convertToHex(bytes);
}

/// Takes as long for a wrong token as for the right one.
bool isEqual(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  unsigned char difference = 0;
  for (size_t i = 0; i < a.size(); i++) difference |= static_cast<unsigned char>(a[i] ^ b[i]);
  return difference == 0;
}

/// Hands a service on to a process that ends first.
template <class I>
void share(Process& from, Process& to) {
  to.provide<I>(std::shared_ptr<I>(std::shared_ptr<void>(), &from.use<I>()));
}

}  // namespace

std::unique_ptr<NyDebugger> NyDebugger::start(Process& process) {
  const Table settings = NyConfiguration::section("ObDebugger");
  const Value& port = settings["port"];
  if (process.distribution() || port.isAbsent()) return nullptr;
  try {
    if (!port.isNumber() || !(port.number() >= 0 && port.number() <= 65535))
      throw Error("ObDebugger.port is no port: " + port.toText());
    auto debugger = std::make_unique<NyDebugger>(process, static_cast<uint16_t>(port.number()));
    debugger->hub_.breakOnThrow = settings["breakOnThrow"].isTrue();
    return debugger;
  } catch (const Error& error) {
    process.print("The debugger can't start. " + error.message());
    return nullptr;
  }
}

NyDebugger::NyDebugger(Process& process, uint16_t port)
    : process_(process),
      token_(makeToken(process)),
      tokenFile_(process.use<StandardFolders>().paths.at("zorvaAppData") + "/debugger-token"),
      own_({.clock = process.clock(),
            .print = [&process](std::string_view line) { process.print(line); }}) {
  share<Files>(process, own_);
  share<StandardFolders>(process, own_);
  server_ = std::make_unique<HttpServer>(port, [this](HttpRequest request, HttpAnswer answer) {
    receive(std::move(request), std::move(answer));
  });
  keepToken();
  thread_ = std::thread([this] { runHub(); });
  process.setDebugger(this);
  process.modules().addToThreads(
      [this] { Universe::current().state<NyDebugLoop>().begin(hub_, threads_++); });
  process.whenEnding([this] { hub_.post(&NyDebugBottleneck::letAllGo); });
  process.print("Debugger: curl -H \"Authorization: Bearer $(cat '" + tokenFile_ + "')\" " +
                server_->url() + "/listThreads.json");
}

NyDebugger::~NyDebugger() {
  process_.setDebugger(nullptr);
  server_ = nullptr;
  hub_.post([this](NyDebugBottleneck&) { isEnding_ = true; });
  thread_.join();
  try {
    process_.use<Files>().remove(tokenFile_);
  } catch (const Error&) {
    // It is of no use to anybody.
  }
}

void NyDebugger::keepToken() const {
  auto& files = process_.use<Files>();
  if (files.attributes(tokenFile_)) files.remove(tokenFile_);
  auto file = files.makeDraft(tokenFile_.substr(0, tokenFile_.rfind('/')));
  file->keepToUser();
  file->write(token_);
  if (!file->publish(tokenFile_)) throw Error("Somebody else has made " + tokenFile_);
}

void NyDebugger::runHub() {
  Universe universe(own_, "debugger");
  Universe::Entered entered(universe);
  while (!isEnding_) hub_.step();
}

void NyDebugger::receive(HttpRequest request, HttpAnswer answer) {
  const std::string inPath = "/" + token_;
  if (request.url.size() > inPath.size() && request.url[inPath.size()] == '/' &&
      isEqual(std::string_view(request.url).substr(0, inPath.size()), inPath)) {
    request.url.erase(0, inPath.size());
  } else if (!isEqual(request.headers["Authorization"], "Bearer " + token_)) {
    return answer({.status = 401});
  }
  hub_.post([request = std::move(request), answer = std::move(answer)](NyDebugBottleneck& hub) {
    answer(hub.answer(request));
  });
}

void NyDebugger::halt(std::string_view reason) {
  if (hub_.breakOnHalt) Universe::current().state<NyDebugLoop>().halt(reason);
}

void NyDebugger::noteError(std::string_view message) {
  if (hub_.breakOnThrow) Universe::current().state<NyDebugLoop>().halt(message);
}

}  // namespace talvo

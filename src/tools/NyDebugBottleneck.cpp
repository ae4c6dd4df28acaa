/*
 * Answers the developer's HTTP requests and keeps track of which threads run, are about to halt,
 * or are halted. A request for a resource is served directly. For others, the path gives the
 * command and the format, and the body and query give the arguments; the command's record is then
 * written as Lua or JSON. Problems with a command or resource are answered with an error record in
 * the body. Threads move from the pausing list to the halted one, and once the app ends, a thread
 * that halts is released at once.
 */
#include "tools/NyDebugBottleneck.h"

#include <algorithm>

#include "core/Literals.h"
#include "core/LkTableArchiving.h"
#include "kernel/NyTableArchiver.h"
#include "net/HxURI.h"
#include "util/Json.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

/// The value that a body gives the name `s`; absent when it doesn't.
Value readBody(std::string_view body) {
  // The readers shorten `body` as they go, so it has to be empty at the end. A malformed text, or
  // anything left behind the value, makes the whole body count as absent.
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
  // The query's arguments are put on top of the body's, so the query wins where both give a name.
  // A body that isn't a table is dropped here.
  Table arguments = value.isTable() ? value.table().copy() : Table();
  for (const auto& [name, text] : HxURI::parseQueryString(*uri.query))
    if (!text.empty() && text.find('=') == text.npos) arguments.set(name, NyUri::decode(text));
  // Values that are empty or contain a bare "=" were skipped above. That test sees the text before
  // it is decoded.
  return arguments;
}

Table errorRecord(const std::string& text) { return {{"message", "error"}, {"value", text}}; }

/// As JSON has it, where a list can't have fields beside its elements.
Value withPlainLists(const Value& value) {
  if (!value.isTable()) return value;
  const Table table = value.table();
  Table plain;
  // A table with an element 1 counts as a list and loses its named fields: {"a", n = 2} becomes
  // {"a"}. Without an element 1, all fields stay.
  for (auto [key, inner] : table)
    if (table[1].isAbsent() || key.isNumber()) plain.set(key, withPlainLists(inner));
  return plain;
}

std::string encode(const Table& answer, std::string_view format) {
  auto write = [&](const Table& answer) {
    return format == "json" ? Json::to_string(withPlainLists(answer))
                            : "return " + NyTableArchiver(answer);
  };
  try {
    return write(answer);
  } catch (const Error& error) {
    // A value that can't be written in this format raises an Error. The developer then gets its
    // message, in the same format, instead of no answer.
    return write(errorRecord(error.message()));
  }
}

HttpResponse respond(std::string body, std::string_view type) {
  return {.headers = {{"Content-Type", std::string(type)}}, .body = std::move(body)};
}

/// A file among the app's resources, "/resource/help.css" for instance.
HttpResponse resource(std::string_view path) {
  constexpr std::pair<std::string_view, std::string_view> kTypes[] = {
      {"html", "text/html"}, {"js", "text/javascript"}, {"txt", "text/plain"},
      {"css", "text/css"},   {"png", "image/png"},      {"json", "application/json"}};
  constexpr std::string_view kLua = "text/x-lua";
  const std::string name(path.substr(path.find('/', 1) + 1));
  const size_t point = name.rfind('.');
  // This also catches a name without a point, since npos is larger than any position. ".css" and
  // "help." are turned away as well.
  if (point == 0 || point >= name.size() - 1) {
    std::string text = "Missing arguments resource and extension. Got args: ";
    return respond(encode(errorRecord(text.append(path)), "lua"), kLua);
  }
  // A name with a "/" would lead elsewhere.
  auto content =
      name.find('/') == name.npos ? LkPathUtils::getTextResourceContent(name) : std::nullopt;
  if (!content) return respond(encode(errorRecord("Resource not found: " + name), "lua"), kLua);
  // A file with an extension that isn't in the table is sent as Lua text.
  auto type = std::ranges::find(kTypes, std::string_view(name).substr(point + 1),
                                &std::pair<std::string_view, std::string_view>::first);
  return respond(*content, type == std::end(kTypes) ? kLua : type->second);
}

}  // namespace

HttpResponse NyDebugBottleneck::answer(const HttpRequest& request) {
  const NyUri uri(request.url);
  if (uri.path.starts_with("/resource/")) return resource(uri.path);
  // "/listThreads.json" has its point at 12, which gives the path "/listThreads" and the format
  // "json". Without a point the whole path is the command and the format is Lua.
  const size_t point = uri.path.rfind('.');
  const bool hasFormat = point != uri.path.npos && point > 0;
  const std::string path = uri.path.substr(0, point);
  const std::string format = hasFormat ? uri.path.substr(point + 1) : "lua";
  return respond(encode(carryOut(path, argumentsOf(uri, request.body.view())), format),
                 "text/x-lua");
}

void NyDebugBottleneck::addThread(std::shared_ptr<DebuggedThread> thread) {
  threads_.push_back(std::move(thread));
}

void NyDebugBottleneck::removeThread(const DebuggedThread& thread) {
  // A thread can be in several lists at once. One left in any of them would be kept alive and
  // still be sent errands.
  for (Threads* threads : {&threads_, &halted_, &pausing_})
    std::erase_if(*threads, [&](auto& other) { return other.get() == &thread; });
}

void NyDebugBottleneck::addHalted(std::shared_ptr<DebuggedThread> thread) {
  // A thread that halts without having been asked isn't in this list, and then nothing is erased.
  std::erase(pausing_, thread);
  halted_.push_back(std::move(thread));
  if (hasEnded_) letAllGo();
}

void NyDebugBottleneck::letAllGo() {
  hasEnded_ = true;
  // Threads that are still on their way to a halt aren't sent anything here. `addHalted` releases
  // them when they arrive, because `hasEnded_` stays set.
  for (auto& thread : std::exchange(halted_, {})) thread->send(&NyDebugLoop::goOn);
}

}  // namespace talvo

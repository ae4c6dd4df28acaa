/*
 * Carries HTTP requests to the parts of the service and turns their refusals and failures into
 * responses. `handler` brings requests from other threads to `serve`, which applies faults, keeps
 * a record and hands the request to `answer`. There, one `storage.change` spans the whole of
 * `dispatch`: it finds the user, looks up the route, checks access to the catalog and then calls
 * the route's handler. The helpers for tests reach the same parts directly, without a request.
 * `onClose` takes the parts away, and from then on `answer` gives 503.
 */
#include "service/Service.h"

#include <strings.h>

#include "core/HxTimer.h"
#include "core/Inbox.h"
#include "core/LkLogging.h"
#include "kernel/NyUri.h"
#include "service/Albums.h"
#include "service/Assets.h"
#include "service/Binaries.h"
#include "service/Sharing.h"
#include "service/Uploads.h"

namespace talvo::cloud {

struct Service::Parts {
  explicit Parts(const Options& options)
      : url(options.url),
        identityUrl(options.identityUrl.empty() ? url + "/identity" : options.identityUrl),
        storage(options.folder),
        accounts(storage, url, options.accounts, routes),
        identity(storage, accounts, options.clients, identityUrl, routes),
        documents(storage, url, options.pageSize, routes),
        catalogs(storage, accounts, documents, url, options.accounts.usersPerCatalog, routes),
        assets(storage, catalogs, documents, routes),
        binaries(storage, accounts, catalogs, documents, url, routes),
        uploads(storage, binaries, url, routes),
        albums(documents, routes),
        sharing(accounts, catalogs, documents, routes) {}

  HttpResponse dispatch(Exchange& exchange) {
    // A request below /v1.0/ without a valid token or ticket ends here with 401, before its route
    // is looked up. Other paths reach their handler without a user.
    if (exchange.path.starts_with("/v1.0/")) exchange.user = userOf(exchange);
    const Routes::Route& route = routes.find(exchange);
    // The address of a comment in a space doesn't contain the catalog.
    if (exchange.ids.contains("space") && !exchange.ids.contains("catalog"))
      exchange.ids["catalog"] = catalogs.findBySpace(exchange.id("space"), exchange.user);
    // The levels of access are ordered, and those above `signedIn` concern a catalog. Its id must
    // be in `ids` by now, either from the address or from the lookup by space above.
    if (route.access > Access::signedIn)
      catalogs.check(exchange.id("catalog"), exchange.user, route.access);
    return route.handler(exchange);
  }

  /// Returns the user who sends the request. Raises a Refusal if it has no valid token or ticket.
  std::string userOf(const Exchange& exchange) {
    constexpr std::string_view kBearer = "Bearer ";
    std::string_view authorization = exchange.request.headers["Authorization"];
    std::string ticket = exchange.query("ticket");
    std::optional<std::string> user;
    // A Bearer header takes precedence: if its token isn't found, the ticket isn't tried. A ticket
    // counts only for GET, and is looked up together with the path.
    if (authorization.starts_with(kBearer)) {
      user = accounts.findByToken(authorization.substr(kBearer.size()));
    } else if (!ticket.empty() && exchange.request.method == "GET") {
      user = accounts.findByTicket(ticket, exchange.path);
    }
    if (!user) throw Refusal(401);
    return *user;
  }

  std::string url;  // the parts refer to these two
  std::string identityUrl;
  Log& log = LkLogging::log("cloud::Service");
  // `routes` and `storage` stand before the parts that are built with them. Members are built in
  // the order of declaration and destroyed in reverse, so these two outlive the parts.
  Routes routes;
  Storage storage;
  Accounts accounts;
  Identity identity;
  Documents documents;
  Catalogs catalogs;
  Assets assets;
  Binaries binaries;
  Uploads uploads;
  Albums albums;
  Sharing sharing;
};

Service::Service(const Options& options)
    : client_(options.clients.empty() ? "" : options.clients[0].id),
      recordedRequests_(options.recordedRequests),
      parts_(std::make_unique<Parts>(options)) {
  HxCloseSupport::mustCloseAtThreadTermination(this);
}

// Defined here because `Parts` is incomplete in the header, and the `unique_ptr` needs the
// complete type to delete it.
Service::~Service() = default;

// Assigns to the strings in place, because the parts refer to them. This also replaces an
// `identityUrl` that was given in the options.
void Service::setUrl(const std::string& url) {
  parts_->url = url;
  parts_->identityUrl = url + "/identity";
}

// Destroys the storage along with the parts, although others may still hold a reference to the
// service.
void Service::onClose() { parts_ = nullptr; }

HttpResponse Service::answer(const HttpRequest& request) {
  if (!parts_) return emptyAnswer(503);
  try {
    Exchange exchange(request);
    // The response gets out only after `change` has returned, so a client hears of success when
    // the change is through.
    HttpResponse response = parts_->storage.change([&] { return parts_->dispatch(exchange); });
    // The body is dropped after the handler has run, so status and headers stay as the handler set
    // them.
    if (request.method == "HEAD") response.body = {};
    return response;
  } catch (const Refusal& refusal) {
    HttpResponse response = refusal.response();
    // Clients replace this client id by their own.
    if (refusal.status == 401)
      response.headers.add("WWW-Authenticate", "Bearer auth_url=\"" + parts_->identityUrl +
                                                   "/authorize?client_id=SpindaraTest1\"");
    return response;
  } catch (const std::exception& error) {
    // The error's text goes to the log only. The client gets a bare 503.
    parts_->log.error("%s failed: %s", request.method, error.what());
    return emptyAnswer(503);
  }
}

// The order of the steps matters. A lost request isn't carried out, and is recorded with status 0.
// A fault's own answer replaces carrying out the request. The response is recorded after `spoil`
// but before it can be lost, so the record has a status even where the client hears nothing.
void Service::serve(const HttpRequest& request, const HttpAnswer& answer) {
  std::string path = NyUri(request.url).rawPath;
  Fault fault = faults_.next(request.method, path).value_or(Fault());
  if (fault.losesRequest) return record(request, path, 0);
  HttpResponse response = fault.answer ? *fault.answer : this->answer(request);
  if (fault.spoil) fault.spoil(response);
  record(request, path, response.status);
  if (fault.losesAnswer) return;
  if (fault.delay == 0) return answer(std::move(response));
  // The timer's function holds copies, because both references may be gone when the delay is over.
  HxTimer::afterDelayDo(fault.delay, [answer, response] { answer(response); });
}

HttpHandler Service::handler() {
  struct Asked {
    HttpRequest request;
    HttpAnswer answer;
  };
  // The receiving function holds the `Ref` that keeps the service alive. The function returned
  // below holds just the sender, so other threads don't touch the service itself.
  Inbox<Asked> inbox("cloud::Service", [self = Ref<Service>(this)](const Asked& asked) {
    self->serve(asked.request, asked.answer);
  });
  return [send = inbox.sender()](HttpRequest request, HttpAnswer answer) {
    send({std::move(request), std::move(answer)});
  };
}

// For tests.

void Service::record(const HttpRequest& request, std::string_view path, int status) {
  constexpr size_t kLargestBody = 4096;
  bool isPlain = path.starts_with("/v1.0/catalogs");
  HttpRequest recorded{.method = request.method,
                       .url = isPlain ? request.url : std::string(path),
                       .headers = {},
                       .body = {}};
  // Names of HTTP headers don't depend on case, so "authorization" must be left out too.
  for (auto& [name, value] : request.headers)
    if (strcasecmp(name.c_str(), "Authorization") != 0) recorded.headers.add(name, value);
  // A larger body is left out as a whole, not cut: 4096 bytes are kept, 4097 are not.
  if (isPlain && request.body.view().size() <= kLargestBody) recorded.body = request.body;
  served_.push_back({std::move(recorded), status});
  // With a limit of 0, the entry just added is removed again.
  if (served_.size() > recordedRequests_) served_.pop_front();
}

HttpRequest User::request(std::string method, std::string url, std::string body,
                          HttpHeaders headers) const {
  headers.add("Authorization", "Bearer " + accessToken);
  if (body.starts_with('{')) headers.add("Content-Type", "application/json");
  return {.method = std::move(method),
          .url = std::move(url),
          .headers = std::move(headers),
          .body = std::move(body)};
}

User Service::signUp(std::string_view email, std::string_view password, std::string_view firstName,
                     std::string_view lastName) {
  return parts_->storage.change([&] {
    std::string id = parts_->accounts.signUp(email, password, firstName, lastName);
    Accounts::Tokens tokens = parts_->accounts.beginSession(id, client_);
    return User{.id = id, .accessToken = tokens.access, .refreshToken = tokens.refresh};
  });
}

Table Service::contentsOf(std::string_view catalog) {
  Table contents;
  for (const Document& document : parts_->documents.all(catalog)) {
    // Works on a copy, so that the fields set below don't end up in the document itself.
    Table fields = document.value.copy();
    fields.set("type", document.type);
    fields.set("links", {});
    if (document.type == "asset") fields.set("files", parts_->binaries.filesOf(document));
    contents.set(document.id, fields);
  }
  return contents;
}

void Service::changeLink(std::string_view catalog, std::string_view asset,
                         std::string_view relation, const Table& fields) {
  parts_->storage.change([&] {
    Document document = parts_->documents.get(catalog, asset, "asset");
    // For "/rels/master" and `{invalid = true}` the change is `{links = {["/rels/master"] =
    // {invalid = true}}}`. Reading and changing the document share one storage change.
    parts_->documents.change(document, Table{{"links", Table{{relation, fields}}}});
  });
}

}  // namespace talvo::cloud

// Modules with which scripts use threads, promises, events and behaviours. The headers in reactive/
// and runtime/ describe their functions.

#include "core/HxUnknown.h"
#include "core/LkLogging.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxLocalizationUtils.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/HxIdle_promises.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/HxCapabilities.h"
#include "runtime/HxReachability.h"
#include "runtime/diagnostics/HxLeakCheck.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxWorkerThread.h"
#include "tools/ToolsModules.h"
#include "tools/script/ScriptMethods.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

// Workers.

/// Returns the values of a list, or `given` itself if it isn't a list. A list with its length in
/// the field `n` can have absent values.
Values valuesOf(const Value& given) {
  // An absent argument gives no values at all, not one absent value. A request table without
  // `arguments` therefore sends none.
  if (given.isAbsent()) return {};
  if (!given.isTable()) return {given};
  const Table list = given.table();
  // The field `n` comes before the length of the list, because a length can't be relied on where
  // values are absent. For {n = 3, 7, nil, 9} the count is 3, and the second value is absent.
  const size_t count =
      list["n"].isNumber() ? static_cast<size_t>(list["n"].number()) : list.length();
  Values values;
  // Lists of scripts start at 1, so the last index is `count` itself. A count of 0 leaves the
  // result empty.
  for (size_t i = 1; i <= count; i++) values.push(list[i]);
  return values;
}

void addWorker(Module& module) {
  using Worker = Ref<HxWorkerThread>;
  // `argument` is one value. A script that has more to hand over at the start must put it in a
  // table.
  method(module, "make", [](std::string_view initModule, Value argument) {
    return make<HxWorkerThread>(initModule, argument);
  });
  method(module, "threadIsReadyP", &HxWorkerThread::threadIsReadyP);
  method(module, "requestP", [](Worker worker, std::string_view message, Args values) {
    return worker->requestP(message, Values(values));
  });
  method(module, "requestE", [](Worker worker, std::string_view message, Args values) {
    return worker->requestE(message, Values(values));
  });
  // worker:requestB("counterE", 4, 7), or with an initial value:
  method(module, "requestB", [](Worker worker, Value message, Args values) {
    // With a text, all further arguments go with the request and there is no initial value:
    // requestB("counterE", 4, 7) sends 4 and 7. With a table, the fields `message`, `arguments`
    // and `startingValue` are read instead, and further arguments are ignored. Both lists go
    // through valuesOf(), so startingValue = 0 works as well as startingValue = {0}.
    if (!message.isTable()) return worker->requestB(message.text(), Values(values));
    const Table request = message.table();
    return worker->requestB(request["message"].text(), valuesOf(request["arguments"]),
                            valuesOf(request["startingValue"]));
  });
  // valuesOf() reads this table as a list of one absent value, because its `n` is 1. With
  // startingValue = kNilValue a behaviour thus starts with nil, while leaving out the field gives
  // it no initial value.
  module.value = Table{{"kNilValue", Table{{"n", 1}}}};
  method(module, "close", &Closeable::close);
}

/// Converts the results of a script's function to the answer to a request. The function can't wait,
/// but it can return a promise or an event.
Answer answerOf(const Values& results) {
  if (results.empty()) return {};
  // Only the first result is checked for a promise or a node. If it is one, it becomes the whole
  // answer and the results after it are dropped. Otherwise all results are kept, in their order,
  // under the status "data".
  if (auto* promise = results[0].as<LkPromise>()) return AnyPromise(promise);
  if (auto* node = results[0].as<Node>()) return Event(node);
  return Outcome("data", results);
}

/// Adds the functions with which the script of a worker registers its message handlers.
void addDispatcher(Module& module) {
  using namespace HxRequestDispatcher;
  // The two functions differ only in `cancelable`. The inner lambda captures it by value, because
  // scripts call that lambda after `add` has returned.
  auto add = [&](const char* name, Cancelable cancelable) {
    method(module, name, [cancelable](std::string_view message, Function handler) {
      // The handler is wrapped so that whatever it returns passes through answerOf(). That is how
      // a handler can answer with plain values, a promise or an event.
      onMessageDo(
          {message, [handler](Args values) { return answerOf(handler(values)); }, cancelable});
    });
  };
  add("onMessage", Cancelable::yes);
  add("onMessageNoCancel", Cancelable::no);
  // The object is returned so that a script can make it, mark it for closing and keep it in one
  // expression.
  method(module, "deferredClose", [](Ref<Closeable> object) {
    deferredClose(object);
    return object;
  });
  method(module, "getInstalledMessages", [] {
    Table names;
    for (const std::string& name : getInstalledMessages()) names.append(name);
    return names;
  });
}

// Promises and nodes.

void addPromises(Module& module) {
  // Returns a promise and the function that settles it, with a status and values. Without
  // arguments, the function cancels the promise.
  method(module, "promiseP", [] {
    // The promise and its resolver are a pair: the script gets the promise itself, but reaches the
    // resolver only through the function that is returned as the second result.
    auto [promise, resolver] = LkPromises::promiseP();
    return Values{promise, Function([resolver](Args outcome) {
                    // The first argument is the status and the rest are the values: settle("data",
                    // 4, 7) resolves the promise with the status "data" and the values 4 and 7.
                    // The check for no arguments must come first, because outcome[0] is read only
                    // if there is one.
                    resolver->resolve(outcome.empty()
                                          ? Outcome::canceled()
                                          : Outcome(outcome[0].text(), outcome.from(1)));
                  })};
  });
  method(module, "resolvedPromiseP", [](std::string_view status, Args values) {
    return LkPromises::resolvedPromiseP(Outcome(status, values));
  });
  method(module, "canceledPromiseP", LkPromises::canceledPromiseP);
  method(module, "isPromise", LkPromises::isPromise);
  // Shared by allP and mapArrayP. The results of the script's function go through argTupleP() for
  // each element, and the limit is 1 if the script gives none. `runOver` has a parameter of type
  // auto, since the type of the lambda made here has no name.
  auto add = [&](const char* name, auto runOver) {
    method(module, name, [runOver](Function fn, Value list, std::optional<double> limit) {
      return runOver([fn](Value element) { return LkPromises::argTupleP(fn(element)); }, list,
                     limit.value_or(1));
    });
  };
  add("allP", [](auto fn, const Value& list, double limit) {
    return LkPromises::allP(std::move(fn), list, limit);
  });
  add("mapArrayP", [](auto fn, const Value& list, double limit) {
    return LkPromises::mapArrayP(std::move(fn), list, limit);
  });
}

// These functions take the promise as their first argument, so scripts can call them as methods.
// The functions that make promises are in addPromises().
void addPromiseMethods(Module& module) {
  // The map function gets the status in front of the values, so it sees every outcome that mapP()
  // passes on. In mapDataP below it gets the data alone.
  method(module, "mapP", [](AnyPromise promise, Function map) {
    return promise->mapP([map](Args statusAndValues) { return map(statusAndValues); });
  });
  method(module, "mapDataP", [](AnyPromise promise, Function map) {
    return promise->mapDataP_new([map](Args data) { return map(data); });
  });
  // What the observer returns is dropped; only mapP and mapDataP use the results of their
  // function.
  method(module, "observeP", [](AnyPromise promise, Function observer) {
    return promise->observeP([observer](Args statusAndValues) { observer(statusAndValues); });
  });
  method(module, "runUntilDone", [](AnyPromise promise) { promise->runUntilDone(); });
  method(module, "isResolved", [](AnyPromise promise) { return promise->isResolved(); });
}

// The type of the first parameter tells which nodes a function is for: `post` and `postError` take
// a source event, `set` and `setError` a variable behaviour, and the rest a more general type.
void addNodes(Module& module) {
  method(module, "sourceE", LkReactive::sourceE);
  // Args collects all arguments, so one behaviour can hold several values at a time.
  method(module, "variableB", [](Args values) { return LkReactive::variableB(values); });
  method(module, "constantB", [](Args values) { return LkReactive::constantB(values); });

  method(module, "post", [](SourceEvent node, Args values) { node->post(values); });
  method(module, "postError", [](SourceEvent node, Value message) { node->postError(message); });
  method(module, "set", [](VariableBehavior node, Args values) { node->set(values); });
  method(module, "setError", [](VariableBehavior node, Value message) { node->setError(message); });

  // In spite of its singular name, this returns everything that valuesNow() gives, so a script can
  // get several results.
  method(module, "valueNow", [](AnyBehavior node) { return node->valuesNow(); });
  method(module, "mapB", [](AnyBehavior node, Function map) { return node->mapB(map); });
  method(module, "onDataB",
         [](AnyBehavior node, Function callback) { return node->onDataB(callback); });
  method(module, "mapE", [](Event node, Function map) { return node->mapE(map); });
  method(module, "onDataE", [](Event node, Function callback) { return node->onDataE(callback); });
  method(module, "onErrorE",
         [](Event node, Function callback) { return node->onErrorE(callback); });
  method(module, "onDoneE", [](Event node, Function callback) { return node->onDoneE(callback); });
  method(module, "close", [](Event node) { node->close(); });
}

/// Makes each field of the unknown value unknown too.
void addUnknownMembers(Module& module) {
  // Lua calls `__index` for a field that a value lacks. A text key returns the same unknown value,
  // so unknown.a.b is unknown at any depth. Other keys give an absent value, so a loop over
  // unknown[1], unknown[2] and so on ends at once.
  method(module, "__index",
         [](Value unknown, Value key) { return key.isText() ? unknown : Value(); });
}

// Later.

void addIdle(Module& module) {
  // Takes a plain function pointer, so the three functions must keep the same signature. The
  // script's function is called without arguments and its results are dropped.
  auto add = [&](const char* name, void (*defer)(std::function<void()>)) {
    method(module, name, [defer](Function work) { defer([work] { work(); }); });
  };
  add("onIdleDo", HxIdle::onIdleDo);
  add("doLater", HxIdle::doLater);
  add("doASAP", HxIdle::doASAP);
  method(module, "onIdleP", HxIdle::onIdleP);
  method(module, "laterP", HxIdle::laterP);
  method(module, "asapP", HxIdle::asapP);
}

void addTimer(Module& module) {
  method(module, "afterDelayP", HxTimer::afterDelayP);
  // Returns nothing, so a script gets no handle for the pending work. afterDelayP gives it a
  // promise instead.
  method(module, "afterDelayDo",
         [](double seconds, Function work) { HxTimer::afterDelayDo(seconds, [work] { work(); }); });
}

// For developers.

/// Scripts set the level of a log with LkLogging.log("HxRequestDispatcher"):setLevel("DEBUG"). This
/// holds for the thread that runs the script.
void addLogs(Module& module) {
  method(module, "log", [](std::string_view name) {
    // The lambdas below capture this reference and run long after this function has returned. They
    // hold the log itself, not the local name, so the log must live as long as the handle.
    Log& log = LkLogging::log(name);
    // Scripts call this with a colon, which passes the handle first. It is returned so that calls
    // can be chained.
    Table handle{{"setLevel", Function([&log](Table handle, std::string_view level) {
                    log.setLevel(level);
                    return handle;
                  })}};
    using enum Log::Level;
    // Adds one function for each level, named after the level in lower case. The level is captured
    // by value, as the loop variable changes. The unnamed Table is the handle that a call with a
    // colon passes; with a dot, the message would land in its place.
    for (Log::Level level : {DEBUG, INFO, WARN, ERROR, FATAL})
      handle.set(LkStringUtils::lower(LkLogging::nameOf(level)),
                 Function([&log, level](Table, Value message) { log.log(level, message); }));
    return handle;
  });
}

void addCapabilities(Module& module) {
  method(module, "setCapability", HxCapabilities::setCapability);
  method(module, "getCapability", HxCapabilities::getCapability);
  method(module, "addFilter", HxCapabilities::addFilter);
  // The first argument names the filter, and only the values after it are handed on.
  method(module, "callFilters", [](std::string_view filterName, Args values) {
    return HxCapabilities::callFilters(filterName, Values(values));
  });
}

/// Adds flags such as HxPlatformInfo.isTablet, and functions such as HxPlatformInfo.getOS().
void addPlatform(Module& module) {
  Table flags;
  // The facts are read once, when the module is filled. A name that starts with "get" becomes a
  // function that returns its fact, and any other name becomes a field. The functions therefore
  // keep returning what was read here.
  for (auto [name, fact] : HxPlatformInfo::current().toTable()) {
    if (name.text().starts_with("get")) {
      method(module, name.toText().c_str(), [fact] { return fact; });
    } else {
      flags.set(name, fact);
    }
  }
  module.value = flags;
}

void addLocalization(Module& module) {
  // `get` is a pointer to a member function, so std::invoke needs an object. It is looked up at
  // each call, through the universe that is current then, and not when the module is filled.
  auto add = [&](const char* name, auto get) {
    method(module, name, [get] {
      return std::invoke(get, Universe::current().process().platform<HxLocalizationUtils>());
    });
  };
  add("getLanguageCode", &HxLocalizationUtils::getLanguageCode);
  add("getRegionCode", &HxLocalizationUtils::getRegionCode);
  add("getLocaleId", &HxLocalizationUtils::getLocaleId);
}

void addLeakCheck(Module& module) {
  method(module, "begin", HxLeakCheck::begin);
  // Without options, an empty table is passed on, so the callee gets a table in either case.
  method(module, "dumpThisUniverseWithOptions", [](std::optional<Table> options) {
    return HxLeakCheck::dumpThisUniverseWithOptions(options.value_or(Table()));
  });
}

}  // namespace

// The functions that fill the modules are passed on here, not called. The names are those by which
// scripts ask for the modules, so a changed name breaks the scripts that use it. LkPromises makes
// promises, while LkPromise holds the methods of a promise.
void ToolsModules::addThreadsTo(ModuleRegistry& registry) {
  registry.add("HxCapabilities", addCapabilities);
  registry.add("HxCurrentThread", [](Module& module) {
    method(module, "DEBUG_getThreadName", HxCurrentThread::DEBUG_getThreadName);
  });
  registry.add("HxIdle", addIdle);
  registry.add("HxLeakCheck", addLeakCheck);
  registry.add("HxLocalizationUtils", addLocalization);
  registry.add("HxPlatformInfo", addPlatform);
  registry.add("HxReachability", [](Module& module) {
    method(module, "hostIsReachableB", HxReachability::hostIsReachableB);
    method(module, "hasCellularDataCapability", HxReachability::hasCellularDataCapability);
  });
  registry.add("HxRequestDispatcher", addDispatcher);
  registry.add("HxTimer", addTimer);
  registry.add("HxUnknown", [](Module& module) {
    method(module, "value", HxUnknown::value);
    method(module, "isUnknown", HxUnknown::isUnknown);
    method(module, "isKnown", HxUnknown::isKnown);
  });
  // The members of the unknown value are registered under a name of their own, apart from the
  // functions of HxUnknown.
  registry.add("HxUnknown.value", addUnknownMembers);
  registry.add("HxWorkerThread", addWorker);
  registry.add("LkLogging", addLogs);
  registry.add("LkPromise", addPromiseMethods);
  registry.add("LkPromises", addPromises);
  registry.add("LkReactive", addNodes);
}

}  // namespace talvo

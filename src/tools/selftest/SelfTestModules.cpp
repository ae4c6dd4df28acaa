/*
 * Makes native self-test classes callable from Lua by registering a named module for each. addTo
 * gives the registry a function for each name, which fills the module with methods: directly where
 * a signature suits scripts, otherwise through a lambda that supplies defaults or unpacks an
 * options table. A script gets an object from a module's make and passes it back as the first
 * argument of the module's other functions. The test object is the link between several of them,
 * since the makers of step-wise cases and the metrics take it as an argument.
 */
#include "tools/selftest/SelfTestModules.h"

#include "indexstore/HxIndexStoreImp.h"
#include "tools/script/ScriptMethods.h"
#include "tools/selftest/HxAsyncTestCase.h"
#include "tools/selftest/HxLuaTestLoader.h"
#include "tools/selftest/HxLuaTestRunner.h"
#include "tools/selftest/HxTestMetrics.h"
#include "tools/selftest/HxZuCatalogTestSession.h"
#include "tools/selftest/WinRTProjectTest.h"
#include "tools/selftest/ZuCatalogTestUtils.h"
#include "transfers/slots/HxZuBinaryUploadUtils.h"
#include "transfers/slots/HxZuSyncStatus.h"

namespace talvo {

namespace {

// Is the timeout of both HxAsyncTestCase and LkReactiveTestCase when a script leaves that argument
// out. An explicit value, even 0, replaces it.
constexpr double kSecondsForSteps = 2;

void addTestObject(Module& module) {
  using Test = LkLuaTestCase;
  method(module, "log", &Test::log);
  method(module, "waitForTestToFinish", &Test::waitForTestToFinish);
  method(module, "notifyTestDidSucceed", &Test::notifyTestDidSucceed);
  // A script may fail a test without a message, and the default then keeps the failure from being
  // reported without a text. An empty text that a script does pass is handed on unchanged.
  method(module, "notifyTestDidFail", [](Ref<Test> test, std::optional<std::string> message) {
    test->notifyTestDidFail(message.value_or("The test gave no reason"));
  });
  method(module, "expectFailure", &Test::expectFailure);
  method(module, "testName", [](Ref<Test> test) { return test->testName(); });
  method(module, "luaClassName", [](Ref<Test> test) { return test->luaClassName(); });
}

void addSteps(Module& module) {
  using Case = HxAsyncTestCase;
  method(module, "make", [](Ref<LkLuaTestCase> test, std::optional<double> timeout) {
    return make<Case>(test, timeout.value_or(kSecondsForSteps));
  });
  method(module, "waitFor", &Case::waitFor);
  method(module, "onDataE", &Case::onDataE);
  method(module, "whenResolvedDo", &Case::whenResolvedDo);
  method(module, "continueWhenValueMatches", &Case::continueWhenValueMatches);
  method(module, "continueWhenValueMatchesFunction", &Case::continueWhenValueMatchesFunction);
  method(module, "continueWhenValueMatchesError", &Case::continueWhenValueMatchesError);
  method(module, "verbose", &Case::verbose);
}

void addRunner(Module& module) {
  using Runner = HxLuaTestRunner;
  // A missing coverage argument reaches the runner as std::nullopt, so the runner can tell it from
  // an empty text.
  method(module, "make", [](std::string_view testModule, std::optional<std::string> coverage) {
    return make<Runner>(testModule, coverage);
  });
  method(module, "listTests", &Runner::listTests);
  method(module, "setUp", &Runner::setUp);
  method(module, "runTest", &Runner::runTest);
  method(module, "tearDown", &Runner::tearDown);
  method(module, "close", &Closeable::close);
}

void addMetrics(Module& module) {
  // The native function takes the test itself, while scripts hold a Ref to it, hence the lambda
  // that dereferences it.
  method(module, "populateTestMetrics",
         [](Ref<LkLuaTestCase> test) { return HxTestMetrics::populateTestMetrics(*test); });
  method(module, "writeTestMetrics", orFail(HxTestMetrics::writeTestMetrics));
}

// Libraries.

/// Reads the options of a sync, such as {suppressAlbumAssetUploads = true}.
HxZuSyncPeer::Options peerOptions(const std::optional<Table>& given) {
  // The check for a table has to come first, because an empty optional must not be dereferenced. A
  // script that passes no options gets false.
  return {.suppressAlbumAssetUploads = given && (*given)["suppressAlbumAssetUploads"].isTrue()};
}

void addSession(Module& module) {
  using Session = HxZuCatalogTestSession;
  method(module, "make", [] { return make<Session>(); });
  method(module, "setTestName", &Session::setTestName);
  method(module, "zuUserIdP", &Session::zuUserIdP);
  method(module, "catalogP", &Session::catalogP);
  method(module, "releaseTestUserP", &Session::releaseTestUserP);
  method(module, "catalogWithThreePhotosP", &Session::catalogWithThreePhotosP);
  method(module, "fakePhotoIdsByCaptureDate",
         [](Ref<Session> session) { return session->fakePhotoIdsByCaptureDate(); });
  method(module, "docStore", [](Ref<Session> session) { return session->docStore(); });
  // Both agent functions read their options through peerOptions, so a new option has to be added
  // there to work in both.
  method(module, "zuSyncAgentP", [](Ref<Session> session, std::optional<Table> options) {
    return session->zuSyncAgentP(peerOptions(options));
  });
  method(module, "zuSyncAgentWithMetadataSyncCompletedP",
         [](Ref<Session> session, std::optional<Table> options) {
           return session->zuSyncAgentWithMetadataSyncCompletedP(peerOptions(options));
         });
  method(module, "close", &Closeable::close);
}

// Both generators write into the same schema object, so a store made from it has the definitions
// for uploads and for the sync status side by side.
HxIndexStoreSchema syncStatusSchema() {
  HxIndexStoreSchema schema;
  HxZuBinaryUploadUtils::generateIndexSchema(schema);
  HxZuSyncStatus::generateIndexSchema(schema);
  return schema;
}

}  // namespace

// The names given here are those that scripts load the modules by, so a changed name breaks the
// scripts that use it.
void SelfTestModules::addTo(ModuleRegistry& registry) {
  HxLuaTestLoader::addTo(registry);
  registry.add("LkLuaTestCase", addTestObject);
  registry.add("HxAsyncTestCase", addSteps);
  registry.add("LkReactiveTestCase", [](Module& module) {
    // Takes the same arguments as the make of HxAsyncTestCase, but returns the result of calling
    // LkReactiveTestCase directly rather than a Ref from make.
    method(module, "make", [](Ref<LkLuaTestCase> test, std::optional<double> timeout) {
      return LkReactiveTestCase(test, timeout.value_or(kSecondsForSteps));
    });
  });
  registry.add("HxLuaTestRunner", addRunner);
  registry.add("HxTestMetrics", addMetrics);
  registry.add("HxZuCatalogTestSession", addSession);
  // Passes the function rather than a finished schema, which leaves it to addDefinition when the
  // schema is built.
  HxIndexStoreImp::addDefinition(registry, "SyncStatusTestIndexDefinitions", syncStatusSchema);
  registry.add("ZuCatalogTestUtils", [](Module& module) {
    // Scripts hold the catalog service, whereas the import works on the catalog behind it, so it
    // is unwrapped here. AnyPromise turns the typed result into one that scripts can wait for.
    method(module, "importPhotosP", [](Ref<ZuCatalogService> library, Value photos) {
      return AnyPromise(ZuCatalogTestUtils::importPhotosP(*library->shared(), photos));
    });
    method(module, "makeWorkerThreadMock", ZuCatalogTestUtils::makeWorkerThreadMock);
  });
  WinRTProjectTest::addTo(registry);
  // Sets the module's value to a plain text instead of adding methods, so scripts that load it get
  // a string and no table.
  registry.add("sample", [](Module& module) { module.value = "Hello, world!"; });
}

}  // namespace talvo

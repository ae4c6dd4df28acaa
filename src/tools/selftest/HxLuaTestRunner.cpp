#include "tools/selftest/HxLuaTestRunner.h"

#include "tools/selftest/HxLuaTestLoader.h"

namespace talvo {

HxLuaTestRunner::HxLuaTestRunner(std::string_view testModule,
                                 std::optional<std::string> coverageFolder)
    : coverageFolder_(std::move(coverageFolder)),
      worker_(make<HxWorkerThread>(HxLuaTestLoader::kWorker, testModule)) {}

Promise<Table> HxLuaTestRunner::listTests() {
  return worker_->requestP(HxLuaTestLoader::listTests());
}

Promise<void> HxLuaTestRunner::setUp() { return worker_->requestP(HxLuaTestLoader::setUp()); }

Promise<std::string> HxLuaTestRunner::runTest(std::string_view test) {
  return worker_->requestP(HxLuaTestLoader::runTest(test, coverageFolder_));
}

Promise<void> HxLuaTestRunner::tearDown() {
  return worker_->requestP(HxLuaTestLoader::tearDown(coverageFolder_));
}

}  // namespace talvo

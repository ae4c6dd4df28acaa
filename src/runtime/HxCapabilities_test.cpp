#include "runtime/HxCapabilities.h"

#include "core/ModuleRegistry.h"
#include "core/Outcome.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace HxCapabilities;

struct HxCapabilitiesTest : sim::Simulated {};

TEST_F(HxCapabilitiesTest, AllThreadsShareTheSwitches) {
  setCapability("client id", "abc");
  std::optional<std::string> seen;
  device.start(
      "worker",
      [&] {
        seen = getCapability("client id");
        setCapability("client id", std::nullopt);
        Universe::current().requestEnd();
      },
      nullptr);
  world.runUntilQuiet();
  EXPECT_EQ(seen, "abc");
  EXPECT_EQ(getCapability("client id"), std::nullopt);
  EXPECT_THROW(setCapability("name", ""), Error);
  EXPECT_THROW(setCapability("", "value"), Error);
  EXPECT_THROW(getCapability(""), Error);
}

TEST_F(HxCapabilitiesTest, FiltersPassValuesOn) {
  int a = 0, b = 0;
  device.process().modules().add("Filters", [&](Module& module) {
    module.functions.emplace(
        "A", Function([&a](double first, std::optional<double> second) {
          a++;
          return Values{10 + first, second ? Value(*second + 20) : Value(), 40};
        }));
    module.functions.emplace("B", Function([&b](Value first, Value second) {
                               b++;
                               return Values{first, second};
                             }));
  });
  auto call = [](Values values) {
    return Outcome("data", callFilters("numbers", values)).toText();
  };
  EXPECT_EQ(call({}), "data");
  addFilter("numbers", "client 1", "Filters.A");
  addFilter("numbers", "client 1", "Filters.B");
  addFilter("numbers", "client 2", "Filters.A");
  addFilter("numbers", "client 3", "Filters.A");
  addFilter("numbers", "client 4", "Filters.B");
  addFilter("numbers", "client 1", "Filters.A");  // in its old place, before B cuts the third value
  EXPECT_EQ(call({42, {}, true}), "data, 72, nil");
  EXPECT_EQ(a, 3);
  EXPECT_EQ(b, 1);

  for (const char* selector : {"MissingNamespaceKey", "Module.", ".function"})
    EXPECT_THROW(addFilter("numbers", "some+id", selector), Error);
  for (const char* client : {"client 1", "client 2", "client 3", "client 4"})
    addFilter("numbers", client, std::nullopt);
  EXPECT_EQ(call({"testvalue"}), "data, testvalue");
  EXPECT_EQ(a, 3);

  addFilter("numbers", "client", "Filters.unheardOf");
  EXPECT_THROW(callFilters("numbers"), Error);
}

}  // namespace
}  // namespace talvo

#include "util/LkIdGenerator.h"

#include <set>

#include "testing/Simulated.h"

namespace talvo {

class LkIdGeneratorTest : public sim::Simulated {};

TEST_F(LkIdGeneratorTest, MakesUuids) {
  std::set<std::string> ids;
  for (int i = 0; i < 100; i++) {
    ids.insert(LkIdGenerator::uuid());
    ids.insert(LkIdGenerator::uuidInLowercaseHex());
  }
  EXPECT_EQ(ids.size(), 200);
  for (auto& id : ids)
    EXPECT_THAT(id, testing::MatchesRegex("[0-9a-f]{12}4[0-9a-f]{3}[89ab][0-9a-f]{15}"));
}

TEST_F(LkIdGeneratorTest, CountsForAllThreads) {
  auto first = LkIdGenerator::localCounter();
  Universe other(device.process(), "other");
  uint64_t second;
  {
    Universe::Entered onOther(other);
    second = LkIdGenerator::localCounter();
  }
  EXPECT_GT(second, first);
  EXPECT_GT(LkIdGenerator::localCounter(), second);
}

}  // namespace talvo

#include "core/Usage.h"

#include <gtest/gtest.h>

#include "core/HxArguments_uuid.h"

namespace talvo {
namespace {

TEST(UsageTest, TellsWhatAFunctionTakes) {
  Described<int> resize("resize(width, height, mode, others)", "makes a picture smaller",
                        [](int width, std::optional<int> height, Value, Args others) {
                          return width * height.value_or(1) + static_cast<int>(others.size());
                        });
  EXPECT_EQ(resize.usage.name(), "resize");
  EXPECT_EQ(resize.usage.toText(),
            "resize(width: whole number, [height: whole number], mode, others...)");
  EXPECT_EQ(resize(Values{3, 4, true, "a", "b"}), 14);
  EXPECT_EQ(resize(Value(3)), 3);
  EXPECT_EQ(resize.usage.misfitOf(Values{3}), "");
  EXPECT_EQ(resize.usage.misfitOf({}), resize.usage.toText() + ": width is missing");
  EXPECT_EQ(resize.usage.misfitOf(Values{3, "4"}), resize.usage.toText() + ": height is a string");
  EXPECT_EQ(resize.usage.misfitOf(Values{3.5}), resize.usage.toText() + ": width is 3.5");
  Described<int> open("open(id)", "opens an album", [](std::optional<Uuid>) { return 1; });
  EXPECT_EQ(open.usage.misfitOf(Values{"Norway"}),
            "open([id: uuid]): id isn't 32 lower-case hexadecimal digits");
  EXPECT_EQ(Described<int>("count", "counts", [] { return 1; }).usage.toText(), "count()");
}

}  // namespace
}  // namespace talvo

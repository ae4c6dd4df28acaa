#include "core/HxDebugTraceback.h"

#include <sstream>

#include "testing/Simulated.h"

namespace talvo {

namespace detail {
template <class F>
struct Wrapper {};
}  // namespace detail

namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

struct Album {
  [[gnu::noinline]] static Traceback open(int depth) {
    Traceback result = depth == 0 ? HxDebugTraceback::traceback() : open(depth - 1);
    return result;
  }
};

struct HxDebugTracebackTest : sim::Simulated {
  /// Returns the lines of a traceback that is taken `depth` calls below a message handler.
  std::vector<std::string> linesFromAHandler(int depth,
                                             std::initializer_list<std::string_view> folded = {}) {
    Traceback taken;
    universe.addMessageHandler(Message::Kind::notification,
                               [&](Message&) { taken = Album::open(depth); });
    universe.mailbox()->post(Message());
    universe.round();
    std::istringstream text(taken.toText(folded));
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);) lines.push_back(line);
    return lines;
  }
};

TEST_F(HxDebugTracebackTest, NamesFileLineAndFunctionFromTheCallerOutward) {
  auto lines = linesFromAHandler(1);
  ASSERT_GT(lines.size(), 5u);
  EXPECT_EQ(lines[0], "stack traceback:");
  auto isOpen =
      AllOf(StartsWith("\tHxDebugTraceback_test.cpp:"), EndsWith(": in function Album::open"));
  EXPECT_THAT(lines[1], isOpen);
  EXPECT_THAT(lines[2], isOpen);
  EXPECT_THAT(lines[3], StartsWith("\tHxDebugTraceback_test.cpp:")) << "the handler";
  EXPECT_THAT(lines[4], StartsWith("\tUniverse.cpp:"));
}

TEST_F(HxDebugTracebackTest, FoldsTheInnermostFramesOfNamedModules) {
  auto lines = linesFromAHandler(2, {"HxDebugTraceback_test", "HxTimer"});
  EXPECT_EQ(lines[1], "\t(skipped 4 frames)");
  EXPECT_THAT(lines[2], StartsWith("\tUniverse.cpp:"));
  EXPECT_THAT(lines.back(), HasSubstr("HxDebugTraceback_test.cpp")) << "frames further out stay";
}

TEST_F(HxDebugTracebackTest, ASingleFoldedFrameStaysVisible) {
  Traceback taken = Album::open(0);
  EXPECT_THAT(taken.toText({"HxDebugTraceback_test"}), HasSubstr("\n\t(skipped "));
  universe.addMessageHandler(Message::Kind::notification, [&](Message&) {
    taken = HxDebugTraceback::traceback();
    EXPECT_TRUE(taken);
  });
  universe.mailbox()->post(Message());
  universe.round();
  EXPECT_THAT(taken.toText({"HxDebugTraceback_test"}),
              StartsWith("stack traceback:\n\tHxDebugTraceback_test.cpp:"));
}

TEST(HxDebugTracebackNames, AreReadable) {
  struct Case {
    std::string_view full, readable;
  };
  for (const Case& each : std::initializer_list<Case>{
           {"talvo::Universe::round()", "Universe::round"},
           {"void talvo::(anonymous namespace)::Album::open<std::vector<int> >(int) const [clone "
            ".part.0]",
            "Album::open"},
           {"talvo::Album::open(int)::{lambda(talvo::Message&)#2}::operator()(talvo::Message&) "
            "const",
            "Album::open::lambda"},
           {"talvo::Album::open(int)::$_12::operator()(talvo::Message&) const",
            "Album::open::lambda"},
           {"talvo::Value::operator==(talvo::Value const&)", "Value::operator=="},
           {"talvo::Function::operator()(talvo::Args) const", "Function::operator()"},
           {"std::function<void ()>::operator()() const", "std::function::operator()"},
           {"main", "main"},
       })
    EXPECT_EQ(HxDebugTraceback::readableName(each.full), each.readable);
}

TEST(HxDebugTracebackNames, DescribeCallables) {
  auto callback = [](int) {};
  EXPECT_THAT(HxDebugTraceback::describeFunction(typeid(callback)),
              AllOf(StartsWith("function "), EndsWith("::TestBody::lambda")));
  EXPECT_EQ(HxDebugTraceback::describeFunction(typeid(detail::Wrapper<decltype(callback)>)),
            HxDebugTraceback::describeFunction(typeid(callback)));
  EXPECT_EQ(HxDebugTraceback::describeFunction(typeid(void (*)(int))), "native code");
}

}  // namespace
}  // namespace talvo

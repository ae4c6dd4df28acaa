#include "extras/LkFunctionUtils.h"

#include <cmath>

#include "core/Outcome.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct LkFunctionUtilsTest : sim::Simulated {
  void collect() {
    universe.endGeneration();
    universe.endGeneration();
  }
};

TEST_F(LkFunctionUtilsTest, AMemoizedFunctionRunsOnceForEachArgument) {
  int calls = 0;
  auto list = LkFunctionUtils::memoizeFn([&](Value) { return calls++, Table::list({calls}); });
  Table one = list(1);
  EXPECT_EQ(list(1), one);
  EXPECT_NE(list(2), one);
  Table ofAbsent = list({}), ofNaN = list(std::nan(""));
  EXPECT_EQ(list({}), ofAbsent);
  EXPECT_EQ(list(std::nan("1")), ofNaN);
  EXPECT_EQ(calls, 4);

  list.forget(std::nan(""));
  EXPECT_NE(list(std::nan("")), ofNaN);
  list.forget({});
  EXPECT_NE(list({}), ofAbsent);
  EXPECT_EQ(calls, 6);
  collect();
  list(2);
  EXPECT_EQ(calls, 7) << "nobody held the table for 2";
}

TEST_F(LkFunctionUtilsTest, AMemoizedFunctionRemembersPlainResultsButNoErrors) {
  int calls = 0;
  std::function<double(double)> factorial = LkFunctionUtils::memoizeFn([&](double n) {
    calls++;
    if (n < 0) throw Error("not negative");
    return n == 0 ? 1 : n * factorial(n - 1);
  });
  EXPECT_EQ(factorial(6), 720);
  collect();
  EXPECT_EQ(factorial(5), 120);
  EXPECT_EQ(calls, 7);
  for (int i = 0; i < 2; i++) EXPECT_THROW(factorial(-1), Error);
  EXPECT_EQ(calls, 9);

  auto nothing = LkFunctionUtils::memoizeFn([&](std::string_view) { return calls++, Value(); });
  EXPECT_TRUE(nothing("x").isAbsent());
  EXPECT_TRUE(nothing("x").isAbsent());
  EXPECT_EQ(calls, 10);

  auto name = LkFunctionUtils::memoizeFn(
      [](bool isVideo) -> std::string_view { return isVideo ? "video" : "photo"; });
  for (int i = 0; i < 2; i++) {
    const auto video = name(true), photo = name(false);
    EXPECT_EQ(video, "video");
    EXPECT_EQ(photo, "photo");
  }
}

TEST_F(LkFunctionUtilsTest, FunctionsMadeOfFunctionsKeepEachArgumentInItsPlace) {
  using namespace LkFunctionUtils;
  const Function both = [](double a, double b) { return Values{a + b, a - b}; };
  EXPECT_EQ(Outcome("data", bind1stFn(both, 30)(4)).toText(), "data, 34, 26");
  EXPECT_EQ(Function(identity)(1, Value(), 3).size(), 3);
  EXPECT_EQ(Function(nop)(1, 2).size(), 0);
  EXPECT_EQ(constantFn({"x", Value()})(5).size(), 2);

  const Table photos =
      Table::list({Table{{"id", "a"}}, Table{{"id", "b"}}, Table(), Table{{"id", "a"}}});
  const Table ids = LkTableUtils::mapArrayToSet(fieldExtractorFn("id"), photos);
  EXPECT_TRUE(LkTableUtils::deepEquals(ids, Table{{"a", "a"}, {"b", "b"}}));
  EXPECT_EQ(isFieldExtractorFn(fieldExtractorFn("id")), "id");
  EXPECT_FALSE(isFieldExtractorFn([](const Value& photo) { return photo; }));
}

struct Album final : Closeable {
  std::string_view className() const noexcept override { return "Album"; }
};

TEST_F(LkFunctionUtilsTest, ASingletonMemberIsMadeOnceForEachObject) {
  using namespace LkFunctionUtils;
  int calls = 0;
  const auto number = makeSingletonMemberFn([&](Album&) { return ++calls; }, "number");
  const auto nothing =
      makeSingletonMemberFn([&](const Album&) { return calls++, Value(); }, "nothing");
  auto one = make<Album>(), two = make<Album>();
  for (int i = 0; i < 2; i++) {
    EXPECT_EQ(number(*one), 1);
    EXPECT_EQ(number(*two), 2);
    EXPECT_TRUE(nothing(*one).isAbsent());
  }
  EXPECT_EQ(calls, 3);

  const Variable<int> count(1);
  const auto countB =
      makeSingletonMemberFnB([&](Album&) -> Behavior<int> { return count; }, "countB");
  const SourceEvent source = LkReactive::sourceE();
  const auto changedE = makeSingletonMemberFnE([&](Album&) { return source; }, "changedE");
  countB(*one)->close();
  int heard = 0;
  Behavior shown = countB(*one)->onDataB([&](int now) { heard = now; });
  changedE(*one)->close();
  Event sink = changedE(*one)->onDataE([&](int added) { heard += added; });
  count->set(42);
  source->post(8);
  EXPECT_EQ(heard, 50);
}

TEST_F(LkFunctionUtilsTest, ASingletonMemberCanBeReadWhileTheThreadEnds) {
  struct LastAlbum final : ModuleState {
    void releaseObjects() override {
      if (Ref<Album> last = std::exchange(album, nullptr)) EXPECT_EQ(number(*last), 7);
    }
    std::function<int(Album&)> number =
        LkFunctionUtils::makeSingletonMemberFn([](Album&) { return 7; }, "number");
    Ref<Album> album;
  };
  auto& last = universe.state<LastAlbum>();
  last.album = make<Album>();
  EXPECT_EQ(last.number(*last.album), 7);
}

}  // namespace
}  // namespace talvo

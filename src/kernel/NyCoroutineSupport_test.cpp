/*
 * Runs three tasks nested, a resuming b and b resuming c, to check the current task, the callers,
 * and how values and errors come out of resume. The work functions hold a, b and c by reference,
 * so c can name tasks that are made after it.
 */
#include "kernel/NyCoroutineSupport.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using NyCoroutineSupport::callerOf;
using NyCoroutineSupport::current;
using NyCoroutineSupport::resume;

struct TestTask final : CooperativeTask {
  explicit TestTask(std::function<Values(Args)> work) : work(std::move(work)) {}
  std::string_view className() const noexcept override { return "TestTask"; }
  Values step(Args values) override { return work(values); }
  std::function<Values(Args)> work;
};

struct NyCoroutineSupportTest : sim::Simulated {};

TEST_F(NyCoroutineSupportTest, KnowsWhoResumedATaskWhileItRuns) {
  Ref<TestTask> a, b, c;
  unsigned steps = 0;
  c = make<TestTask>([&](Args) -> Values {
    EXPECT_EQ(current(), c.get());
    EXPECT_EQ(callerOf(*c), b.get());
    EXPECT_EQ(callerOf(*b), a.get());
    EXPECT_EQ(callerOf(*a), nullptr);
    // While c runs, a is still in the middle of its own step, so resuming it has to fail.
    EXPECT_TRUE(resume(a).isError());
    steps++;
    throw Error("c failed");
  });
  b = make<TestTask>([&](Args) -> Values {
    EXPECT_EQ(resume(c).message(), "c failed");
    EXPECT_EQ(callerOf(*c), nullptr);
    return {Value(), 5, Value()};
  });
  a = make<TestTask>([&](Args values) -> Values {
    EXPECT_EQ(resume(b, values).toText(), "data, nil, 5, nil");
    return Values(values);
  });
  EXPECT_EQ(resume(a, Values{1, 2}).toText(), "data, 1, 2");
  EXPECT_EQ(resume(a).toText(), "data");
  // Each of the two runs of a reaches c once, so a task can be resumed again after it has returned
  // or failed.
  EXPECT_EQ(steps, 2);
  EXPECT_EQ(callerOf(*b), nullptr);
  EXPECT_EQ(current(), nullptr);
}

}  // namespace
}  // namespace talvo

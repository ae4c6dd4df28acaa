/*
 * Tests a bound field through `Label`, which writes each value it gets into `text`. The tests
 * replace one source with another, let the setter itself change the field or close its object, and
 * check which values still arrive and which sources have closed.
 */
#include "extras/LkReactiveBinding.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

class Label final : public Closeable {
 public:
  std::string_view className() const noexcept override { return "Label"; }
  void setText(const Value& value) { binding_.set(value); }
  std::string text = "new";
  // Called from within the setter, so a test can set the label again or close it at that moment.
  std::function<void(const std::string&)> onText;

 private:
  // Declared last and so destroyed first: the binding ends while `text` and `onText`, which its
  // setter uses, still exist.
  LkReactiveBinding binding_{*this, [this](const Value& value) {
                               text = value.toText();
                               if (onText) onText(text);
                             }};
};

struct FieldBinding : sim::Simulated {
  void TearDown() override {
    label = nullptr;
    Simulated::TearDown();
  }
  Ref<Label> label = make<Label>();
};

TEST_F(FieldBinding, theFieldFollowsWhatItWasSetToLast) {
  label->setText("_");
  EXPECT_EQ(label->text, "_");

  SourceEvent event = LkReactive::sourceE();
  // The field gets a relay, because it closes what it is bound to, and `event` is used again
  // below.
  label->setText(event->relayE());
  EXPECT_EQ(label->text, "_");
  event->post("A1");
  EXPECT_EQ(label->text, "A1");

  VariableBehavior behavior = LkReactive::variableB("B1");
  label->setText(behavior->relayB());
  EXPECT_EQ(label->text, "B1");
  event->post("A2");
  EXPECT_EQ(label->text, "B1");
  behavior->set("B2");
  behavior->setError("no title");
  EXPECT_EQ(label->text, "B2");

  // A plain value ends the binding, even an absent one, so "B3" doesn't arrive.
  label->setText(Value());
  behavior->set("B3");
  EXPECT_EQ(label->text, "nil");

  label->setText(LkReactive::constantB("fixed"));
  EXPECT_EQ(label->text, "fixed");
}

TEST_F(FieldBinding, aPromiseSetsTheFieldWhenItResolves) {
  SourceEvent event = LkReactive::sourceE();
  label->setText(event);
  event->post("C1");
  auto [replaced, replacedResolver] = LkPromises::promiseP();
  auto [promise, resolver] = LkPromises::promiseP();
  label->setText(replaced);
  EXPECT_TRUE(event->isDone()) << "it belonged to the field";
  label->setText(promise);
  replacedResolver->resolve(Outcome::data("Z1"));
  EXPECT_EQ(label->text, "C1");
  resolver->resolve(Outcome::data("W1"));
  EXPECT_EQ(label->text, "W1");
  label->setText(LkPromises::resolvedPromiseP(Outcome::data("Y1")));
  EXPECT_EQ(label->text, "Y1");
  label->setText(LkPromises::resolvedPromiseP(Outcome::error("offline")));
  EXPECT_EQ(label->text, "Y1");
  EXPECT_EQ(device.printed().back(),
            "Binding received promise result with status: error. No action taken.");
}

TEST_F(FieldBinding, whatASetterSetsItselfCounts) {
  VariableBehavior mine = LkReactive::variableB("mine");
  // Both sources deliver "theirs" while `setText` is still running: a behaviour at once, a promise
  // because it is already resolved. The setter then binds the field to `mine`, and the outer call
  // mustn't undo that.
  for (bool isPromise : {false, true}) {
    VariableBehavior theirs = LkReactive::variableB("theirs");
    Value given = theirs;
    if (isPromise) given = LkPromises::resolvedPromiseP(Outcome::data("theirs"));
    label->onText = [&](const std::string& text) {
      if (text == "theirs") label->setText(mine->relayB());
    };
    label->setText(given);
    EXPECT_EQ(label->text, "mine");
    theirs->set("changed");
    EXPECT_EQ(label->text, "mine");
    mine->set("also changed");
    EXPECT_EQ(label->text, "also changed");
    // The next pass expects "mine" again as the first value.
    mine->set("mine");
  }
}

TEST_F(FieldBinding, endsWithItsObject) {
  for (bool closes : {true, false}) {
    VariableBehavior behavior = LkReactive::variableB("B1");
    label = make<Label>();
    label->setText(behavior);
    label->setText(behavior);  // again: it stays bound
    behavior->set("B2");
    EXPECT_EQ(label->text, "B2");
    if (closes) {
      label->close();
    } else {
      label = nullptr;
    }
    EXPECT_TRUE(behavior->isDone());
    // In the second pass the label is gone, so this value mustn't reach its setter.
    behavior->set("B3");
  }
}

TEST_F(FieldBinding, endsWhenTheSetterClosesItsObject) {
  VariableBehavior behavior = LkReactive::variableB("B1");
  label->onText = [this](const std::string&) { label->close(); };
  label->setText(behavior);
  behavior->set("B2");
  // "B1" arrived during `setText`, before the label closed. The binding never takes hold, so "B2"
  // doesn't arrive.
  EXPECT_EQ(label->text, "B1");
  EXPECT_TRUE(behavior->isDone());
}

TEST_F(FieldBinding, refusesWhatHasClosed) {
  auto closed = make<Label>();
  closed->close();
  label->setText(closed);
  EXPECT_EQ(label->text, "new");
  EXPECT_THAT(device.printed().back(),
              testing::StartsWith("Attempt to bind or set to a closed value: "));
  SourceEvent event = LkReactive::sourceE();
  label->setText(event);
  // The binding is accepted here and the closed object arrives later, which gives the other
  // complaint.
  event->post(closed);
  EXPECT_EQ(label->text, "new");
  EXPECT_THAT(device.printed().back(),
              testing::StartsWith("Attempt to set field to a closed value: "));
}

}  // namespace
}  // namespace talvo

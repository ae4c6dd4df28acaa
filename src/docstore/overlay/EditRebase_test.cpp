/*
 * Runs `rebase` on small documents written as table text and compares both parts of the result as
 * text: the edits that remain, and the service's values in conflict. Each test goes through a list
 * of cases and checks them with `expectResult`. The first covers the bare decision on a field, the
 * next two what uploads with and without a response change about it, and the last the rules that
 * settle conflicts. A case has no place for notes on uploads, so the tests that need them add them
 * under `_localOnly` before the call.
 */
#include "docstore/overlay/EditRebase.h"

#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct EditRebaseTest : sim::Simulated {};

/// A document that has local edits when the service sends a new value.
struct Case {
  // `{}` gives an empty table, not an absent value. So `rebase` takes none of these documents for
  // one that was created on this device and whose first upload has arrived.
  const char* oldValue;
  const char* edits;
  const char* newValue;
  // Compared with the output of `onOneLine` character by character: no space between fields, a
  // comma after the last one, and `name` and `cover` come out as `{cover = 1,name = 1,}`.
  const char* remaining;  // the edits that remain
  const char* conflict = "{}";
  // The cases give their values by position, so one that sets this has to write out `conflict`
  // too, even if it is `{}`.
  const char* docType = "asset";
};

// Takes the local overlay separately, so that a test can add notes to it first; `it.edits` isn't
// read here.
EditRebase::Result rebased(const Case& it, const Table& localOverlay) {
  return EditRebase::rebase({.docType = it.docType,
                             .oldValue = tableOf(it.oldValue),
                             .localOverlay = localOverlay,
                             .newValue = tableOf(it.newValue)});
}

void expectResult(const Case& it, const EditRebase::Result& result) {
  EXPECT_EQ(onOneLine(result.localOverlay), it.remaining) << it.edits << " on " << it.newValue;
  EXPECT_EQ(onOneLine(result.conflict), it.conflict) << it.edits << " on " << it.newValue;
}

TEST_F(EditRebaseTest, DecidesWhoseValueStays) {
  // The tolerance for a latitude is 0.00000125: 2.000001 is still the edit's 2, while 2.00001 is a
  // conflict. For an altitude it is 0.125, so 2.1 passes for 2. In the first `develop` case the
  // edit changes `light` and the service `turn`. Decided field by field, that would give a mix
  // without a conflict; as one field, the whole table is in conflict.
  const Case cases[] = {
      // The edit equals the old or the new value.
      {"{a = 1}", "{a = 2}", "{a = 2}", "{}"},
      {"{a = 1}", "{a = 1}", "{a = 3}", "{}"},
      {"{a = 1}", "{a = {_delete = true}}", "{}", "{}"},
      {"{}", "{a = {_replace = true, b = 1}}", "{a = {b = 1}}", "{}"},
      // The service has rounded the coordinates.
      {"{latitude = 1}", "{latitude = 2}", "{latitude = 2.000001}", "{}"},
      {"{latitude = 1}", "{latitude = 2}", "{latitude = 2.00001}", "{latitude = 2,}",
       "{latitude = 2.00001,}"},
      {"{altitude = 1}", "{altitude = 2}", "{altitude = 2.1}", "{}"},
      // Both are tables.
      {"{a = {b = 1, c = 1}}", "{a = {b = 2}}", "{a = {b = 1, c = 2}}", "{a = {b = 2,},}"},
      {"{a = {b = 1}}", "{a = {b = 2}}", "{a = {b = 3}}", "{a = {b = 2,},}", "{a = {b = 3,},}"},
      // Both are tables, but the settings of a photo's look belong together.
      {"{develop = {light = 1, turn = 1}}", "{develop = {light = 2, turn = 1}}",
       "{develop = {light = 1, turn = 6}}", "{develop = {light = 2,turn = 1,},}",
       "{develop = {light = 1,turn = 6,},}"},
      {"{develop = {light = 1, turn = 1}}", "{develop = {light = 2, turn = 1}}",
       "{develop = {light = 1, turn = 1}, a = 1}", "{develop = {light = 2,turn = 1,},}"},
      {"{develop = {light = 1, turn = 1}}", "{develop = {light = 1}}",
       "{develop = {light = 1, turn = 6}}", "{}"},
      // The old and the new value are equal.
      {"{a = 1}", "{a = 2}", "{a = 1, b = 1}", "{a = 2,}"},
      {"{a = {b = 1}}", "{a = {_delete = true}}", "{a = {b = 1}, c = 1}",
       "{a = {_delete = true,},}"},
      {"{a = {b = 1}}", "{a = {_replace = true, c = 1}}", "{a = {b = 1}, c = 1}",
       "{a = {_replace = true,c = 1,},}"},
      {"{a = {b = 1}}", "{a = 2}", "{a = {b = 1}, c = 1}", "{a = 2,}"},
      {"{}", "{_localOnly = {}}", "{a = 1}", "{_localOnly = {},}"},
      // The edit only deletes what the service has deleted, too.
      {"{a = {b = 1}}", "{a = {b = {_delete = true}}}", "{}", "{}"},
      // Both sides have changed the field.
      {"{a = 1}", "{a = 2}", "{a = 3}", "{a = 2,}", "{a = 3,}"},
      {"{a = 1}", "{a = 2}", "{}", "{a = 2,}", "{a = {_deleted = true,},}"},
      {"{a = {b = 1}}", "{a = {_replace = true, c = 3}}", "{a = {b = 4}}",
       "{a = {_replace = true,c = 3,},}", "{a = {b = 4,},}"},
      // A conflict remains until it is resolved.
      {"{a = 3}", "{a = 2, _conflict = {a = 3}}", "{a = 3, b = 1}", "{a = 2,}", "{a = 3,}"},
      {"{}", "{a = 2, _conflict = {a = {_deleted = true}}}", "{b = 1}", "{a = 2,}",
       "{a = {_deleted = true,},}"},
      // The service's own field.
      {"{_serverProvidedMetadata = 1}", "{_serverProvidedMetadata = 2}",
       "{_serverProvidedMetadata = 3}", "{}"},
  };
  // Where `_conflict` is among the edits, the old and the new value of `a` are equal, which alone
  // would let the edit stay without a conflict. The recorded entry keeps the conflict going. It
  // comes back in `conflict`, not among the remaining edits.
  for (const Case& it : cases) expectResult(it, rebased(it, tableOf(it.edits)));
}

// With 2 uploaded, the old value counts as 2, not 1. In the first case the edit 2 then equals it,
// and the service's 4 stays. In the second the service only sends the 2 back, so the later edit 3
// stays without a conflict. Compared with 1, both would be conflicts.
TEST_F(EditRebaseTest, CountsUploadsAsTheOldValue) {
  const Case cases[] = {
      {"{a = 1}", "{a = 2}", "{a = 4}", "{}"},
      {"{a = 1}", "{a = 3}", "{a = 2}", "{a = 3,}"},
  };
  const Table uploaded{{"a", 2}};
  for (const Case& it : cases) {
    Table localOverlay = tableOf(it.edits);
    expectResult(it, EditRebase::rebase({.docType = it.docType,
                                         .oldValue = tableOf(it.oldValue),
                                         .localOverlay = localOverlay,
                                         .newValue = tableOf(it.newValue),
                                         .accepted = uploaded}));
    // The same upload once more, now as a note in the overlay instead of the response. Both ways
    // have to give the same result.
    localOverlay.set("_localOnly", Table{{"_uploadedValues", uploaded}});
    EditRebase::Result result = rebased(it, localOverlay);
    // `rebase` takes the note out but leaves an empty `_localOnly` behind, which the expected text
    // doesn't have.
    result.localOverlay.set("_localOnly", {});
    expectResult(it, result);
  }
}

TEST_F(EditRebaseTest, FindsOutWhatHasBecomeOfAnEditWithoutAResponse) {
  const struct {
    // The number of uploads matters, not just their values. When `on` is 1 again and `updated` has
    // changed, a single upload of 2 counts as superseded. After uploads of 2 and then 1, this
    // device may have set the 1 itself, so the edit 2 stays.
    const char* uploads;  // without a response, one after the other
    Case it;
  } cases[] = {
      {"{{n = 2}}", {"{n = 1}", "{n = 2}", "{n = 3}", "{}", "{}", "album"}},
      {"{{n = 2}}", {"{n = 1}", "{n = 2}", "{n = 3}", "{n = 2,}", "{n = 3,}", "asset"}},
      {"{{c = {_delete = true}}}",
       {"{c = {i = 1}}", "{c = {_delete = true}}", "{c = {i = 2}}", "{}", "{}", "album"}},
      {"{{c = {i = 2}}}", {"{c = {i = 1}}", "{c = {i = 2}}", "{}", "{}", "{}", "album"}},
      // No edit arrived, or only the first one, or the user has edited the album again since.
      {"{{n = 2}}", {"{n = 1, u = 1}", "{n = 2}", "{n = 1, u = 2}", "{n = 2,}", "{}", "album"}},
      {"{{n = 2}, {n = 3}}", {"{n = 1}", "{n = 3}", "{n = 2}", "{n = 3,}", "{}", "album"}},
      {"{{n = 2}}", {"{n = 1}", "{n = 4}", "{n = 3}", "{n = 4,}", "{}", "album"}},
      // Somebody else has changed a setting back, or this device has.
      {"{{on = 2}}",
       {"{on = 1, updated = 1}", "{on = 2}", "{on = 1, updated = 3}", "{}", "{}", "space"}},
      {"{{on = 2}, {on = 1}}",
       {"{on = 1, updated = 1}", "{on = 2}", "{on = 1, updated = 3}", "{on = 2,}", "{}", "space"}},
      // The service has a number as the request had it, with 14 digits.
      {"{{develop = {look = 2, width = 2822.3999999999996}}}",
       {"{develop = {look = 1, width = 3000}}",
        "{develop = {look = 2, width = 2822.3999999999996}}",
        "{develop = {look = 2, width = 2822.4}}", "{develop = {look = 2,width = 2822.4,},}"}},
  };
  // For an album with old value 1, edit 2 and new value 3, the edit is dropped if it was sent, but
  // an edit of 4 made since then wins. With uploads of 2 and 3 and a new value of 2, only the
  // first has arrived: the old value becomes 2, and the edit 3 stays.
  for (const auto& [uploads, it] : cases) {
    Table localOverlay = tableOf(it.edits);
    localOverlay.set("_localOnly", Table{{"_unansweredValues", tableOf(uploads)}});
    EditRebase::Result result = rebased(it, localOverlay);
    result.localOverlay.set("_localOnly", {});
    expectResult(it, result);
  }
}

TEST_F(EditRebaseTest, ResolvesConflictsThatNobodyHasToDecide) {
  // A conflict in `favorites` alone is dropped, and so is one in `changedAtTime` alone. Each check
  // tolerates only its own fields, so the two together remain in conflict. In the last case the
  // service's event time is one second later, so its name and time replace those in the remaining
  // edits, while `title` stays in conflict.
  const Case cases[] = {
      {"{}", "{_zuCentralRevisionId = 1}", "{_zuCentralRevisionId = 2}",
       "{_zuCentralRevisionId = 1,}"},
      {"{}", "{changedAtTime = 1}", "{changedAtTime = 2}", "{changedAtTime = 1,}"},
      {"{}", "{changedAtTime = 1, changedOnDevice = 1}", "{changedAtTime = 2, changedOnDevice = 2}",
       "{changedAtTime = 1,changedOnDevice = 1,}"},
      {"{}", "{favorites = 1}", "{favorites = 2}", "{favorites = 1,}"},
      {"{}", "{changedAtTime = 1, favorites = 1}", "{changedAtTime = 2, favorites = 2}",
       "{changedAtTime = 1,favorites = 1,}", "{changedAtTime = 2,favorites = 2,}"},
      {"{}", "{name = 1, cover = 1}", "{name = 2, cover = 2}", "{cover = 1,name = 1,}", "{}",
       "album"},
      {"{cover = {_id = 1}}", "{name = 1, cover = {_id = {_delete = true}}}", "{cover = {_id = 2}}",
       "{name = 1,}", "{}", "album"},
      {"{}", "{download = true}", "{download = false}", "{download = true,}", "{}", "space"},
      {"{}", "{name = 1}", "{name = 2}", "{name = 1,}", "{name = 2,}"},
      {"{}", R"({eventName = "a", eventTimestamp = "2020-01-01T10:00:00"})",
       R"({eventName = "b", eventTimestamp = "2020-01-01T10:00:00"})", R"({eventName = "a",})"},
      {"{}", R"({eventName = "a", eventTimestamp = "2020-01-01T10:00:01"})",
       R"({eventName = "b", eventTimestamp = "2020-01-01T10:00:00"})",
       R"({eventName = "a",eventTimestamp = "2020-01-01T10:00:01",})"},
      {"{}", R"({eventName = "a", eventTimestamp = "2020-01-01T10:00:00", title = 2})",
       R"({eventName = "b", eventTimestamp = "2020-01-01T10:00:01", title = 1})",
       R"({eventName = "b",eventTimestamp = "2020-01-01T10:00:01",title = 2,})", "{title = 1,}"},
  };
  for (const Case& it : cases) expectResult(it, rebased(it, tableOf(it.edits)));
}

}  // namespace
}  // namespace talvo

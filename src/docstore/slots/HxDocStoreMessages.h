#pragma once

// The requests that the worker of a slot store answers. HxDocStoreImp.h describes them.

#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo::HxDocStoreMessages {

using Text = std::string_view;

inline constexpr Ask<Table(Text docId, Text slot)> docValue{"docValue"};
inline constexpr Ask<Behavior<Table>(Text docId, Text slot)> docValueB{"docValueB"};
inline constexpr Ask<std::string(Table document)> setDocValue{"setDocValue"};
/// The most documents that `bulkSetDocValue` takes.
inline constexpr size_t kMostInBulk = 100;
inline constexpr Ask<void(Table documents)> bulkSetDocValue{"bulkSetDocValue"};
inline constexpr Ask<std::string(Table overlay)> applyOverlay{"applyOverlay"};
inline constexpr Ask<void(Table edits)> applyOverlays{"applyOverlays"};
inline constexpr Ask<std::string(Text docId, Text fromSlot, Text toSlot)> copySlotToSlot{
    "copySlotToSlot"};
inline constexpr Ask<void(Text docId, Text slot, std::optional<int64_t> changeCounter)>
    quietlyDeleteSlot{"quietlyDeleteSlot"};
inline constexpr Ask<void(Table slots)> quietlyDeleteSlots{"quietlyDeleteSlots"};
inline constexpr Ask<int64_t()> docChangeCounter{"docChangeCounter"};
inline constexpr Ask<Behavior<int64_t>()> docChangeCounterB{"docChangeCounterB"};
inline constexpr Ask<Table(Table options)> changedDocs{"changedDocs"};
inline constexpr Ask<int64_t()> unseenFrom{"unseenFrom"};
inline constexpr Ask<void()> beginToFollow{"beginToFollow"};

}  // namespace talvo::HxDocStoreMessages

#pragma once

// What the worker of an index can be asked. HxIndexStoreQueryServer.h says how it answers.

#include "core/PlainValues.h"
#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo::HxIndexStoreMessages {

using Text = std::string_view;
/// Rows, packed.
using Block = Ref<DataBlob>;

inline constexpr Ask<Promise<Block>(Text sql, Table arguments, std::optional<Table> tempIds)>
    queryP{"queryP"};
/// Each answer comes with whether it is out of date, if `notice` is set. Who asked, and from where,
/// is for the diagnostic log.
inline constexpr Ask<Behavior<Block, bool>(Text sql, Table arguments, std::optional<Table> tempIds,
                                           double calm, bool notice, Text threadName,
                                           Text traceback)>
    queryB{"queryB"};
/// What an encoder makes of the rows: a function named like "PhotoGrid.byYear".
inline constexpr Ask<Promise<Value>(Text encoder, Text sql, Table arguments,
                                    std::optional<Table> tempIds)>
    encodedP{"encodedP"};
inline constexpr Ask<Behavior<Value>(Text encoder, Text sql, Table arguments,
                                     std::optional<Table> tempIds, double calm)>
    encodedB{"encodedB"};
inline constexpr Ask<Behavior<int64_t>()> sizeOfIndexQueueB{"sizeOfIndexQueueB"};
inline constexpr Ask<void()> haltAndDelete{"haltAndDelete"};

}  // namespace talvo::HxIndexStoreMessages

#pragma once

// The requests that the worker of an index answers. HxIndexStoreQueryServer.h describes them.

#include "core/PlainValues.h"
#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo::HxIndexStoreMessages {

using Text = std::string_view;
/// Packed rows; see Rows.h.
using Block = Ref<DataBlob>;

inline constexpr Ask<Promise<Block>(Text sql, Table arguments, std::optional<Table> tempIds)>
    queryP{"queryP"};
/// With `notice`, each answer says whether it is out of date. `threadName` and `traceback` tell who
/// has asked, for the diagnostic log.
inline constexpr Ask<Behavior<Block, bool>(Text sql, Table arguments, std::optional<Table> tempIds,
                                           double calm, bool notice, Text threadName,
                                           Text traceback)>
    queryB{"queryB"};
/// Queries whose rows are converted by an encoder, a function named like "PhotoGrid.byYear".
inline constexpr Ask<Promise<Value>(Text encoder, Text sql, Table arguments,
                                    std::optional<Table> tempIds)>
    encodedP{"encodedP"};
inline constexpr Ask<Behavior<Value>(Text encoder, Text sql, Table arguments,
                                     std::optional<Table> tempIds, double calm)>
    encodedB{"encodedB"};
inline constexpr Ask<Behavior<int64_t>()> sizeOfIndexQueueB{"sizeOfIndexQueueB"};
inline constexpr Ask<void()> haltAndDelete{"haltAndDelete"};

}  // namespace talvo::HxIndexStoreMessages

#pragma once

// The requests that the worker of an index answers. HxIndexStoreQueryServer.h describes them.

#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo::HxIndexStoreMessages {

using Text = std::string_view;

/// Answers with the packed rows, as a data blob (see Rows.h). If an encoder is given, a function
/// named like "PhotoGrid.byYear", answers with what it returns for the rows.
inline constexpr Ask<Promise<Value>(Text sql, Table arguments, std::optional<Table> tempIds,
                                    Text encoder)>
    queryP{"queryP"};
/// Answers as `queryP` does, each time the rows have changed. With `notice`, each answer says
/// whether it is out of date. `threadName` and `traceback` tell who has asked, for the diagnostic
/// log.
inline constexpr Ask<Behavior<Value, bool>(Text sql, Table arguments, std::optional<Table> tempIds,
                                           Text encoder, double calm, bool notice, Text threadName,
                                           Text traceback)>
    queryB{"queryB"};
inline constexpr Ask<Behavior<int64_t>()> sizeOfIndexQueueB{"sizeOfIndexQueueB"};
inline constexpr Ask<void()> haltAndDelete{"haltAndDelete"};

}  // namespace talvo::HxIndexStoreMessages

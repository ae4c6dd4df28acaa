/*
 * Ties the signature of a request to the text that names it, so that the asking side and the
 * answering worker share one declaration. An answer may itself be a Promise or a Behavior, which
 * then delivers its values later on.
 */
#pragma once

// The requests that the worker of an overlay store answers. ZuDocStoreImp.h describes them.

#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo::ZuDocStoreMessages {

using Text = std::string_view;

inline constexpr Ask<Promise<Value, Value>(Text docType, Text docId, Table options)> docValue{
    "docValue"};
inline constexpr Ask<void(Text docType, Text docId, Table value, Table options)> setServerValue{
    "setServerValue"};
// The answer lists the refused documents with their docId and error, while the others are stored:
// three good ids and "../etc" give a list of one.
inline constexpr Ask<Table(Table documents)> setServerValues{"setServerValues"};
inline constexpr Ask<void(Table args)> applyOverlay{"applyOverlay"};
inline constexpr Ask<void(Table edits)> applyOverlays{"applyOverlays"};
// changeCounter is the count that the caller last saw. If the document has moved on, say from 2 to
// 3, the request ends with an error and the conflict stays.
inline constexpr Ask<void(Text docType, Text docId, int64_t changeCounter, Text resolveWith,
                          Table overlay)>
    resolveConflict{"resolveConflict"};
inline constexpr Ask<int64_t()> docChangeCounter{"docChangeCounter"};
inline constexpr Ask<Behavior<int64_t>()> addDocChangeCounterRequest{"addDocChangeCounterRequest"};
inline constexpr Ask<Table(Table args)> changedDocs{"changedDocs"};
inline constexpr Ask<int64_t()> unseenFrom{"unseenFrom"};
inline constexpr Ask<void()> beginToFollow{"beginToFollow"};
inline constexpr Ask<Value(Text name)> localStateP{"localStateP"};
inline constexpr Ask<Behavior<Value>(Text name)> localStateB{"localStateB"};
inline constexpr Ask<void(Text name, Value value)> setLocalState{"setLocalState"};
inline constexpr Ask<Value()> halt{"halt"};
inline constexpr Ask<void()> PERF_collectQueryPerformanceStats{"PERF_collectQueryPerformanceStats"};
inline constexpr Ask<void()> PERF_dumpQueryPerformanceStats{"PERF_dumpQueryPerformanceStats"};

}  // namespace talvo::ZuDocStoreMessages

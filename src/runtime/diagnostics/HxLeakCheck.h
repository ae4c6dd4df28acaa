#pragma once

// For developers: finds objects that live longer than they should. It writes what all threads hold
// to a text file, again and again, so that two of these dumps can be compared.
//
// Each line has four fields, separated by tabs: the path (empty if it is the same as in the line
// before), the label, the kind of the value, and its name. First come the values that a search
// finds (HxFindSymbolInUniverse.h). Then come the live objects, under "registry": their number for
// each class, and each object. An object has the same name in all dumps.
//
// Distribution builds write no dumps.

#include <functional>
#include <string>

#include "core/Table.h"
#include "runtime/workers/Ask.h"

namespace talvo::HxLeakCheck {

/// Starts to dump all threads every 15 seconds, each time into a new file. When called again,
/// stops.
void begin();
bool isWalking();

/// Dumps the calling thread, and returns the file's path. The options:
///   filePath               a file to append to; by default a new one in the caches folder
///   prefix                 a text in front of every path
///   gc_limit               first frees cached and unused data, in at most this many rounds
///   isInitiatingUniverse   also writes the time
///   omit_universe          writes only how much memory is in use
/// Raises an Error when it can't write, and in distribution builds.
std::string dumpThisUniverseWithOptions(const Table& options = {});
/// Adds a function that frees what this thread no longer uses. With `gc_limit`, it runs before each
/// dump of this thread.
void addCollector(std::function<void()> collector);
/// Asks every other thread to dump itself with these options, and with its name as the prefix.
void dumpAllUniverses(const Table& options);

/// Makes this thread answer requests for a dump, and the message `debug_dumpUniverse`. Every worker
/// calls this.
void answerRequests();
inline constexpr Ask<void(std::optional<Table> options)> debug_dumpUniverse{"debug_dumpUniverse"};

}  // namespace talvo::HxLeakCheck

#pragma once

// What lives longer than it should? A developer's dumps of all threads into one text file, made
// again and again, so that two of them can be compared.
//
// Each line has four fields with tabs between them: the path (left out where it is that of the line
// before), the label, the kind of the value and its name. First come the values that a walk finds
// (HxFindSymbolInUniverse.h), then under "registry" the live objects: how many there are of each
// class, and each one. An object keeps its name for as long as it lives.
//
// Distribution builds write no dumps.

#include <string>

#include "core/Table.h"
#include "runtime/workers/Ask.h"

namespace talvo::HxLeakCheck {

/// Begins to dump all threads every 15 seconds, each time into a new file; called again, it stops.
void begin();
bool isWalking();

/// Dumps the calling thread and gives the file's path. The options:
///   filePath               a file to append to; else a new one in the caches folder
///   prefix                 a text in front of every path
///   gc_limit               how often to let go of what is only cached, at most
///   isInitiatingUniverse   also writes the time
///   omit_universe          writes only how much memory is in use
/// Raises an Error when it can't write, and in distribution builds.
std::string dumpThisUniverseWithOptions(const Table& options = {});
/// Asks every other thread to do the same with these options, and its name as the prefix.
void dumpAllUniverses(const Table& options);

/// Lets this thread answer such requests, also as the message below; every worker does.
void takePart();
inline constexpr Ask<void(std::optional<Table> options)> debug_dumpUniverse{"debug_dumpUniverse"};

}  // namespace talvo::HxLeakCheck

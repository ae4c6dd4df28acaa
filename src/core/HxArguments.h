#pragma once

// Checks of values that arrive dynamically: in messages, for models, from stored text or a peer.
// (What C++ code passes has its type.)
//
//   HxArguments::check(args, {"uuid", "+string", "?number | table"});
//   HxArguments::checkTable(options, {{"name", "string"}, {"limit", "?number"}});
//
// A spec names a kind of value, or several with "|" between them; "?" in front admits an absent
// value as well. The kinds:
//
//   nil boolean number string table function userdata      a value of exactly that kind
//   _                       anything
//   !nil                    anything but an absent value
//   +string                 a text that isn't empty
//   callable                a function
//   uuid                    an identifier, see HxArguments_uuid
//   a registered name       what its checker accepts
//   any other name          an object of that class

#include <functional>
#include <initializer_list>

#include "core/Table.h"

namespace talvo::HxArguments {

/// Raises an Error for the first value that doesn't fit the spec at its place. Values past the last
/// spec may be anything.
void check(Args args, std::initializer_list<std::string_view> specs);

/// Raises an Error unless the value is a table and its named fields fit their specs.
void checkTable(const Value& value,
                std::initializer_list<std::pair<std::string_view, std::string_view>> fields);

/// Adds a kind to the specs of this thread. Raises an Error for a name that was added before.
void registerChecker(std::string_view name, std::function<bool(const Value&)> accepts);
/// A kind made of a table's keys. The table may still grow.
void registerChecker(std::string_view name, const Table& set);
void unregisterChecker(std::string_view name);

}  // namespace talvo::HxArguments

namespace talvo {

/// The former name.
namespace [[deprecated(
    "LkArguments namespace was renamed to HxArguments. Please update code.")]] LkArguments {
using namespace HxArguments;
}

}  // namespace talvo

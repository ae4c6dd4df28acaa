#pragma once

// Checks values whose types aren't known at compile time: values in messages, for models, from
// stored text or from a server. Arguments of ordinary C++ functions need no check.
//
//   HxArguments::check(args, {"uuid", "+string", "?number | table"});
//   HxArguments::checkTable(options, {{"name", "string"}, {"limit", "?number"}});
//
// A spec names the kind of value that is accepted, or several kinds separated by "|". A "?" in
// front also accepts an absent value. The kinds:
//
//   nil boolean number string table function userdata      a value of exactly that kind
//   _                       anything
//   !nil                    anything but an absent value
//   +string                 a text that isn't empty
//   callable                a function
//   uuid                    an identifier, see HxArguments_uuid.h
//   a registered name       a value that this kind's checker accepts
//   any other name          an object of that class

#include <functional>
#include <initializer_list>

#include "core/Table.h"

namespace talvo::HxArguments {

/// Checks each value against the spec at the same position. Raises an Error for the first value
/// that doesn't fit. Missing values count as absent. Values beyond the last spec aren't checked.
void check(Args args, std::initializer_list<std::string_view> specs);

/// Raises an Error unless the value is a table and its named fields fit their specs. The table may
/// have other fields too.
void checkTable(const Value& value,
                std::initializer_list<std::pair<std::string_view, std::string_view>> fields);

/// Adds a kind that specs on this thread can name. Raises an Error if the name is already
/// registered.
void registerChecker(std::string_view name, std::function<bool(const Value&)> accepts);
/// Adds a kind that accepts the keys of a table. Keys that are added to the table later are
/// accepted too.
void registerChecker(std::string_view name, const Table& set);
void unregisterChecker(std::string_view name);

}  // namespace talvo::HxArguments

namespace talvo {

/// A deprecated alias of HxArguments.
namespace [[deprecated(
    "LkArguments namespace was renamed to HxArguments. Please update code.")]] LkArguments {
using namespace HxArguments;
}

}  // namespace talvo

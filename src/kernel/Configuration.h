#pragma once

// A configuration: named sections, each a table of keys and values. A configuration file is a list
// of statements:
//
//   -- what developers want to see
//   loggers = { ["HxSync*"] = "debug" }
//   ObDebugger.breakOnThrow = true
//
// A statement sets one entry, and creates the section if it is missing. Or it sets a whole section,
// which replaces the previous one. The file is only read as data; no code in it is ever run.

#include <functional>
#include <string>
#include <string_view>

#include "core/Table.h"

namespace talvo {

class Configuration {
 public:
  using Warn = std::function<void(std::string_view message)>;

  Configuration() = default;
  Configuration(const Configuration&) = delete;
  Configuration& operator=(const Configuration&) = delete;

  /// Returns an empty table if there is no such section.
  Table section(std::string_view name) const;
  const Table& sections() const noexcept { return sections_; }

  void setSection(std::string_view name, const Table& entries) { sections_.set(name, entries); }
  /// Sets an entry. An absent value removes it.
  void set(std::string_view section, const Value& key, const Value& value);

  /// Applies the statements of a file. Raises an Error that names the line if the text can't be
  /// parsed, or if a statement fails. In the first case nothing has changed; in the second, the
  /// statements before the failed one have been applied. A statement that sets a whole section to
  /// something other than a table is ignored, and `warn` is called.
  void apply(std::string_view text, const Warn& warn);

 private:
  Table sections_;
};

}  // namespace talvo

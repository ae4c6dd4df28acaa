#pragma once

// A configuration: sections by name, each a table of keys and values. Files give it as statements:
//
//   -- what developers want to see
//   loggers = { ["HxSync*"] = "debug" }
//   ObDebugger.breakOnThrow = true
//
// A statement sets one entry, and makes its section when it is missing; or a whole section, and
// replaces the one before. A configuration is data: reading one runs nothing, whatever it holds.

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

  /// Empty when there is no such section.
  Table section(std::string_view name) const;
  const Table& sections() const noexcept { return sections_; }

  void setSection(std::string_view name, const Table& entries) { sections_.set(name, entries); }
  /// An absent value removes the entry.
  void set(std::string_view section, const Value& key, const Value& value);

  /// Carries out the statements of a file. Raises an Error that names the line: of a text that
  /// can't be read, nothing has been carried out then; where a statement fails, those before it
  /// have.
  void carryOut(std::string_view text, const Warn& warn);

 private:
  Table sections_;
};

}  // namespace talvo

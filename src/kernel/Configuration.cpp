#include "kernel/Configuration.h"

#include <algorithm>
#include <vector>

#include "core/Error.h"
#include "core/Literals.h"
#include "core/LkTableArchiving.h"

namespace talvo {

namespace {

struct Statement {
  size_t line = 0;
  std::string_view section;
  std::vector<Value> keys = {};  // of the entry, from outside in; none for the whole section
  Value value = {};
};

class StatementReader {
 public:
  explicit StatementReader(std::string_view text) : text_(text), rest_(text) {}

  std::vector<Statement> readAll() {
    std::vector<Statement> statements;
    while (LkTableArchiving::skipComments(rest_), !rest_.empty()) statements.push_back(read());
    return statements;
  }

  size_t line() const {
    std::string_view read = text_.substr(0, text_.size() - rest_.size());
    return static_cast<size_t>(std::ranges::count(read, '\n')) + 1;
  }

 private:
  Statement read() {
    Statement statement{.line = line(), .section = readName()};
    for (;;) {
      if (accept('.')) {
        statement.keys.emplace_back(readName());
      } else if (accept('[')) {
        LkTableArchiving::skipComments(rest_);
        statement.keys.push_back(Literals::read(rest_));
        expect(']');
      } else {
        break;
      }
    }
    expect('=');
    LkTableArchiving::skipComments(rest_);
    statement.value = LkTableArchiving::readHandwritten(rest_);
    return statement;
  }

  std::string_view readName() {
    LkTableArchiving::skipComments(rest_);
    std::string_view name = Literals::readName(rest_);
    if (name.empty()) throw Error("a name is missing");
    return name;
  }

  bool accept(char c) {
    LkTableArchiving::skipComments(rest_);
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  void expect(char c) {
    if (!accept(c)) throw Error(std::string("\"") + c + "\" expected");
  }

  std::string_view text_;
  std::string_view rest_;
};

Error errorAt(size_t line, const Error& error) {
  return Error("line " + std::to_string(line) + ": " + error.message());
}

/// Returns a copy of the table in which the entry that the keys lead to has this value.
Table with(const Table& table, Args keys, const Value& value) {
  Table changed = table.copy();
  if (keys.size() == 1) {
    changed.set(keys[0], value);
  } else {
    const Value& inner = table[keys[0]];
    if (!inner.isTable()) throw Error("\"" + keys[0].toText() + "\" is no table");
    changed.set(keys[0], with(inner.table(), keys.from(1), value));
  }
  return changed;
}

}  // namespace

Table Configuration::section(std::string_view name) const { return sections_[name].tableOrEmpty(); }

void Configuration::set(std::string_view section, const Value& key, const Value& value) {
  sections_.set(section, with(this->section(section), key, value));
}

void Configuration::apply(std::string_view text, const Warn& warn) {
  StatementReader reader(text);
  std::vector<Statement> statements;
  try {
    statements = reader.readAll();
  } catch (const Error& error) {
    throw errorAt(reader.line(), error);
  }
  for (const Statement& statement : statements) {
    try {
      if (!statement.keys.empty()) {
        Args keys(statement.keys.data(), statement.keys.size());
        sections_.set(statement.section, with(section(statement.section), keys, statement.value));
      } else if (statement.value.isTable()) {
        setSection(statement.section, statement.value.table());
      } else {
        warn("ignoring non-table top level entry\t" + std::string(statement.section));
      }
    } catch (const Error& error) {
      throw errorAt(statement.line, error);
    }
  }
}

}  // namespace talvo

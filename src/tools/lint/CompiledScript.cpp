#include "tools/lint/CompiledScript.h"

#include <cstring>

#include "tools/script/ScriptValues.h"

namespace talvo {

namespace {

/// Reads the precompiled form of a script, as `lua_dump` writes it. It was written by this process,
/// so numbers have their native size and byte order.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) { rest_.remove_prefix(kHeaderSize); }

  FunctionDescription function() {
    FunctionDescription f;
    text();  // its name
    f.lineDefined = take<int>();
    f.lastlineDefined = take<int>();
    f.upvalueCount = take<uint8_t>();
    f.numParams = take<uint8_t>();
    f.varargFlags = take<uint8_t>();
    take<uint8_t>();  // the size of its stack
    f.code = list([&] { return Instruction::of(take<uint32_t>()); });
    // A SETLIST for a list of many thousands of elements is followed by a number, which isn't an
    // instruction.
    for (size_t i = 1; i < f.code.size(); i++)
      if (f.code[i - 1].opcode == Opcode::SETLIST && f.code[i - 1].C == 0)
        f.code[i] = {Opcode::CLOSE, 0, 0, 0, 0};
    f.constants = list([&] { return constant(); });
    f.functions = list([&] { return function(); });
    f.lines = list([&] { return take<int>(); });
    f.locals = list([&] {
      std::string name(text());
      int startpc = take<int>();
      return FunctionDescription::Local{std::move(name), startpc, take<int>()};
    });
    list([&] { return text(); });  // the names of its upvalues
    return f;
  }

 private:
  static constexpr size_t kHeaderSize = 12;

  template <class T>
  T take() {
    T value;
    std::memcpy(&value, rest_.substr(0, sizeof value).data(), sizeof value);
    rest_.remove_prefix(sizeof value);
    return value;
  }

  std::string_view text() {
    const auto size = take<size_t>();
    std::string_view value = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return value.substr(0, size - (size > 0));  // it ends with a zero
  }

  template <class F>
  std::vector<std::invoke_result_t<F>> list(F next) {
    std::vector<std::invoke_result_t<F>> values;
    for (int count = take<int>(); count > 0; count--) values.push_back(next());
    return values;
  }

  Value constant() {
    switch (take<uint8_t>()) {
      case LUA_TBOOLEAN:
        return take<uint8_t>() != 0;
      case LUA_TNUMBER:
        return take<lua_Number>();
      case LUA_TSTRING:
        return text();
      default:
        return {};
    }
  }

  std::string_view rest_;
};

int append(lua_State*, const void* bytes, size_t size, void* text) {
  static_cast<std::string*>(text)->append(static_cast<const char*>(bytes), size);
  return 0;
}

/// Describes the function that `push` puts on Lua's stack.
FunctionDescription describeTop(const auto& push) {
  std::string compiled;
  ScriptValues::protect(ScriptEngine::current().state(), [&](lua_State* lua) {
    push(lua);
    if (lua_dump(lua, append, &compiled) != 0) throw Error("It isn't the function of a script");
  });
  return Reader(compiled).function();
}

}  // namespace

Instruction Instruction::of(uint32_t word) {
  auto bits = [word](int from, int count) { return int(word >> from & ((1U << count) - 1)); };
  return {Opcode(bits(0, 6)), bits(6, 8), bits(23, 9), bits(14, 9), bits(14, 18)};
}

FunctionDescription CompiledScript::describe(const Script& script) {
  return describeTop([&](lua_State* lua) {
    if (!ScriptValues::compile(lua, script.text, script.name)) lua_error(lua);
  });
}

FunctionDescription CompiledScript::describe(const Function& function) {
  return describeTop([&](lua_State* lua) { ScriptValues::push(lua, Value(function)); });
}

bool CompiledScript::isSourceFile(std::string_view name) {
  return name.ends_with(".lua") || name.ends_with(".cpp") || name.ends_with(".h");
}

}  // namespace talvo

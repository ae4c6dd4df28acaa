#pragma once

// The compiled form of a script: its functions, each with its instructions, locals and constants.
// Tools use it to find out what a script would do, without running it.
//
//   auto main = CompiledScript::describe({.text = "return x + 1", .name = "Foo.lua"});
//   main.code[0].opcode == Opcode::GETGLOBAL
//
// Lua counts instructions from 0: a local is live from `startpc` up to, but not including, `endpc`.
// A position counts them from 1. So a local's `startpc` is also the position of the instruction
// that made its value.

#include <string>
#include <vector>

#include "tools/script/ScriptEngine.h"

namespace talvo {

enum class Opcode : uint8_t {
  MOVE,
  LOADK,
  LOADBOOL,
  LOADNIL,
  GETUPVAL,
  GETGLOBAL,
  GETTABLE,
  SETGLOBAL,
  SETUPVAL,
  SETTABLE,
  NEWTABLE,
  SELF,
  ADD,
  SUB,
  MUL,
  DIV,
  MOD,
  POW,
  UNM,
  NOT,
  LEN,
  CONCAT,
  JMP,
  EQ,
  LT,
  LE,
  TEST,
  TESTSET,
  CALL,
  TAILCALL,
  RETURN,
  FORLOOP,
  FORPREP,
  TFORLOOP,
  SETLIST,
  CLOSE,
  CLOSURE,
  VARARG
};

struct Instruction {
  Opcode opcode;
  int A, B, C, Bx;
  /// The instruction as Lua encodes it.
  uint32_t word() const { return uint32_t(opcode) | uint32_t(A) << 6 | uint32_t(Bx) << 14; }
  static Instruction of(uint32_t word);
};

struct FunctionDescription {
  struct Local {
    std::string varname;
    int startpc, endpc;
  };

  std::vector<Instruction> code;
  std::vector<int> lines;  ///< the line of each instruction
  std::vector<Local> locals;
  std::vector<Value> constants;
  std::vector<FunctionDescription> functions;  ///< those defined directly in this one
  int upvalueCount = 0;
  int numParams = 0;
  int varargFlags = 0;  ///< Lua's flags; 0 if the function doesn't take `...`
  int lineDefined = 0;  ///< 0 for the script itself
  int lastlineDefined = 0;

  /// Returns the line of the instruction at a position, or the function's first line if there is
  /// none.
  int lineAt(int position) const {
    return position > 0 && position <= int(lines.size()) ? lines[position - 1] : lineDefined;
  }
  /// Returns the line on which a local gets its first value; for a function, this is its last line.
  /// For a local without a value, it can be a line nearby, since Lua may have no instruction for
  /// it.
  int lineOf(const Local& local) const {
    const int line = lineAt(local.startpc);
    return line > 0 ? line : lines.front();
  }
  /// Returns whether a hidden local `arg` follows the parameters. Lua adds it to all functions that
  /// take `...`, but not to the script itself.
  bool hasArg() const { return varargFlags & 1; }
  int parameterCount() const { return numParams + hasArg(); }
  bool isHidden(size_t local) const { return hasArg() && int(local) == numParams; }
  /// Returns the constant that an instruction's operand B or C refers to, or null if it refers to a
  /// register.
  const Value* constantOf(int operand) const {
    return operand >= kFirstConstant ? &constants.at(operand - kFirstConstant) : nullptr;
  }
  static constexpr int kFirstConstant = 256;
};

namespace CompiledScript {

/// Compiles a script, and describes its main function. Raises an Error with the compiler's message
/// if the script can't be compiled.
FunctionDescription describe(const Script& script);
/// Describes a function of a script. Raises an Error for any other function.
FunctionDescription describe(const Function& function);

/// Returns whether a file or chunk of this name has code: Lua or C++.
bool isSourceFile(std::string_view name);

}  // namespace CompiledScript

}  // namespace talvo

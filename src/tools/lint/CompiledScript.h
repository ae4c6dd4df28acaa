#pragma once

// What a script looks like once it's compiled: its functions, each with its instructions, locals
// and constants. Tools read here what a script would do, without running it.
//
//   auto main = CompiledScript::describe({.text = "return x + 1", .name = "Foo.lua"});
//   main.code[0].opcode == Opcode::GETGLOBAL
//
// Instructions are counted as the engine counts them: a local is live from `startpc` up to, not
// including, `endpc`, both from 0. A position is one more than that, and so is the position of a
// local whose value the instruction there makes.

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
  /// As the engine keeps it.
  uint32_t word() const { return uint32_t(opcode) | uint32_t(A) << 6 | uint32_t(Bx) << 14; }
  static Instruction of(uint32_t word);
};

struct FunctionDescription {
  struct Local {
    std::string varname;
    int startpc, endpc;
  };

  std::vector<Instruction> code;
  std::vector<int> lines;  ///< of the instructions
  std::vector<Local> locals;
  std::vector<Value> constants;
  std::vector<FunctionDescription> functions;  ///< those directly in this one
  int upvalueCount = 0;
  int numParams = 0;
  int varargFlags = 0;  ///< those of the engine; 0 if it doesn't take `...`
  int lineDefined = 0;  ///< 0 for the script itself
  int lastlineDefined = 0;

  /// The line at a position, or that of the function where there is none.
  int lineAt(int position) const {
    return position > 0 && position <= int(lines.size()) ? lines[position - 1] : lineDefined;
  }
  /// Where a local begins. One without a value has no instruction; the next is the nearest. A
  /// function is made at its end, and begins at its first line.
  int lineOf(const Local& local) const;
  /// A hidden local `arg` follows the parameters, as in all functions that take `...`.
  bool hasArg() const { return varargFlags & 1; }
  int parameterCount() const { return numParams + hasArg(); }
  bool isHidden(size_t local) const { return hasArg() && int(local) == numParams; }
  /// What an instruction's operand B or C names when it isn't a register.
  const Value* constantOf(int operand) const {
    return operand >= kFirstConstant ? &constants.at(operand - kFirstConstant) : nullptr;
  }
  static constexpr int kFirstConstant = 256;
};

namespace CompiledScript {

/// Raises the compiler's message as an Error.
FunctionDescription describe(const Script& script);
/// The same for a function of a running script.
FunctionDescription describe(const Function& function);

/// Whether a file or chunk of that name holds a module.
bool isModuleFile(std::string_view name);

}  // namespace CompiledScript

}  // namespace talvo

#include "tools/lint/UnusedLocals.h"

#include <algorithm>

namespace talvo {

namespace {

class Pass {
 public:
  explicit Pass(const FunctionDescription& f)
      : isRead(f.locals.size()), f_(f), isOurs_(f.locals.size()) {
    for (position_ = 1; position_ <= int(f.code.size()); position_++) {
      updateRegisters();
      process(f.code[position_ - 1]);
    }
  }

  std::vector<bool> isRead;  // for each local

 private:
  /// Finds out which local each register holds at this instruction. Locals begin in the order of
  /// the list, and the last one ends first.
  void updateRegisters() {
    const size_t known = next_, held = registers_.size();
    while (!registers_.empty() && f_.locals[registers_.back()].endpc < position_)
      registers_.pop_back();
    const bool hasEnded = registers_.size() < held;
    for (; next_ < f_.locals.size() && f_.locals[next_].startpc <= position_; next_++)
      if (f_.locals[next_].endpc >= position_) registers_.push_back(next_);
    if (next_ == known && !hasEnded) return;
    // A table is created in the register before its local begins.
    for (size_t i = 0; i < std::min(registers_.size(), madeTables_.size()); i++)
      if (madeTables_[i]) isOurs_[registers_[i]] = true;
    madeTables_.clear();
  }

  void read(int index) {
    if (index < 0 || index >= int(registers_.size())) return;
    const size_t local = registers_[index];
    // The instruction that computes the local's first value may read its register. That isn't a
    // use.
    if (f_.locals[local].startpc != position_) isRead[local] = true;
  }

  /// Records that the register gets a new value. `isOurs` says whether this is a table created in
  /// this function.
  void write(int index, bool isOurs) {
    if (index < int(registers_.size())) {
      isOurs_[registers_[index]] = isOurs;
    } else {
      madeTables_.resize(index);  // forgets higher registers, which are free again
      madeTables_.push_back(isOurs);
    }
  }

  /// Returns whether this instruction only runs under a condition: a test and a jump are right
  /// before it.
  bool isBehindTest() const {
    using enum Opcode;
    if (position_ < 3 || f_.code[position_ - 2].opcode != JMP) return false;
    const Opcode test = f_.code[position_ - 3].opcode;
    return test == TEST || test == TESTSET || test == EQ || test == LT || test == LE;
  }

  void process(const Instruction& now) {
    processReads(now);
    // The instruction that creates a function is followed by one for each of its upvalues.
    if (upvalues_ > 0) {
      upvalues_--;
      return;
    }
    if (now.opcode == Opcode::CLOSURE) upvalues_ = f_.functions.at(now.Bx).upvalueCount;
    processWrites(now);
  }

  void processWrites(const Instruction& now) {
    switch (now.opcode) {
      using enum Opcode;
      case NEWTABLE:
        // In `x or {}`, the value may also be x.
        return write(now.A, !isBehindTest());
      case CALL:
        for (int i = 0; i < std::max(now.C - 1, 1); i++) write(now.A + i, false);
        return;
      case SETGLOBAL:
      case SETUPVAL:
      case SETTABLE:
      case SETLIST:
      case JMP:
      case EQ:
      case LT:
      case LE:
      case TEST:
      case TAILCALL:
      case RETURN:
      case CLOSE:
        return;
      default:
        return write(now.A, false);
    }
  }

  void processReads(const Instruction& now) {
    const auto [opcode, A, B, C, Bx] = now;
    const bool isLocal = A < int(registers_.size());
    switch (opcode) {
      using enum Opcode;
      case MOVE:
      case UNM:
      case NOT:
      case LEN:
      case TESTSET:
        return read(B);
      case EQ:
      case LT:
      case LE:
      case SELF:
      case ADD:
      case SUB:
      case MUL:
      case DIV:
      case MOD:
      case POW:
        read(B);
        return read(C);
      case SETGLOBAL:
      case SETUPVAL:
      case TEST:
        return read(A);
      case GETTABLE:
        if (A != B) read(B);
        return read(C);
      case SETTABLE:
        if (isLocal && !isOurs_[registers_[A]]) read(A);
        read(B);
        return read(C);
      case CONCAT:
        for (int i = B == A ? B + 1 : B; i <= C; i++) read(i);
        return;
      case CALL:
      case TAILCALL:  // its results take the place of the function and its arguments
        for (int i = C >= 2 ? A + C - 1 : A; i < A + B; i++) read(i);
        return;
      case RETURN:
        for (int i = A; i < A + B - 1; i++) read(i);
        return;
      default:
        return;
    }
  }

  const FunctionDescription& f_;
  int position_;
  int upvalues_ = 0;               // instructions for upvalues that still follow
  size_t next_ = 0;                // the first local that hasn't begun
  std::vector<size_t> registers_;  // the local that each register holds
  std::vector<bool> isOurs_;       // for each local, whether it holds a table created here
  std::vector<bool> madeTables_;   // the same for the registers above the locals
};

/// Returns for each local whether it is a named loop variable.
std::vector<bool> loopLocals(const FunctionDescription& f) {
  std::vector<bool> areInLoops;
  int next = 0;
  for (const auto& [name, startpc, endpc] : f.locals) {
    areInLoops.push_back(next > 0);
    if (next > 0) {
      --next;
    } else if (name == "(for step)") {
      next = 1;
    } else if (name == "(for control)") {
      next = f.code.at(endpc - 2).C;  // how many variables the loop has
    }
  }
  return areInLoops;
}

}  // namespace

void findUnusedLocals(const FunctionDescription& f, ScriptWarnings& warnings) {
  const std::vector<bool> isRead = Pass(f).isRead;
  const std::vector<bool> areInLoops = loopLocals(f);
  for (size_t i = 0; i < f.locals.size(); i++) {
    const auto& local = f.locals[i];
    if (isRead[i] || isIgnoredLocal(local.varname) || f.isHidden(i)) continue;
    const char* kind = int(i) < f.parameterCount() ? "parameter"
                       : areInLoops[i]             ? "loop-local"
                                                   : "local";
    warnings.push_back({kind, local.varname, f.lineOf(local)});
  }
  for (const FunctionDescription& inner : f.functions) findUnusedLocals(inner, warnings);
}

}  // namespace talvo

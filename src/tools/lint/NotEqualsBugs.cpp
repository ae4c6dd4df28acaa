/*
 * Looks in each function for a NOT directly followed by an EQ that compares its result with a
 * constant.
 */
#include "tools/lint/NotEqualsBugs.h"

namespace talvo {

void findNotEqualsBugs(const FunctionDescription& f, ScriptWarnings& warnings) {
  for (size_t i = 1; i < f.code.size(); i++) {
    const Instruction& negation = f.code[i - 1];
    const Instruction& comparison = f.code[i];
    if (negation.opcode != Opcode::NOT || comparison.opcode != Opcode::EQ) continue;
    // The negated value may be on either side, as in `'x' == not a`. A register on the other side
    // gives null, since its value isn't known.
    const Value* other = comparison.B == negation.A   ? f.constantOf(comparison.C)
                         : comparison.C == negation.A ? f.constantOf(comparison.B)
                                                      : nullptr;
    // `not a == true` can be true, so booleans are left out.
    if (other && !other->isBoolean()) warnings.push_back({"notequals", "", f.lines[i]});
  }
  for (const FunctionDescription& inner : f.functions) findNotEqualsBugs(inner, warnings);
}

}  // namespace talvo

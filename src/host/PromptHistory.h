#pragma once

// What was typed at earlier prompts, in a file that only the user can read. Lines that sign
// somebody in are left out, since they have passwords.

#include <string>
#include <vector>

namespace talvo::PromptHistory {

/// The oldest first.
std::vector<std::string> read();
void keep(const std::vector<std::string>& texts);

}  // namespace talvo::PromptHistory

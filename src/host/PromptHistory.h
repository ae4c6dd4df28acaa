#pragma once

// The lines that were typed at earlier prompts, kept in a file that only the user can read. Lines
// that may contain a password, such as calls of `signIn`, aren't stored.

#include <string>
#include <vector>

namespace talvo::PromptHistory {

/// Returns the lines that were typed at earlier prompts, oldest first.
std::vector<std::string> read();
/// Stores the newest of these lines for later prompts, in place of those stored before. Does
/// nothing if the file can't be written.
void store(const std::vector<std::string>& texts);

}  // namespace talvo::PromptHistory

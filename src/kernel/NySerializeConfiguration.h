#pragma once

// Converts a configuration to the text of "config-kernel.lua", with one statement for each entry.
// Configuration::apply reads the same entries back, but numbers keep only 14 digits.

#include "kernel/Configuration.h"

namespace talvo {

/// Leaves out the entries that the file can't hold, and calls `warn` for each: names that aren't
/// identifiers, and values other than texts, numbers and booleans.
std::string NySerializeConfiguration(const Configuration& configuration,
                                     const Configuration::Warn& warn);

}  // namespace talvo

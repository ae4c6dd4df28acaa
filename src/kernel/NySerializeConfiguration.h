#pragma once

// Writes a configuration as the text of "config-kernel.lua", one statement for each entry. The
// reader in kernel/Configuration.h gives the same entries back; numbers keep 14 digits.

#include "kernel/Configuration.h"

namespace talvo {

/// Warns of every entry that has no place in that file: names that are no identifiers, and values
/// other than texts, numbers and booleans.
std::string NySerializeConfiguration(const Configuration& configuration,
                                     const Configuration::Warn& warn);

}  // namespace talvo

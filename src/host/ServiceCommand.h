#pragma once

// The command `talvo service [PORT]`: the cloud service inside the program, served to the programs
// on this machine, so that several data folders can share one.

#include <string>
#include <vector>

#include "host/Terminal.h"

namespace talvo::ServiceCommand {

/// Prints the line with which others are configured to use the service, and serves until Ctrl-C.
void run(Terminal& terminal, Universe& universe, const std::vector<std::string>& arguments);

}  // namespace talvo::ServiceCommand

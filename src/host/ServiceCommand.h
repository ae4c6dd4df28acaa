#pragma once

// The command `talvo service [PORT]`: lets other programs on this machine use the cloud service
// inside this one. Then several data folders, such as those of two devices, share one service.

#include <string>
#include <vector>

#include "host/Terminal.h"

namespace talvo::ServiceCommand {

/// Prints the configuration line that other programs need to use the service, and answers requests
/// until Ctrl-C. Without a port as argument, it uses any free one.
void run(Terminal& terminal, Universe& universe, const std::vector<std::string>& arguments);

}  // namespace talvo::ServiceCommand

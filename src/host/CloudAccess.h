#pragma once

// The program's way to servers. Unless its configuration names another cloud service, it uses the
// one inside it, whose photos lie among the program's data.

#include "platform/HxHttpClientImp_native.h"
#include "service/Identity.h"

namespace talvo {

class Process;

/// The app as it signs people in, with a new secret.
cloud::Client newClient(const Process& process);

/// Where the service inside the program keeps everything.
std::string serviceFolder(const Process& process);
/// `others` reaches all other servers.
void provideCloudService(Process& process, std::shared_ptr<HxHttpClientImp_native> others);

}  // namespace talvo

#pragma once

// How the program reaches servers. It has a cloud service of its own, which it uses unless its
// configuration names another one.

#include "platform/HxHttpClientImp_native.h"
#include "service/Identity.h"

namespace talvo {

class Process;

/// Returns the id and a new random secret with which the app identifies itself to the service.
cloud::Client newClient(const Process& process);

/// Returns the folder in which the program's own cloud service keeps accounts and photos.
std::string serviceFolder(const Process& process);
/// Adds the program's own cloud service to the process. The process then gets an HTTP client that
/// sends requests to this service, and passes requests to all other servers on to `others`.
void provideCloudService(Process& process, std::shared_ptr<HxHttpClientImp_native> others);

}  // namespace talvo

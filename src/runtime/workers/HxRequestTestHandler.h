#pragma once

// The echo worker: answers in every way that a worker can, for tests of messaging and of what lies
// between a client and its worker.
//
//   echo(values...)            the number of values, then the values
//   echoDelay(seconds, value)  the value, after a while
//   sendError(text)            an error
//   counterE(first, last)      one number every 0.1 seconds
//   setPref(key, value)        sets a preference on the worker's thread

namespace talvo {

class ModuleRegistry;

namespace HxRequestTestHandler {
void addTo(ModuleRegistry& registry);
}

}  // namespace talvo

#pragma once

// The echo worker, for tests of messaging. It answers in every way that a worker can:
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

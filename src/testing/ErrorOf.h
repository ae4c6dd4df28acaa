#pragma once

#include <string>

#include "core/Error.h"

namespace talvo {

/// Returns the message of the Error that `call` raises, or "no error".
template <class F>
std::string errorOf(F call) {
  try {
    call();
  } catch (const Error& error) {
    return error.message();
  }
  return "no error";
}

}  // namespace talvo

#pragma once

#include <string>

#include "core/Error.h"

namespace talvo {

/// The message of the Error that the call raises, or "no error".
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

#include "core/LkCancelErrors.h"

bool talvo::LkCancelErrors::isCancelError() {
  try {
    throw;
  } catch (const CancelError&) {
    return true;
  } catch (...) {
    return false;
  }
}

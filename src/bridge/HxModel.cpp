#include "bridge/HxModel.h"

namespace talvo {

void HxModel::onClose() {
  valueB->close();
  events.clear();
  models.clear();
}

}  // namespace talvo

#include "bridge/HxModel.h"

namespace talvo {

ModelSource ModelSource::of(const Value& value) {
  if (auto* model = value.as<HxModel>()) return Ref<HxModel>(model);
  if (auto* behavior = value.as<BehaviorNode>()) return AnyBehavior(behavior);
  if (auto* promise = value.as<LkPromise>()) return AnyPromise(promise);
  throw Error("valueB should be a behavior");
}

void HxModel::onClose() {
  valueB->close();
  events.clear();
  models.clear();
}

}  // namespace talvo

#include "extras/HxZuAssetInfo.h"

#include "core/HxArguments_uuid.h"
#include "core/ModuleRegistry.h"

namespace talvo {

void HxZuAssetInfo::addTo(ModuleRegistry& registry) {
  registry.add("HxZuAssetInfo", [](Module& module) {
    module.functions.emplace(
        "makeAssetInfo", Function([](Uuid id, double aspectRatio, std::optional<Uuid> thumbnailMD5,
                                     std::optional<bool> isVideo, std::optional<double> duration) {
          Table info{{"id", id.text()},
                     {"aspectRatio", aspectRatio},
                     {"isVideo", isVideo},
                     {"duration", duration}};
          if (thumbnailMD5) info.set("thumbnailMD5", thumbnailMD5->text());
          return info;
        }));
    module.functions.emplace("makeArray", Function([](uint32_t count) {
                               if (count == 0) throw Error("HxZuAssetInfo.makeArray: no records");
                               Table array;
                               array.reserve(count);
                               return array;
                             }));
    module.functions.emplace(
        "encodeSql", Function([](const Rows& rows) {
          return Table{{"count", rows.size()}, {"photos", make<DataBlob>(rows.block())}};
        }));
  });
}

}  // namespace talvo

#pragma once

// The worker that decodes renditions, for everybody who shows pictures:
//
//   auto decoder = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
//   Promise<Ref<LkImage>> image = decoder->requestP(LkJpegDecodeServiceEPInit::decode(jpeg, 720));

#include "core/PlainValues.h"
#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace LkJpegDecodeServiceEPInit {

inline constexpr const char* kWorker = "LkJpegDecodeServiceEPInit";
/// Decodes the JPEG in `data`, a DataBlob; see LkJpegDecodeService::decode. Fails if the bytes
/// can't be decoded.
inline constexpr Ask<Ref<LkImage>(Value data, std::optional<double> size)> decode{"decode"};
using MadeRenditions = Promise<Ref<DataBlob>, Ref<DataBlob>, Ref<DataBlob>>;
/// Makes the renditions thumbnail, thumbnail2x and preview of a photo or video again, from the
/// original file at `path` and the record `develop` of the document.
inline constexpr Ask<MadeRenditions(std::string path, bool isVideo, Table develop)> makeRenditions{
    "makeRenditions"};

void addTo(ModuleRegistry& registry);

}  // namespace LkJpegDecodeServiceEPInit

}  // namespace talvo

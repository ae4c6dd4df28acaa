#pragma once

// The worker that decodes renditions, one for all who show pictures:
//
//   auto decoder = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
//   Promise<Ref<LkImage>> image = decoder->requestP(LkJpegDecodeServiceEPInit::decode(jpeg, 720));

#include "core/PlainValues.h"
#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace LkJpegDecodeServiceEPInit {

inline constexpr const char* kWorker = "LkJpegDecodeServiceEPInit";
/// See LkJpegDecodeService::decode. Bytes that can't be decoded are an error.
inline constexpr Ask<Ref<LkImage>(Value data, std::optional<double> size)> decode{"decode"};
/// The three renditions of a photo or video, made anew from its original and the record `develop`
/// of its document: thumbnail, thumbnail2x, preview.
using MadeRenditions = Promise<Ref<DataBlob>, Ref<DataBlob>, Ref<DataBlob>>;
inline constexpr Ask<MadeRenditions(std::string path, bool isVideo, Table develop)> makeRenditions{
    "makeRenditions"};

void addTo(ModuleRegistry& registry);

}  // namespace LkJpegDecodeServiceEPInit

}  // namespace talvo

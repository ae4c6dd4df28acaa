#pragma once

// The worker that decodes renditions, one for all who show pictures:
//
//   auto decoder = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
//   Promise<Ref<LkImage>> image = decoder->requestP(LkJpegDecodeServiceEPInit::decode(jpeg, 720));

#include "core/PlainValues.h"
#include "runtime/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace LkJpegDecodeServiceEPInit {

inline constexpr const char* kWorker = "LkJpegDecodeServiceEPInit";
/// See LkJpegDecodeService::decode. Bytes that can't be decoded are an error.
inline constexpr Ask<Ref<LkImage>(Value data, std::optional<double> size)> decode{"decode"};

void addTo(ModuleRegistry& registry);

}  // namespace LkJpegDecodeServiceEPInit

}  // namespace talvo

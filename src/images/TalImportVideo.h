#pragma once

#include "core/Table.h"

namespace talvo::TalImportVideo {

/// Looks at a video that is about to be imported. LkImportJpegService.h says what a request and its
/// answer hold.
Table analyzeVideo(const Table& request);

}  // namespace talvo::TalImportVideo

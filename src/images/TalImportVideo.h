#pragma once

#include "core/Table.h"

namespace talvo::TalImportVideo {

/// Analyses a video that is about to be imported: reads its metadata and makes its renditions.
/// LkImportJpegService.h lists the fields of the request and of the answer.
Table analyzeVideo(const Table& request);

}  // namespace talvo::TalImportVideo

/*
 * Collects times in memory and turns them into charts. begin opens a request, without which
 * recordStage ignores the photo. recordStage fills a row of times that it shares with the
 * rendition's ring buffer, so the row can outlive the request, which is dropped once all
 * renditions recorded so far are delivered. The list of recent previews is separate and needs no
 * request.
 */
#include "media/RenditionTimings.h"

#include <algorithm>
#include <ranges>

#include "core/HxTimer.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

constexpr const char* kBuffers[] = {"start",        "thumbnail", "thumbnail2x",
                                    "smallPreview", "preview",   "master"};

}  // namespace

void RenditionTimings::begin(const std::string& photoId, std::optional<double> time) {
  // Requests for photos that never arrived would accumulate.
  constexpr size_t kMost = 10000;
  // This also drops requests that are still in progress, whose later stages are then ignored.
  if (requests_.size() >= kMost) requests_.clear();
  // A photo that is requested again while its request is open keeps the first start time.
  requests_.try_emplace(photoId, Request{time.value_or(HxTimer::now()), {}});
}

void RenditionTimings::recordStage(const std::string& photoId, const std::string& rendition,
                                   Stage stage) {
  auto found = requests_.find(photoId);
  if (found == requests_.end()) return;
  Request& request = found->second;
  auto& times = request.renditions[rendition];
  if (!times) {
    times = std::make_shared<Times>();
    // The titles have to be in the order of Stage, because a row's values are matched to them by
    // position.
    HxDiagnosticLogRingBuffer::Options options{
        .titles = {"start", "md5QueryResult", "md5", "startDownload", "finishDownload", "deliver"}};
    buffers_.try_emplace(rendition, options).first->second.addDeferred([times] {
      Values row;
      for (const auto& time : *times) row.push(time ? Value(*time) : Value());
      return row;
    });
  }
  auto isDelivered = [](const std::shared_ptr<Times>& times) {
    return (*times)[static_cast<size_t>(Stage::deliver)].has_value();
  };
  if (isDelivered(times)) return;
  auto& time = (*times)[static_cast<size_t>(stage)];
  // For a request made at 100.0, a stage reached at 101.5 is stored as 1.5.
  if (!time) time = HxTimer::now() - request.start;
  // This has to stay the last step, since `request` and `times` refer into the entry that is
  // erased.
  if (stage == Stage::deliver &&
      std::ranges::all_of(std::views::values(request.renditions), isDelivered))
    requests_.erase(found);
}

Table RenditionTimings::beginPreview(const std::string& photoId, const char* rendition,
                                     const std::string& md5Hint) {
  constexpr size_t kMost = 10;
  if (recentPreviews_.size() == kMost) recentPreviews_.pop_front();
  return recentPreviews_.emplace_back(Table{{"photoId", photoId},
                                            {"md5hint", md5Hint.empty() ? Value() : Value(md5Hint)},
                                            {"renditionName", rendition},
                                            {"time_00", LkDate::timeInIso8601Format()}});
}

void RenditionTimings::recordPreviewMd5(const std::string& photoId, const std::string& md5) {
  // The photo may have several records. A later MD5 replaces the earlier one and its time in all
  // of them.
  for (Table& preview : recentPreviews_) {
    if (preview["photoId"] != photoId) continue;
    preview.set("md5", md5);
    preview.set("time_md5", LkDate::timeInIso8601Format());
  }
}

Table RenditionTimings::recentPreviews() const {
  Table previews;
  for (const Table& preview : recentPreviews_) previews.append(preview);
  return previews;
}

Table RenditionTimings::visualize() {
  Table charts;
  int number = 0;
  // Names without a buffer are counted as well, so the chart of "preview" is "5_preview" even if
  // it's the only one.
  for (const char* name : kBuffers) {
    number++;
    if (auto buffer = buffers_.find(name); buffer != buffers_.end())
      charts.set(std::to_string(number) + "_" + name,
                 Table::list(buffer->second.visualize("boxAndWhisker")));
  }
  return charts;
}

}  // namespace talvo

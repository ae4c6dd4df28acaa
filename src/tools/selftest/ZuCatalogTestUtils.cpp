/*
 * Fills a catalog with generated photos and replaces worker threads for scripts under test.
 * importPhotosP encodes one small picture, makes a distinct file of it for each photo, and adds
 * the photos in turn with metadata from infoOf. makeWorkerThreadMock returns a module table whose
 * make hands out real workers for the listed modules and tables from idleWorker for the others.
 */
#include "tools/selftest/ZuCatalogTestUtils.h"

#include "core/Format.h"
#include "images/Jpeg.h"
#include "import/ZuCatImport.h"
#include "runtime/workers/HxWorkerThread.h"
#include "util/LkData.h"

namespace talvo {

namespace {

constexpr int kSide = 16;

// Builds the metadata of one photo. Only the capture date, the file name with its URL, and the
// digest depend on the arguments, so tests can rely on the rest being the same for each photo.
Table infoOf(const Table& photo, const std::string& fileName, std::string_view bytes) {
  const Value& date = photo["captureDate"];
  // Writes a set as a table with its members as keys: {"hawaii"} becomes {hawaii = true}.
  auto set = [](std::initializer_list<const char*> names) {
    Table result;
    for (const char* name : names) result.set(name, true);
    return result;
  };
  // Photos without a date of their own all get the same one, so a test that depends on their order
  // has to give dates.
  return {{"_localOnly", Table{{"localUrl", "/fake/path/to/fake/file/" + fileName}}},
          {"captureDate", date.isAbsent() ? "1973-03-08T00:37:24" : date},
          {"width", kSide},
          {"height", kSide},
          {"importSource", Table{{"fileCreationDate", "2004-11-02T08:37:24"},
                                 {"fileName", fileName},
                                 {"filePath", "/fake/path/to/fake/file/%"},
                                 {"fileSize", 13493},
                                 {"folder", "/fake/path/to/fake"},
                                 {"folderPath", "/fake/path/to/fake"},
                                 {"sha256", LkData::digest(bytes, "SHA256")}}},
          {"keywords", set({"hawaii"})},
          {"place", Table{{"details", Table::list({"Waikiki", "Honolulu", "Hawaii"})}}},
          {"people", set({"Ada", "Ben", "Cleo", "Dan"})}};
}

// Answers at once where a script may wait: requestP resolves with true. The event of requestE
// comes from a new source that nothing here fires, and close has no effect, so it may be called
// repeatedly.
Table idleWorker() {
  return {
      {"requestP", Function([](Args) { return AnyPromise(Promise<bool>(Outcome::data(true))); })},
      {"requestE", Function([](Args) { return Event(LkReactive::sourceE()); })},
      {"requestB", Function([](Args) { return LkReactive::constantB(); })},
      {"close", Function([](Args) {})}};
}

}  // namespace

Table ZuCatalogTestUtils::makeWorkerThreadMock(const Table& allowed) {
  // Captures the list by value, because scripts call make after this function has returned, when
  // the reference would no longer be valid.
  auto makeWorker = [allowed](std::string_view module, Value argument) -> Value {
    for (const Value& name : allowed.items())
      if (name == module) return make<HxWorkerThread>(module, argument);
    return idleWorker();
  };
  return {{"make", Function(makeWorker)}, {"kNilValue", Table{{"n", 1}}}};
}

// The catalog is held by reference while the coroutine waits, so it has to live until the import
// is done.
Running<void> ZuCatalogTestUtils::importPhotosP(Catalog& catalog, Value photos) {
  // A number is cut to a whole one, 2.9 to 2, and must not be negative. Anything else has to be a
  // list. With 0 or an empty list, nothing is imported.
  const size_t count =
      photos.isNumber() ? static_cast<size_t>(photos.number()) : photos.table().length();
  const std::string picture = Jpeg::encode(Bitmap({kSide, kSide}), Jpeg::kRenditionQuality);
  // Counts from 1, as Lua lists do. The number is the index in the list, the end of the file's
  // bytes and part of the default name: the third photo becomes fakeFile03.jpg.
  for (size_t number = 1; number <= count; number++) {
    const Table photo = photos.isNumber() ? Table() : photos.table()[number].table();
    const Value& name = photo["fileName"];
    const std::string fileName =
        name.isText() ? name.toText() : formatText("fakeFile%02d.jpg", number);
    // Bytes after the end of a picture are ignored, so this only makes each file different.
    const std::string bytes = picture + std::to_string(number);
    const Ref<DataBlob> data = make<DataBlob>(SharedBytes(bytes));
    const ZuCatImport::NewPhoto added{.imageInfo = infoOf(photo, fileName, bytes),
                                      .thumbData = data,
                                      .previewData = data,
                                      .thumbnail2xData = data,
                                      .originalData = data,
                                      .originalPath = "/fake/path/to/fake/file/%"};
    // Waits before the next photo is made, so they are added in the order of the list, and an
    // error leaves the remaining ones out.
    co_await ZuCatImport::addPhotoP(catalog, added);
  }
}

}  // namespace talvo

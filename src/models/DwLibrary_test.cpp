/*
 * Follows an album through the newer library model: it is created with a photo, its settings are
 * opened and extended by a host's function, and then two creations and a rename fail on purpose.
 * At the end the queue of errors must hold the code of each failure.
 */
#include "models/DwLibrary.h"

#include "bridge/DwUtils.h"
#include "models/ModelsFixture.h"

namespace talvo {
namespace {

struct DwLibraryTest : ModelsFixture {};

TEST_F(DwLibraryTest, TellsWithACodeWhatFailed) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  auto newer = DwLibrary::makeLibraryModel(catalogId);
  const Values norway{"Norway", false, Table::list({photo})};
  const std::string album = resultOf(newer, "createAlbumAndShareP", norway).toText();
  auto settings = open(newer, "albumSharingViewModel", {album});
  EXPECT_THAT(shown(settings), testing::AllOf(testing::HasSubstr("name = \"Norway\""),
                                              testing::HasSubstr("shared = false")));
  // A host can change an existing screen with a function of its own.
  device.process().modules().add("Host", [](Module& module) {
    // The model opened below looks this function up as "Host.shout", so the module has to be added
    // first.
    module.functions.emplace("shout", Function([](Ref<HxModel> base) {
                               DwUtils::Extension louder;
                               louder.valueMapFn = [](const Value& shown) {
                                 return shown.table()["name"].toText() + "!";
                               };
                               return Value(DwUtils::extendModel(base, louder).model);
                             }));
  });
  auto extended = open(settings, "TEMP_extendedModel", {"Host.shout"});
  EXPECT_EQ(shown(extended), "Norway!");
  // `settings` is used again below, so closing the extension must leave its base open.
  extended->close();
  auto madeOf = [&](const Values& values) {
    return outcomeOf(newer->models.find("createAlbumAndShareP")->second(values).promise);
  };
  EXPECT_EQ(madeOf(norway), "error, NameExists");
  // The two spaces are trimmed to an empty name.
  EXPECT_EQ(madeOf({"  ", false, Table()}), "error, InvalidName");
  resultOf(newer, "createAlbumAndShareP", {"Sweden", false, Table()});
  // Without its spaces, and regardless of case, this is the name of the album created just before,
  // so the rename fails. The error carries the trimmed name as its title.
  send(settings, "commit", {" sweden "});
  auto errors = TalvoErrors::pendingErrorsModel();
  EXPECT_THAT(shown(errors),
              testing::AllOf(
                  testing::HasSubstr("create_album_already_exists_error"),
                  testing::HasSubstr("errorCode = \"create_album_error"),
                  testing::HasSubstr(
                      "albumTitle = \"sweden\",errorCode = \"rename_album_already_exists_error")));
  for (const auto& model : {settings, errors, newer}) model->close();
}

}  // namespace
}  // namespace talvo

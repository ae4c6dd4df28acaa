#include "host/PictureEditor.h"

#include <cmath>

#include "core/Format.h"
#include "images/Renditions.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "tools/prompt/PromptModel.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

double within(double least, double most, const Value& name, const Value& value) {
  if (value.number() >= least && value.number() <= most) return value.number();
  throw Error(formatText("%s must be between %s and %s", name, least, most));
}

DevelopSettings changed(DevelopSettings settings, const Table& changes) {
  for (auto [name, value] : changes) {
    if (name == "exposure") {
      settings.exposure = within(-5, 5, name, value);
    } else if (name == "contrast") {
      settings.contrast = within(-1, 1, name, value);
    } else if (name == "turn") {
      const double turns = within(-360, 360, name, value) / 90;
      if (turns != std::floor(turns)) throw Error("turn must be a multiple of 90 degrees");
      for (int i = 0; i < (static_cast<int>(turns) + 4) % 4; i++) settings.turnRight();
    } else {
      throw Error("There is no setting " + name.toText() + "; use exposure, contrast or turn");
    }
  }
  return settings;
}

/// Converts the editor's settings to the fields of the photo's document.
Table recordOf(const Table& settings) {
  Table record{{"userOrientation", settings["userOrientation"]}};
  const std::pair<const char*, const char*> fields[] = {
      {"xmpBase", "xmpBase"}, {"xmpLook", "xmpLook"}, {"xmpSingleBlock", "TEMP_XMP"}};
  for (const auto& [given, kept] : fields)
    if (settings[given] != "") record.set(kept, settings[given]);
  return record;
}

/// Returns the settings for the editor's event "apply", with the photo rendered accordingly.
Table rendered(const Table& editing, const Table& changes) {
  const Table source = editing["originalAndOrProxy"].table();
  const Value& path =
      source["encodedImagePath"].isText() ? source["encodedImagePath"] : source["proxyDNGPath"];
  if (!path.isText()) throw Error("The photo's file isn't available now");
  const Outcome file = LkFileUtils::readFile(path.toText());
  const std::string bytes = file.valuesOrThrow()[0].toText();
  const Picture picture(bytes);
  const DevelopSettings settings =
      changed(DevelopSettings::of(recordOf(editing["settings"].table())), changes);
  const Renditions renditions = Renditions::of(picture, settings);
  const Size size = settings.sizeOf(picture.size());
  return {{"xmpBase", settings.toXmp()},
          {"xmpLook", ""},
          {"userOrientation", settings.userOrientation},
          {"croppedWidth", size.width},
          {"croppedHeight", size.height},
          {"preview", LkData::make(renditions.preview)},
          {"thumbnail", LkData::make(renditions.thumbnail)},
          {"highDpiThumbnail", LkData::make(renditions.thumbnail2x)}};
}

bool isReady(const Value& editor) {
  return editor.isTable() && editor.table()["settings"].isTable() &&
         editor.table()["originalAndOrProxy"].isTable();
}
/// Opens the editor of a photo. Resolves with the editor's model and its value.
Promise<Ref<PromptModel>, Table> openP(Ref<PromptModel> photo) {
  const auto editor = co_await Promise<Ref<PromptModel>>(photo->openP("develop", {}));
  editor->isShown = false;  // print changes of the photo, not of its editor
  const Value shown =
      co_await LkReactivePromiseBridge::behaviorToPromise(editor->valueB(), isReady);
  co_return {editor, shown.table()};
}

/// Waits until the photo has been saved with these settings. An open editor isn't told of that, so
/// this opens a new one again and again. If saving failed, the pending errors have the reason.
AnyPromise whenSavedP(Ref<PromptModel> photo, Table settings) {
  constexpr double kPause = 0.1;
  constexpr int kLooks = 100;
  for (int look = 0; look < kLooks; look++) {
    co_await HxTimer::afterDelayP(kPause);
    const auto [editor, shown] = co_await openP(photo);
    editor->close();
    const Table now = shown["settings"].table();
    if (now["xmpBase"] == settings["xmpBase"] &&
        now["userOrientation"] == settings["userOrientation"])
      co_return Outcome::data();
  }
  co_return Outcome::error("The edit wasn't saved");
}

AnyPromise developP(Ref<PromptModel> photo, Table changes) {
  const Value known = co_await LkReactivePromiseBridge::behaviorToPromise(
      photo->valueB(), [](const Table& shown) { return shown["canDevelop"].isTable(); });
  const Table canDevelop = known.table()["canDevelop"].table();
  if (canDevelop[1] != true) co_return Outcome::error(canDevelop[2].toText());
  const auto [editor, shown] = co_await openP(photo);
  const Table settings = rendered(shown, changes);
  co_await editor->sendP("apply", Values{settings});
  editor->close();
  co_return whenSavedP(photo, settings);
}

}  // namespace

Described<Value> PictureEditor::command() {
  return {"develop(photo, changes)",
          "edits an open \"loupe\" photo, with changes like {turn = 90, exposure = 0.5}",
          [](const Value& photo, const Table& changes) {
            Ref<PromptModel> model(photo.as<PromptModel>());
            if (!model || !model->models["develop"].isTable())
              throw Error("develop takes a photo: library:open(\"loupe\", id)");
            changed({}, changes);  // raises an Error if a setting is wrong
            return Value(developP(model, changes));
          }};
}

}  // namespace talvo

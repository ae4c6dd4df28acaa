#pragma once

// Base of the tests for models: Ada's library (catalog/CatalogFixture.h), and functions that read
// models, send them events and open sub-models. AppFixture.h has several devices.
//
//   struct CaptionsTest : ModelsFixture {};
//   TEST_F(CaptionsTest, ...) {
//     auto photo = TalLoupeModel::make(catalog->shared(), addPhoto("2012-05-02T08:07:06"), {});
//     send(photo, "setCaption", {"Fjord"});
//     EXPECT_THAT(shown(photo), testing::HasSubstr("Fjord"));
//     photo->close();
//   }

#include "bridge/PendingErrors.h"
#include "catalog/CatalogFixture.h"
#include "images/ImagesModules.h"
#include "import/ImportModules.h"
#include "media/MediaModules.h"
#include "testing/Documents.h"

namespace talvo {

struct ModelsFixture : CatalogFixture {
  ModelsFixture() {
    ImagesModules::addTo(device.process().modules());
    MediaModules::addTo(device.process().modules());
    ImportModules::addTo(device.process().modules());
    PendingErrors::addWorkersTo(device.process().modules());
    setOwner(ada);
  }

  static Ref<HxModel> open(const Ref<HxModel>& from, const char* name, const Values& values = {}) {
    return from->models.find(name)->second(values).model;
  }
  /// Returns the result of a sub-model that is a promise.
  Value resultOf(const Ref<HxModel>& from, const char* name, const Values& values = {}) {
    return dataOf(from->models.find(name)->second(values).promise);
  }
  void send(const Ref<HxModel>& to, const char* event, const Values& values = {}) {
    if (auto work = to->events.find(event)->second(values)) outcomeOf(work);
    world.runFor(1);
  }
  /// Returns the model's value after some seconds, on one line.
  std::string shown(const Ref<HxModel>& model, double seconds = 2) {
    world.runFor(seconds);
    return onOneLine(model->valueB->valueNow());
  }
  /// Returns the errors that the user has seen and not dismissed.
  std::string errors() {
    auto queue = TalErrors::pendingErrorsModel();
    std::string text = shown(queue);
    queue->close();
    return text;
  }
};

}  // namespace talvo

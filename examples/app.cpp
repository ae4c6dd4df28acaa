// An app on Talvo that prints in place of drawing screens: Ada signs up, her photos come into her
// library, and the latest one gets a caption.
//
//   scripts/build release app && build/release/app FOLDER examples/pictures
//
// Everything is kept in FOLDER, also what the cloud service inside the program has.
//
// The comment at the end says how to build an app of your own.

#include <filesystem>
#include <iostream>
#include <set>

#include "accounts/ZuAccountService.h"
#include "bridge/HxModels.h"
#include "host/Host.h"
#include "host/LibraryCommands.h"
#include "host/SignIn.h"
#include "import/ImportMessages.h"
#include "models/Models.h"
#include "models/TalZuAccountService.h"
#include "models/TalZuImportService.h"
#include "reactive/LkReactivePromiseBridge.h"

using namespace talvo;
using LkReactivePromiseBridge::behaviorToPromise;

/// The photos of a grid, the latest first; none until they are known.
Table photosIn(const Table& grid) { return grid["photos"].tableOrEmpty(); }

void showGrid(const Table& grid) {
  std::set<std::string> days;
  for (const Value& photo : photosIn(grid).items())
    days.insert(photo.table()["captureDate"].toText().substr(0, 10));  // 2026-08-02T18:30:00
  if (!days.empty())
    std::cout << "photos: " << photosIn(grid).length() << ", days: " << days.size() << std::endl;
}

/// What Ada does. At each `co_await` the function waits, but not the thread.
Running<void> useP(Ref<HxModels> models, std::string pictures) {
  // Ada stays signed in when the app ends. Somebody who has an account uses signInP. Most apps show
  // the service's pages instead: see accounts/LoginView.h.
  if (!ZuAccountService::getCurrentUserId()) {
    co_await SignIn::signUpP("ada@example.com", "secret", "Ada", "Example");
  } else if (!TalZuAccountService::defaultCatalog()) {  // the network broke off during the sign-up
    co_await TalZuAccountService::logoutP();
    co_await SignIn::signInP("ada@example.com", "secret");
  }
  const std::string userId = ZuAccountService::getCurrentUserId().value();
  const std::string libraryId = TalZuAccountService::defaultCatalog().value();

  // An app keeps two things open all the time: the errors that its user has to know of, and the
  // permission to load the pictures of a grid.
  auto errors = LibraryCommands::printErrors([](auto& lines, auto&) {
    for (const std::string& line : lines) std::cout << line << std::endl;
  });
  auto loading = LibraryCommands::enablePictureLoading(*models);

  // A screen opens a model by name, and shows its value, which changes. ./talvo lists them all.
  // At first the value is unknown, then its fields arrive one after another. A function that takes
  // a Table isn't called before there is one.
  auto library = models->openModel("TalLibraryService.makeCatalogModel", {libraryId});
  auto grid = library->openModel("allPhotos");
  grid->valueB()->onDataB(&showGrid);
  const Value before = co_await behaviorToPromise(
      grid->valueB(), [](const Table& now) { return now["photos"].isTable(); });

  // The import reports what becomes of each file. A duplicate or a text file adds no photo.
  HxWorkerThread& importWorker = TalZuImportService::importWorker();
  size_t count = photosIn(before.table()).length();
  Event reports = importWorker.requestE(ImportMessages::getStatusCallback());
  reports->onDataE([&count](std::string_view status) { count += status == "imported"; });
  co_await importWorker.requestP(ImportMessages::importFolder(libraryId, userId, pictures, {}));
  reports->close();
  if (count == 0) co_await Outcome::error("There are no photos in " + pictures);
  // The grid follows a moment later.
  const Value full = co_await behaviorToPromise(
      grid->valueB(), [count](const Table& now) { return photosIn(now).length() >= count; });

  // What the user does is sent to the model as an event. The model's value then shows the result.
  const Value id = photosIn(full.table()).items()[0].table()["id"];
  auto photo = library->openModel("loupe", {id});
  photo->postEvent("setCaption", {"Autumn"});
  co_await behaviorToPromise(photo->valueB(),
                             [](const Table& now) { return now["captionText"] == "Autumn"; });
  auto cell = library->openModel("thumbnailCell", {id});
  const Value shown = co_await behaviorToPromise(
      cell->valueB(), [](const Table& now) { return now["image"].isTrue(); });
  std::cout << "The latest photo has its caption, and a "
            << shown.table()["image"].as<LkImage>()->toText() << std::endl;
  library->close();  // and with it what was opened from it
}

int main(int count, char** arguments) try {
  if (count != 3) throw Error("Expected a folder for the app's data, and one with photos");
  // An error in a callback is printed the first time; with `.debug = true`, each time.
  Host host({.data = arguments[1], .print = [](auto line) { std::cerr << line << '\n'; }});
  // An app with windows has an event loop already. It runs a Universe in it: see core/Universe.h.
  ThreadLoop loop(host.process(), "main");
  Universe::Entered entered(loop.universe());
  host.start();
  auto models = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
  auto use = useP(models, std::filesystem::canonical(arguments[2]));
  loop.runUntil([&] { return use->isResolved(); });
  models->close();
  use->outcome().valuesOrThrow();
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}

// An app of your own is a project with Talvo in the folder `talvo`, and this CMakeLists.txt:
//
//   cmake_minimum_required(VERSION 3.25)
//   project(gallery LANGUAGES CXX)
//   add_subdirectory(talvo)
//   add_executable(gallery main.cpp)
//   target_link_libraries(gallery PRIVATE host)
//
// Run talvo/talvo once, which installs what is needed. Then this builds the app:
//
//   CXX=clang++-19 cmake -G Ninja -B build && cmake --build build
//
// Built like this, the app stops with a message if it uses an object on the wrong thread. With
// -D CMAKE_BUILD_TYPE=Release it is much faster, but doesn't check that. With -D CMAKE_CXX_FLAGS=-g
// messages also name the lines of your code that they are about.

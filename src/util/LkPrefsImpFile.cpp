#include "util/LkPrefsImpFile.h"

#include "core/LkLogging.h"
#include "core/LkTableArchiving.h"
#include "platform/Files.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

using LkPathUtils::child;

namespace {
void report(const std::string& message) { LkLogging::log("LkPrefs").error(message); }
}  // namespace

LkPrefsImpFile::LkPrefsImpFile()
    : folder_(child(LkPathUtils::getStandardFilePath("zorvaAppData"), "Preferences")),
      file_(child(folder_, "preferences.hxprefs")) {
  read();
  isSaved_ = isRead_;
}

void LkPrefsImpFile::read() {
  std::string text;
  try {
    text = Files::current().read(file_);
  } catch (const DiskError& error) {
    isRead_ = error.is(std::errc::no_such_file_or_directory);
    // Try again when there is something to write.
    if (!isRead_ && isSaved_) report(error.message());
    return;
  }
  try {
    Table stored = LkTableArchiving::simpleTableFromChunkString(text).valuesOrThrow()[0].table();
    Lock lock(mutex_);
    for (auto [key, value] : stored) values_.try_emplace(std::string(key.text()), value);
    isRead_ = true;
  } catch (const Error& error) {
    report("Can't read the preferences: " + error.message());
    putAside();
  }
}

void LkPrefsImpFile::putAside() {
  Outcome moved =
      LkFileUtils::moveToUniquelyNamedFile(file_, child(folder_, "unreadable preferences.hxprefs"));
  isRead_ = moved.isData();
  report(isRead_ ? "They are kept in " + std::string(moved[0].text()) : moved.message());
}

Value LkPrefsImpFile::getValue(std::string_view key) const {
  Lock lock(mutex_);
  auto found = values_.find(key);
  return found == values_.end() ? Value() : found->second.values()[0];
}

Value LkPrefsImpFile::setValue(std::string_view key, const Value& value) {
  if (value.kind() > Value::Kind::text)
    throw Error("prefs values must be scalar types only (boolean, number, string)");
  Lock writing(writing_);
  const Value previous = getValue(key);
  {
    // Keep a removed key with an absent value. Otherwise reading the file later would restore it.
    Lock lock(mutex_);
    values_.insert_or_assign(std::string(key), PlainValues(value));
  }
  if (!isRead_) read();
  if (!isRead_) putAside();
  isSaved_ = isRead_ && write();
  return previous;
}

bool LkPrefsImpFile::save() {
  Lock writing(writing_);
  if (isSaved_) return true;
  if (!isRead_) read();
  return isSaved_ = isRead_ && write();
}

bool LkPrefsImpFile::write() {
  Table table;
  {
    Lock lock(mutex_);
    for (auto& [key, value] : values_) table.set(key, value.values()[0]);
  }
  Outcome written = LkFileUtils::mkdir(folder_);
  if (written.isData())
    written = LkFileUtils::replaceFile(file_, LkTableArchiving::simpleTableToChunkString(table));
  if (!written.isData() && isSaved_) report("Preferences aren't saved: " + written.message());
  return written.isData();
}

}  // namespace talvo

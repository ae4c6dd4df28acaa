// Modules with which scripts use texts, dates, files and other values. The headers in util/ and
// core/ describe their functions.

#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "runtime/HxRatio.h"
#include "runtime/HxZString.h"
#include "tools/ToolsModules.h"
#include "tools/script/ScriptMethods.h"
#include "util/Json.h"
#include "util/LkData.h"
#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonEncoder.h"
#include "util/LkPathUtils.h"
#include "util/LkPrefs.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using Flag = std::optional<bool>;  // stands for false if it is left out

/// Returns the bytes of a text or a data blob.
std::string bytesOf(const Value& value) {
  // The blob is tried first; whatever isn't one is read as a text. The result is a string of its
  // own, so it stays valid without `value`.
  const auto* data = value.as<DataBlob>();
  return std::string(data ? data->view() : value.text());
}

void addDates(Module& module) {
  using Time = std::optional<double>;
  // `Time` has no default in this function: a time that is left out reaches LkDate as an empty
  // optional. Only the flags are given a value here.
  method(module, "timeNow", LkDate::timeNow);
  method(module, "timeNowForAnimation", LkDate::timeNowForAnimation);
  method(module, "timeIntervalSinceAppLaunch", LkDate::timeIntervalSinceAppLaunch);
  // The parts are six separate results, from the year down to the second, so a script can take the
  // first three and ignore the rest.
  method(module, "currentDateTimeInLocalizedComponents", [] {
    const auto [year, month, day, hour, minute, second] =
        LkDate::currentDateTimeInLocalizedComponents();
    return Values{year, month, day, hour, minute, second};
  });

  // The three formats share one signature, so one helper can give `isLocal` its default of false.
  // A function with another signature needs an entry of its own, like those below.
  auto addFormat = [&](const char* name, std::string (*format)(Time, bool)) {
    method(module, name,
           [format](Time time, Flag isLocal) { return format(time, isLocal.value_or(false)); });
  };
  addFormat("timeInIso8601Format", LkDate::timeInIso8601Format);
  addFormat("timeInIso8601FormatNearestSecond", LkDate::timeInIso8601FormatNearestSecond);
  addFormat("dateInIso8601Format", LkDate::dateInIso8601Format);
  method(module, "timeInIso8601FormatWithTimeZone", LkDate::timeInIso8601FormatWithTimeZone);
  method(module, "timeZoneInIso8601Format", LkDate::timeZoneInIso8601Format);
  method(module, "formatDateTimeAsLocal", LkDate::formatDateTimeAsLocal);
  method(module, "formatDateTimeAsUTC", LkDate::formatDateTimeAsUTC);
  // `isLocal` stands before `days`, so a script that wants the default must still fill its place:
  // addDaysInIso8601Format(time, nil, 3).
  method(module, "addDaysInIso8601Format", [](Time time, Flag isLocal, int days) {
    return LkDate::addDaysInIso8601Format(time, isLocal.value_or(false), days);
  });

  // Returns the date and the rest as two results, not as a list.
  method(module, "splitIso8601DateUptoSeconds", [](std::string_view stamp) {
    const auto [date, rest] = LkDate::splitIso8601DateUptoSeconds(stamp);
    return Values{date, rest};
  });
  method(module, "differenceInDays", LkDate::differenceInDays);
  method(module, "differenceInSeconds", [](std::string_view a, std::string_view b, Flag isLocal) {
    return LkDate::differenceInSeconds(a, b, isLocal.value_or(false));
  });
  method(module, "addTimeInSeconds", LkDate::addTimeInSeconds);
  method(module, "politeDate",
         [](int year, int month, int day) { return LkDate::politeDate(year, month, day); });
}

void addTexts(Module& module) {
  // The parts go into one list, in the order in which split() gives them. A script gets a single
  // table, however many parts there are.
  method(module, "split", [](std::string_view text, std::string_view separator) {
    Table parts;
    for (const std::string& part : LkStringUtils::split(text, separator)) parts.append(part);
    return parts;
  });
  // Lua's own functions only know English letters.
  method(module, "localizedStandardStringCompare", LkStringUtils::localizedStandardStringCompare);
  method(module, "localizedStringCompare", LkStringUtils::localizedStringCompare);
  method(module, "lower", LkStringUtils::lower);
  method(module, "upper", LkStringUtils::upper);
  method(module, "trim", LkStringUtils::trim);

  // bytesOf() lets scripts pass either a text or a data blob. The same holds for convertToHex
  // below, and for `make` and `digest` in LkData.
  method(module, "encodeBase64",
         [](Value bytes) { return LkStringUtils::encodeBase64(bytesOf(bytes)); });
  method(module, "decodeBase64", LkStringUtils::decodeBase64);
  method(module, "decodeBase64AsString", LkStringUtils::decodeBase64AsString);
  method(module, "convertToHex",
         [](Value bytes) { return LkStringUtils::convertToHex(bytesOf(bytes)); });
  method(module, "escapeHtml", LkStringUtils::escapeHtml);
  method(module, "getBaseContentType", LkStringUtils::getBaseContentType);
}

void addData(Module& module) {
  method(module, "make", [](Value bytes) { return LkData::make(bytesOf(bytes)); });
  // Gives the bytes of the blob as they are; nothing is decoded here.
  method(module, "toText", [](Ref<DataBlob> data) { return data->view(); });
  method(module, "isData", LkData::isData);
  method(module, "length", LkData::length);
  method(module, "memoryMappedContentsOfFile", LkData::memoryMappedContentsOfFile);
  // valuesOrThrow() turns a failure into an error in the script, so results come back only after a
  // success. Unlike `make`, this takes a blob and doesn't call bytesOf(), so a script makes one
  // from a text first.
  method(module, "saveToUniquelyNamedFile", [](Ref<DataBlob> data, const std::string& path) {
    return Values(LkData::saveToUniquelyNamedFile(*data, path).valuesOrThrow());
  });
  method(module, "digest", [](Value bytes, std::string_view algorithm) {
    return LkData::digest(bytesOf(bytes), algorithm);
  });
  method(module, "close", &Closeable::close);
}

void addFiles(Module& module) {
  method(module, "exists", LkFileUtils::exists);  // returns "file", "directory" or nil
  method(module, "getUniqueFileName",
         [](const std::string& path) { return LkFileUtils::getUniqueFileName(path); });
  // Functions such as replaceFile() and readFile() return an outcome and not plain values, so they
  // are wrapped in orFail(). Functions that return a plain value, such as pathHasExtension(), are
  // called without it.
  method(module, "copy", orFail(LkFileUtils::copy));
  method(module, "move", orFail(LkFileUtils::move));
  // Does its own unwrapping: valuesOrThrow() raises a failure as an error, so a script needn't
  // check a status.
  method(module, "copyToUniquelyNamedFile", [](const std::string& source, std::string_view path) {
    return Values(LkFileUtils::copyToUniquelyNamedFile(source, path).valuesOrThrow());
  });
  method(module, "moveToUniquelyNamedFile", orFail(LkFileUtils::moveToUniquelyNamedFile));
  method(module, "saveToUniquelyNamedFile", orFail(LkFileUtils::saveToUniquelyNamedFile));
  method(module, "readFile", orFail(LkFileUtils::readFile));
  method(module, "replaceFile", orFail(LkFileUtils::replaceFile));
  method(module, "mkdir", orFail(LkFileUtils::mkdir));
  method(module, "remove", orFail(LkFileUtils::remove));
  method(module, "moveToTrash", orFail(LkFileUtils::moveToTrash));
  method(module, "setDoNotBackUpFlag", orFail(LkFileUtils::setDoNotBackUpFlag));

  // The return type must be written out, because one branch returns an empty value and the other a
  // table. A script gets nil if no attributes are found, and has to check for it before it reads a
  // field.
  method(module, "fileAttributesAtPath", [](const std::string& path) -> Value {
    const auto found = LkFileUtils::fileAttributesAtPath(path);
    if (!found) return {};
    return Table{{"fileSize", found->fileSize},
                 {"fileModificationDate", found->fileModificationDate},
                 {"fileModificationDateTimezoneOffset", found->fileModificationDateTimezoneOffset},
                 {"fileCreationDate", found->fileCreationDate},
                 {"fileCreationDateTimezoneOffset", found->fileCreationDateTimezoneOffset}};
  });
  // Returns the free space and the size of the volume.
  method(module, "checkFreeSpaceAtPath", [](const std::string& path) {
    // If the space can't be told, there are no results at all, so both variables in `local free,
    // total = ...` are nil. A script needs to check only the first.
    const auto space = LkFileUtils::checkFreeSpaceAtPath(path);
    return space ? Values{space->free, space->total} : Values();
  });
  method(module, "pathHasExtension", [](std::string_view path, std::string_view extension) {
    return LkFileUtils::pathHasExtension(path, extension);
  });
  // Returns the folder and the file as two results. Without `trim`, false is passed on.
  method(module, "splitFolderAndFile", [](std::string_view path, Flag trim) {
    const auto [folder, file] = LkFileUtils::splitFolderAndFile(path, trim.value_or(false));
    return Values{folder, file};
  });
}

/// Returns the paths of all files in a folder and in its subfolders.
Table filesBelow(const std::string& folder) {
  // The script gets either the whole list or an error, never a part of the list. The enumerator
  // goes through the tree by itself, so the paths arrive here one after the other.
  Table paths;
  LkDirectoryEnumerator files(folder);
  while (auto path = files.nextFile()) paths.append(*path);
  // The failures are looked at after the loop, when the whole tree has been read. The first one
  // ends the call with an error such as "folder/private: reason", and the paths found so far are
  // dropped. Further failures aren't reported.
  for (const auto& [unread, reason] : files.failures()) throw Error(unread + ": " + reason);
  return paths;
}

void addPaths(Module& module) {
  method(module, "getStandardFilePath", LkPathUtils::getStandardFilePath);
  method(module, "child", LkPathUtils::child);
  // The only function of this module that goes through orFail(); `child` joins its arguments
  // without that step.
  method(module, "checkedChild", orFail(LkPathUtils::checkedChild));
  method(module, "parent", LkPathUtils::parent);
  method(module, "leafName", LkPathUtils::leafName);
  method(module, "getTextResourceContent", LkPathUtils::getTextResourceContent);
}

void addTables(Module& module) {
  // The comparison goes at most 10 levels deep unless the script gives another depth. The last
  // argument is fixed, so scripts can't choose it.
  method(module, "deepEquals", [](Value a, Value b, std::optional<int> maxDepth) {
    return LkTableUtils::deepEquals(a, b, maxDepth.value_or(10), true);
  });
  method(module, "deepCopy", [](const Value& value) { return LkTableUtils::deepCopy(value); });
  method(module, "mapArrayToSet",
         [](const Table& list) { return LkTableUtils::mapArrayToSet(list); });
  // Follows the keys one by one, each in the value that the key before it led to: derefOpt(t, "a",
  // "b") looks up "a" in t and then "b" in the result. The loop doesn't stop at an absent value,
  // so it relies on LkTableUtils::derefOpt() to accept one. Without keys, the value itself is
  // returned.
  method(module, "derefOpt", [](Value value, Args keys) {
    for (const Value& key : keys) value = LkTableUtils::derefOpt(value, key);
    return value;
  });
}

void addJson(Module& module) {
  method(module, "to_value", Json::to_value);
  // Only the value is passed on, so a script can't set anything else about the output. For a
  // readable layout there is prettyPrint.
  method(module, "to_string", [](const Value& value) { return Json::to_string(value); });
  method(module, "prettyPrint", LkJsonEncoder::prettyPrint);
}

void addZStrings(Module& module) {
  // A plain text is filled with an empty table beside it. A table carries its text as the first
  // element and is passed on whole, so that fill() can also use its other fields. The replacements
  // are the same in both cases.
  method(module, "fromZString", [](Value zstring, Args replacements) {
    if (!zstring.isTable()) return HxZString::fill(zstring.text(), Table(), replacements);
    return HxZString::fill(zstring.table()[1].text(), zstring.table(), replacements);
  });
  method(module, "fromNativeCodeZString", HxZString::fromNativeCodeZString);
}

}  // namespace

// Small modules are filled by a lambda right here, larger ones by a function above. The names are
// what scripts ask for, so they must stay as they are.
void ToolsModules::addUtilitiesTo(ModuleRegistry& registry) {
  registry.add("HxRatio", [](Module& module) {
    method(module, "reduce", HxRatio::reduce);
    method(module, "add", HxRatio::add);
    method(module, "multiply", HxRatio::multiply);
  });
  registry.add("HxZString", addZStrings);
  registry.add("Json", addJson);
  registry.add("LkData", addData);
  registry.add("LkDate", addDates);
  // Scripts don't get the enumerator itself, only `files`, which runs it to the end in one call.
  registry.add("LkDirectoryEnumerator",
               [](Module& module) { method(module, "files", filesBelow); });
  registry.add("LkFileUtils", addFiles);
  registry.add("LkIdGenerator", [](Module& module) {
    method(module, "uuidInLowercaseHex", LkIdGenerator::uuidInLowercaseHex);
    method(module, "uuid", LkIdGenerator::uuid);
    method(module, "localCounter", LkIdGenerator::localCounter);
  });
  registry.add("LkPathUtils", addPaths);
  registry.add("LkPrefs", [](Module& module) {
    method(module, "get", LkPrefs::get);
    method(module, "set", LkPrefs::set);
    method(module, "prefB", LkPrefs::prefB);
  });
  registry.add("LkStringUtils", addTexts);
  // Only reading a table back goes through orFail(), since a text that comes from elsewhere
  // needn't hold a table. Writing one is registered directly.
  registry.add("LkTableArchiving", [](Module& module) {
    method(module, "simpleTableToChunkString", LkTableArchiving::simpleTableToChunkString);
    method(module, "simpleTableFromChunkString",
           orFail(LkTableArchiving::simpleTableFromChunkString));
    method(module, "isStringValidIdentifier", LkTableArchiving::isStringValidIdentifier);
  });
  registry.add("LkTableUtils", addTables);
}

}  // namespace talvo

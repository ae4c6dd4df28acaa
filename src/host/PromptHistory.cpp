#include "host/PromptHistory.h"

#include <algorithm>

#include "platform/Files.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

constexpr size_t kMost = 500;

std::string folder() { return LkPathUtils::getStandardFilePath("zorvaAppData"); }
std::string path() { return LkPathUtils::child(folder(), "prompt-history"); }

bool hasSecret(std::string_view text) {
  constexpr std::string_view kSigns[] = {"signIn", "signUp", "assword"};
  return std::ranges::any_of(kSigns, [&](auto sign) { return text.find(sign) != text.npos; });
}

}  // namespace

std::vector<std::string> PromptHistory::read() {
  std::vector<std::string> texts;
  const Outcome file = LkFileUtils::readFile(path());
  if (!file.isData()) return texts;
  try {
    const Table kept = Json::to_value(file[0].text()).tableOrEmpty();
    for (const Value& text : kept.items()) texts.push_back(text.toText());
  } catch (const Error&) {  // somebody has edited the file, and it can't be read
  }
  return texts;
}

void PromptHistory::store(const std::vector<std::string>& texts) {
  Table kept;
  for (size_t i = texts.size() - std::min(texts.size(), kMost); i < texts.size(); i++)
    if (!hasSecret(texts[i])) kept.append(texts[i]);
  try {
    auto& files = Files::current();
    auto file = files.makeDraft(folder());
    file->restrictToOwner();
    file->write(Json::to_string(kept));
    if (files.attributes(path())) files.remove(path());
    (void)file->publish(path());
  } catch (const Error&) {  // the history isn't worth an error message
  }
}

}  // namespace talvo

#include <set>

#include "catalog/IndexTables.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using Text = std::string_view;

// The kinds of tags.
constexpr Text kKeyword = "k";
constexpr Text kPerson = "p";
constexpr Text kPlace = "g";

/// The number of place names that are used of one list. n names make n tags, whose total length
/// grows with the square of n, and other members can write such lists into captions.
constexpr size_t kMostPlaces = 20;

// These only know ASCII. All bytes of other characters count as parts of words.
constexpr bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool isControl(char c) { return (c >= 0 && c < ' ') || c == 127; }
constexpr bool isPunctuation(char c) {
  return (c >= '!' && c <= '/') || (c >= ':' && c <= '@') || (c >= '[' && c <= '`') ||
         (c >= '{' && c <= '~');
}

Text withoutTail(Text text) {
  while (!text.empty() &&
         (isSpace(text.back()) || isPunctuation(text.back()) || isControl(text.back())))
    text.remove_suffix(1);
  return text;
}

class Tags {
 public:
  explicit Tags(Emit& emit) : emit_(emit) {}

  void add(Text kind, Text tag, std::optional<std::string> key = {}) {
    std::string lower = key ? std::move(*key) : LkStringUtils::lower(tag);
    if (known_.emplace(kind, lower).second) emit_(tag, lower, kind);
  }

  void addKeys(Text kind, const Field<Table>& field, const Table& asset) {
    if (auto tags = field.in(asset))
      for (auto [tag, value] : *tags)
        if (tag != "_replace") add(kind, tag.toText());
  }

  /// Adds the hashtags in a text, such as #sunset and #"golden hour", as keywords.
  void addHashtags(Text text) {
    for (size_t at = text.find('#'); at != text.npos; at = text.find('#', at + 1)) {
      auto ends = [](char c) {
        return isSpace(c) || isControl(c) || c == '#' || c == '@' || c == ',';
      };
      Text tag = text.substr(at + 1);
      if (tag.empty() || tag[0] == '"' || ends(tag[0])) continue;
      tag = withoutTail(tag.substr(0, std::ranges::find_if(tag, ends) - tag.begin()));
      if (tag.find_first_not_of("0123456789.,") != tag.npos) add(kKeyword, tag);
    }
    for (size_t at = text.find("#\""); at != text.npos; at = text.find("#\"", at + 2)) {
      Text tag = text.substr(at + 2);
      size_t end =
          std::ranges::find_if(tag, [](char c) { return isControl(c) || c == '"'; }) - tag.begin();
      if (end > 0 && end < tag.size() && tag[end] == '"') add(kKeyword, tag.substr(0, end));
    }
  }

  /// Adds a tag for each place in a list that goes from the broadest place to the narrowest. An
  /// absent name gets no tag of its own. Returns false if there was no place.
  bool addPlaces(const std::vector<Text>& names) {
    std::string shown, key;
    bool hasAny = false;
    for (size_t i = 0; i < std::min(names.size(), kMostPlaces); i++) {
      if (!names[i].empty()) {
        shown = std::string(names[i]) + (shown.empty() ? "" : ", " + shown);
        key += (key.empty() ? "" : "<>") + LkStringUtils::lower(names[i]);
      }
      if (shown.empty() || !names[i].data()) continue;
      add(kPlace, shown, key);
      hasAny = true;
    }
    return hasAny;
  }

 private:
  Emit& emit_;
  std::set<std::pair<Text, std::string>> known_;
};

/// Returns the place names in `place.details`. Values that aren't texts become absent names.
std::vector<Text> placeNamesOf(const Table& places) {
  std::vector<Text> names;
  for (auto [place, name] : places) {
    if (!place.isNumber() || place.number() < 1 || place.number() > double(kMostPlaces)) continue;
    names.resize(static_cast<size_t>(place.number()));
    if (name.isText()) names.back() = name.text();
  }
  return names;
}

/// Returns the places in an address that follows "@ " in a text, such as "@ Port Ely, Norland". The
/// broadest place comes first.
std::vector<Text> mentionedPlaces(Text text) {
  size_t at = text.find('@');
  while (at != text.npos && (at + 1 == text.size() || !isSpace(text[at + 1])))
    at = text.find('@', at + 1);
  if (at == text.npos) return {};
  text.remove_prefix(at + 1);
  while (!text.empty() && isSpace(text[0])) text.remove_prefix(1);
  auto ends = [](char c) { return c == '#' || c == '@' || isControl(c); };
  text = withoutTail(text.substr(0, std::ranges::find_if(text, ends) - text.begin()));

  std::vector<Text> names;
  while (!text.empty()) {  // from the end, where the broadest place is
    size_t comma = text.rfind(',');
    Text name = comma == text.npos ? text : text.substr(comma + 1);
    text = comma == text.npos ? Text() : text.substr(0, comma);
    while (!name.empty() && isSpace(name.front())) name.remove_prefix(1);
    while (!name.empty() && isSpace(name.back())) name.remove_suffix(1);
    if (!name.empty()) names.push_back(name);
  }
  return names;
}

void mapTags(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  if (Document::isDeleted(asset) || !IndexTables::hasThumbnail(asset)) return;
  Tags tags(emit);
  tags.addKeys(kKeyword, keywords, asset);
  tags.addKeys(kPerson, people, asset);
  const Text texts[] = {caption.in(asset).value_or(""), eventName.in(asset).value_or("")};
  for (Text text : texts) tags.addHashtags(text);
  auto places = placeNames.in(asset);
  if (places && tags.addPlaces(placeNamesOf(*places))) return;
  for (Text text : texts)
    if (tags.addPlaces(mentionedPlaces(text))) return;
}

}  // namespace

IndexTables::Definition IndexTables::ofTags() {
  return {.tables = {{.sql = "CREATE TABLE tags( tag, lcTag, tagKind )", .map = &mapTags}},
          .indexes = {"CREATE INDEX tags_index ON tags( lcTag, tagKind )"}};
}

}  // namespace talvo

/*
 * Turns one item of the feed into an HTML sentence. The item is first boiled down to its counts,
 * its ownership flag and a table of escaped words. The item's type then picks a function, which
 * picks the sentence by how many users and photos there are and which words exist. Formatting
 * comes last and fills the chosen sentence from the word table. Where the counts or the album's
 * name don't fit a fuller sentence, one that begins with "Someone" takes its place.
 */
#include "models/TalActivityModelStrings.h"

#include "runtime/HxZString.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// The parts of a sentence. Texts that users have written are escaped.
struct Facts {
  // The body calls `nameOf`, which reads `users` and `userCount`, so both must be set in the
  // initializer list. An item without `yourPhotos` counts as somebody else's.
  explicit Facts(const Table& item)
      : isYours(item["yourPhotos"].isTrue()),
        users(item["users"].tableOrEmpty()),
        userCount(users.length()),
        photoCount(item["photos"].tableOrEmpty().length()) {
    words.set("userName", nameOf(1));
    for (const char* number : {"1", "2", "3"})
      words.set(std::string("user") + number + "Name", nameOf(static_cast<size_t>(*number - '0')));
    words.set("numPhotos", photoCount);
    // The three names that a sentence lists are taken off, so five users give 2. The conversion to
    // double comes before the subtraction, because an unsigned count below 3 would wrap round. The
    // negative number that it gives instead reaches no sentence.
    words.set("numUsers", static_cast<double>(userCount) - 3);
    // A word is set only if its text exists. `commentOf` and `albumOf` test for that to choose
    // their sentence, so a missing text must not become an empty word.
    for (const auto& [record, field, word] :
         {std::tuple("album", "name", "albumName"), {"comment", "body", "commentText"}})
      if (const Value text = item[record].tableOrEmpty()[field]; text.isText())
        words.set(word, LkStringUtils::escapeHtml(text));
  }

  // The index starts at 1. Beyond the last user the name is empty, which lets the constructor fill
  // all three names whatever the count is.
  std::string nameOf(size_t index) const {
    if (index > userCount) return "";
    const Table user = users[index].table();
    // A user with neither field still counts as a user and gets the substitute below, so the
    // sentence keeps its form.
    for (const char* field : {"full_name", "fullName"})
      if (user[field].isText()) return LkStringUtils::escapeHtml(user[field]);
    return fromZString("$$$/Activity/RemovedUserNameSubstitution=[removed user]");
  }
  std::string format(const char* zstring) const {
    Table sentence{{1, zstring}};
    // Only words whose placeholder, with its braces, occurs in the sentence are handed over. The
    // search looks at the sentence and not at the inserted texts, so braces that a user has typed
    // add nothing.
    for (auto [word, text] : words)
      if (std::string_view(zstring).find("{" + word.toText() + "}") != std::string_view::npos)
        sentence.set(word, text);
    return fromZString(sentence);
  }
  std::string format(const char* ofOthers, const char* ofYours) const {
    return format(isYours ? ofYours : ofOthers);
  }

  const bool isYours;
  const Table users;
  // Must stay below `users`, from which it is computed, since members are initialized in the order
  // of their declaration.
  const size_t userCount;
  const size_t photoCount;
  Table words;
};

// Names the author only if there is exactly one user; none or several give the fallback. The
// number of photos plays no part.
std::string commentOf(const Facts& facts) {
  if (facts.userCount != 1)
    return facts.format(
        "$$$/Activity/Comment/NoNameFallback=Someone commented on a photo.",
        "$$$/Activity/Comment/NoNameFallbackYours=Someone commented on your photo.");
  if (facts.words["commentText"].isText())
    return facts.format(
        "$$$/Activity/Comment/OneUserWithCommentText=<strong>{userName}</strong> commented on a photo: <em>{commentText}</em>",
        "$$$/Activity/Comment/OneUserWithCommentTextYours=<strong>{userName}</strong> commented on your photo: <em>{commentText}</em>");
  return facts.format(
      "$$$/Activity/Comment/OneUserWithoutCommentText=<strong>{userName}</strong> commented on a photo.",
      "$$$/Activity/Comment/OneUserWithoutCommentTextYours=<strong>{userName}</strong> commented on your photo.");
}

// The wording is the same whoever owns the photos. As 0 and 1 are handled first, {numPhotos} is at
// least 2 in the last sentence.
std::string importOf(const Facts& facts) {
  if (facts.userCount != 1 || facts.photoCount == 0)
    return facts.format("$$$/Activity/Import/NoNameFallback=Someone added to this library.");
  if (facts.photoCount == 1)
    return facts.format("$$$/Activity/Import/OnePhoto=<strong>{userName}</strong> added a photo.");
  return facts.format(
      "$$$/Activity/Import/ManyPhotos=<strong>{userName}</strong> added {numPhotos} photos.");
}

// One user and one photo aren't enough here: without the album's name there is nothing to put in
// for {albumName}, so the fallback is used.
std::string albumOf(const Facts& facts) {
  if (facts.userCount != 1 || facts.photoCount == 0 || !facts.words["albumName"].isText())
    return facts.format("$$$/Activity/Album/NoNameFallback=Someone added to an album.");
  if (facts.photoCount == 1)
    return facts.format(
        "$$$/Activity/Album/OnePhoto=<strong>{userName}</strong> added a photo to the album <em>{albumName}</em>.");
  return facts.format(
      "$$$/Activity/Album/ManyPhotos=<strong>{userName}</strong> added {numPhotos} photos to the album <em>{albumName}</em>.");
}

// Once there is a user and a photo, the number of photos matters only for a single user: Ann with
// three photos gives "favorited 3 photos."
std::string favoriteOf(const Facts& facts) {
  if (facts.userCount == 0 || facts.photoCount == 0)
    return facts.format("$$$/Activity/Favorite/NoNameFallback=Someone favorited a photo",
                        "$$$/Activity/Favorite/NoNameFallbackYours=Someone favorited your photo");
  switch (facts.userCount) {
    case 1:
      if (facts.photoCount > 1)
        return facts.format(
            "$$$/Activity/Favorite/OneUserMultiplePhotos=<strong>{userName}</strong> favorited {numPhotos} photos.",
            "$$$/Activity/Favorite/OneUserMultiplePhotosYours=<strong>{userName}</strong> favorited {numPhotos} of your photos.");
      return facts.format(
          "$$$/Activity/Favorite/OneUser=<strong>{userName}</strong> favorited a photo.",
          "$$$/Activity/Favorite/OneUserYours=<strong>{userName}</strong> favorited your photo.");
    case 2:
      return facts.format(
          "$$$/Activity/Favorite/TwoUsers=<strong>{user1Name}</strong> and <strong>{user2Name}</strong> favorited a photo.",
          "$$$/Activity/Favorite/TwoUsersYours=<strong>{user1Name}</strong> and <strong>{user2Name}</strong> favorited your photo.");
    case 3:
      return facts.format(
          "$$$/Activity/Favorite/ThreeUsers=<strong>{user1Name}</strong>, <strong>{user2Name}</strong>, and <strong>{user3Name}</strong> favorited a photo.",
          "$$$/Activity/Favorite/ThreeUsersYours=<strong>{user1Name}</strong>, <strong>{user2Name}</strong>, and <strong>{user3Name}</strong> favorited your photo.");
    case 4:
      return facts.format(
          "$$$/Activity/Favorite/FourUsers=<strong>{user1Name}</strong>, <strong>{user2Name}</strong>, <strong>{user3Name}</strong>, and 1 other favorited a photo.",
          "$$$/Activity/Favorite/FourUsersYours=<strong>{user1Name}</strong>, <strong>{user2Name}</strong>, <strong>{user3Name}</strong>, and 1 other favorited your photo.");
    // Zero has been dealt with above, so this means five users or more. {numUsers} is then at
    // least 2, which fits the plural "others"; four users have their own sentence with "1 other".
    default:
      return facts.format(
          "$$$/Activity/Favorite/FourOrMoreUsers=<strong>{user1Name}</strong>, <strong>{user2Name}</strong>, <strong>{user3Name}</strong>, and {numUsers} others favorited a photo.",
          "$$$/Activity/Favorite/FourOrMoreUsersYours=<strong>{user1Name}</strong>, <strong>{user2Name}</strong>, <strong>{user3Name}</strong>, and {numUsers} others favorited your photo.");
  }
}

}  // namespace

Value TalActivityModelStrings::makeActivityString(const Table& item) {
  const Facts facts(item);
  if (item["type"] == "new comment") return commentOf(facts);
  if (item["type"] == "new asset") return importOf(facts);
  if (item["type"] == "new asset in album") return albumOf(facts);
  if (item["type"] == "new favorite") return favoriteOf(facts);
  // The feed still makes a row for an item of another type, but the row's `title` is absent.
  return {};
}

}  // namespace talvo

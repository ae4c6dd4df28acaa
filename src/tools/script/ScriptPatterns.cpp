#include "tools/script/ScriptPatterns.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "tools/script/ScriptEngine.h"
#include "tools/script/ScriptValues.h"

namespace talvo {

namespace {

/// Returns whether a character belongs to the class %name. In upper case, %name stands for all
/// other characters.
bool isInClass(unsigned char c, unsigned char name) {
  constexpr std::pair<char, int (*)(int)> kClasses[] = {
      {'a', std::isalpha},  {'c', std::iscntrl},
      {'d', std::isdigit},  {'l', std::islower},
      {'p', std::ispunct},  {'s', std::isspace},
      {'u', std::isupper},  {'w', std::isalnum},
      {'x', std::isxdigit}, {'z', [](int c) -> int { return c == 0; }}};
  for (const auto& [known, isIn] : kClasses)
    if (known == std::tolower(name)) return (isIn(c) != 0) != (std::isupper(name) != 0);
  return name == c;
}

/// Looks for a pattern in a text. Positions in both are pointers. The pattern ends with a zero.
class Matcher {
 public:
  Matcher(lua_State* lua, std::string_view text, const char* pattern)
      : lua_(lua), begin_(text.data()), end_(text.data() + text.size()), pattern_(pattern) {}

  /// Returns the end of the match that begins at `place`, or null if there is none.
  const char* matchAt(const char* place) {
    captureCount_ = 0;
    return match(place, pattern_);
  }

  /// Pushes the captures, and returns how many there are. If the pattern has none, the whole match
  /// counts as one, unless `from` is null.
  int pushCaptures(const char* from, const char* to) const {
    const int count = captureCount_ == 0 && from ? 1 : captureCount_;
    luaL_checkstack(lua_, count, "too many captures");
    for (int i = 0; i < count; i++) pushCapture(i, from, to);
    return count;
  }
  /// Pushes one capture, or the whole match for index -1. If the pattern has no captures, index 0
  /// is the whole match too.
  void pushCapture(int index, const char* from, const char* to) const {
    if (index < 0 || index >= captureCount_) {
      if (index > 0) luaL_error(lua_, "invalid capture index");
      lua_pushlstring(lua_, from, to - from);
      return;
    }
    const auto [begin, size] = captures_[index];
    if (size == kUnfinished) luaL_error(lua_, "unfinished capture");
    if (size == kPosition) {
      lua_pushinteger(lua_, begin - begin_ + 1);
    } else {
      lua_pushlstring(lua_, begin, size);
    }
  }

 private:
  static constexpr ptrdiff_t kUnfinished = -1;
  static constexpr ptrdiff_t kPosition = -2;
  struct Capture {
    const char* begin;
    ptrdiff_t size;
  };

  /// Counts the steps of the search. From time to time, checks whether the script has to stop.
  void work(ptrdiff_t steps) {
    constexpr ptrdiff_t kStepsBetweenLooks = 100000;
    if ((steps_ += steps) < kStepsBetweenLooks) return;
    steps_ = 0;
    if (ScriptEngine::current().isStopped()) luaL_error(lua_, "stopped");
  }

  const char* match(const char* text, const char* pattern) {
    constexpr int kDeepest = 1000;  // nested calls; each takes some of the thread's stack
    if (depth_ == kDeepest) luaL_error(lua_, "pattern too complex");
    depth_++;
    const char* end = matchRest(text, pattern);
    depth_--;
    return end;
  }

  const char* matchRest(const char* text, const char* pattern) {
    for (;;) {
      work(1);
      switch (*pattern) {
        case 0:
          return text;
        case '(':
          return pattern[1] == ')' ? beginCapture(text, pattern + 2, kPosition)
                                   : beginCapture(text, pattern + 1, kUnfinished);
        case ')':
          return endCapture(text, pattern + 1);
        case '$':
          if (pattern[1] == 0) return text == end_ ? text : nullptr;
          break;
        case '%':
          if (pattern[1] == 'b') {
            text = matchBalance(text, pattern + 2);
            pattern += 4;
          } else if (pattern[1] == 'f') {
            pattern += 2;
            const char* set = pattern;
            if (*set != '[') luaL_error(lua_, "missing '[' after '%%f' in pattern");
            pattern = endOfItem(set);
            // The text counts as having a zero before its beginning and after its end.
            const auto before = static_cast<unsigned char>(text == begin_ ? 0 : text[-1]);
            const auto behind = static_cast<unsigned char>(*text);
            if (isInSet(before, set, pattern - 1) || !isInSet(behind, set, pattern - 1))
              return nullptr;
          } else if (std::isdigit(static_cast<unsigned char>(pattern[1]))) {
            text = matchCaptured(text, pattern[1]);
            pattern += 2;
          } else {
            break;
          }
          if (!text) return nullptr;
          continue;
        default:
          break;
      }
      const char* next = endOfItem(pattern);
      const bool isMatch = matchesItem(text, pattern, next);
      switch (*next) {
        case '?':
          if (isMatch)
            if (const char* end = match(text + 1, next + 1)) return end;
          pattern = next + 1;
          continue;
        case '*':
          return matchMost(text, pattern, next);
        case '+':
          return isMatch ? matchMost(text + 1, pattern, next) : nullptr;
        case '-':
          return matchFewest(text, pattern, next);
        default:
          if (!isMatch) return nullptr;
          text++;
          pattern = next;
      }
    }
  }

  /// Returns the end of an item of the pattern: a character, a class such as %a, or a set such as
  /// [a-z].
  const char* endOfItem(const char* item) const {
    const char first = *item++;
    if (first == '%') {
      if (*item == 0) luaL_error(lua_, "malformed pattern (ends with '%%')");
      return item + 1;
    }
    if (first != '[') return item;
    if (*item == '^') item++;
    do {  // a "]" at the beginning belongs to the set
      if (*item == 0) luaL_error(lua_, "malformed pattern (missing ']')");
      if (*item++ == '%' && *item != 0) item++;
    } while (*item != ']');
    return item + 1;
  }

  bool matchesItem(const char* text, const char* item, const char* itemEnd) const {
    if (text >= end_) return false;
    switch (*item) {
      case '.':
        return true;
      case '%':
        return isInClass(static_cast<unsigned char>(*text), static_cast<unsigned char>(item[1]));
      case '[':
        return isInSet(static_cast<unsigned char>(*text), item, itemEnd - 1);
      default:
        return *item == *text;
    }
  }

  /// Returns whether a character is in a set. `set` and `last` point to the set's brackets.
  static bool isInSet(unsigned char c, const char* set, const char* last) {
    const bool isWanted = set[1] != '^';
    if (!isWanted) set++;
    while (++set < last) {
      if (*set == '%') {
        if (isInClass(c, static_cast<unsigned char>(*++set))) return isWanted;
      } else if (set[1] == '-' && set + 2 < last) {
        set += 2;
        if (static_cast<unsigned char>(set[-2]) <= c && c <= static_cast<unsigned char>(*set))
          return isWanted;
      } else if (static_cast<unsigned char>(*set) == c) {
        return isWanted;
      }
    }
    return !isWanted;
  }

  const char* matchMost(const char* text, const char* item, const char* itemEnd) {
    ptrdiff_t count = 0;
    while (matchesItem(text + count, item, itemEnd)) count++;
    work(count);
    for (; count >= 0; count--)
      if (const char* end = match(text + count, itemEnd + 1)) return end;
    return nullptr;
  }

  const char* matchFewest(const char* text, const char* item, const char* itemEnd) {
    for (;; text++) {
      if (const char* end = match(text, itemEnd + 1)) return end;
      if (!matchesItem(text, item, itemEnd)) return nullptr;
    }
  }

  /// Matches %bxy: from an x to the corresponding y, such as a pair of brackets.
  const char* matchBalance(const char* text, const char* pair) {
    if (pair[0] == 0 || pair[1] == 0) luaL_error(lua_, "unbalanced pattern");
    if (text >= end_ || *text != pair[0]) return nullptr;
    const char* begin = text;
    for (int open = 1; ++text < end_;) {
      if (*text == pair[1]) {
        if (--open == 0) return work(text - begin), text + 1;
      } else if (*text == pair[0]) {
        open++;
      }
    }
    return work(text - begin), nullptr;
  }

  // These undo their change of the captures if the rest of the pattern doesn't match.

  const char* beginCapture(const char* text, const char* pattern, ptrdiff_t size) {
    if (captureCount_ >= LUA_MAXCAPTURES) luaL_error(lua_, "too many captures");
    captures_[captureCount_++] = {text, size};
    const char* end = match(text, pattern);
    if (!end) captureCount_--;
    return end;
  }

  const char* endCapture(const char* text, const char* pattern) {
    int open = captureCount_ - 1;
    while (open >= 0 && captures_[open].size != kUnfinished) open--;
    if (open < 0) luaL_error(lua_, "invalid pattern capture");
    captures_[open].size = text - captures_[open].begin;
    const char* end = match(text, pattern);
    if (!end) captures_[open].size = kUnfinished;
    return end;
  }

  /// Matches %1 to %9: the same text as an earlier capture.
  const char* matchCaptured(const char* text, char digit) {
    const int index = digit - '1';
    if (index < 0 || index >= captureCount_ || captures_[index].size == kUnfinished)
      luaL_error(lua_, "invalid capture index");
    const auto [begin, size] = captures_[index];
    // For a captured position, this becomes a huge number, so that nothing matches.
    const auto length = static_cast<size_t>(size);
    const bool isSame =
        static_cast<size_t>(end_ - text) >= length && std::memcmp(begin, text, length) == 0;
    return isSame ? text + length : nullptr;
  }

  lua_State* const lua_;
  const char* const begin_;
  const char* const end_;
  const char* const pattern_;
  Capture captures_[LUA_MAXCAPTURES];
  int captureCount_ = 0;
  int depth_ = 0;
  ptrdiff_t steps_ = 0;
};

std::string_view textAt(lua_State* lua, int index) {
  size_t size = 0;
  const char* text = luaL_checklstring(lua, index, &size);
  return {text, size};
}

/// Does the work of string.find and string.match.
int look(lua_State* lua, bool isFind) {
  const std::string_view text = textAt(lua, 1);
  const std::string_view pattern = textAt(lua, 2);
  ptrdiff_t first = luaL_optinteger(lua, 3, 1);
  if (first < 0) first += static_cast<ptrdiff_t>(text.size()) + 1;
  const size_t start =
      std::min(static_cast<size_t>(std::max<ptrdiff_t>(first - 1, 0)), text.size());

  if (isFind && (lua_toboolean(lua, 4) || !std::strpbrk(pattern.data(), "^$*+?.([%-"))) {
    const size_t found = text.find(pattern, start);
    if (found == text.npos) return lua_pushnil(lua), 1;
    lua_pushinteger(lua, static_cast<lua_Integer>(found + 1));
    lua_pushinteger(lua, static_cast<lua_Integer>(found + pattern.size()));
    return 2;
  }
  const bool isAnchored = pattern.starts_with('^');
  Matcher matcher(lua, text, pattern.data() + isAnchored);
  const char* place = text.data() + start;
  do {
    const char* end = matcher.matchAt(place);
    if (!end) continue;
    if (!isFind) return matcher.pushCaptures(place, end);
    lua_pushinteger(lua, place - text.data() + 1);
    lua_pushinteger(lua, end - text.data());
    return matcher.pushCaptures(nullptr, nullptr) + 2;
  } while (place++ < text.data() + text.size() && !isAnchored);
  lua_pushnil(lua);
  return 1;
}
int find(lua_State* lua) { return look(lua, true); }
int match(lua_State* lua) { return look(lua, false); }

/// The function that string.gmatch returns. Its upvalues are the text, the pattern, and the
/// position where to continue.
int matchNext(lua_State* lua) {
  const std::string_view text = textAt(lua, lua_upvalueindex(1));
  Matcher matcher(lua, text, lua_tostring(lua, lua_upvalueindex(2)));
  const char* place = text.data() + lua_tointeger(lua, lua_upvalueindex(3));
  for (; place <= text.data() + text.size(); place++) {
    const char* end = matcher.matchAt(place);
    if (!end) continue;
    lua_pushinteger(lua, end - text.data() + (end == place));
    lua_replace(lua, lua_upvalueindex(3));
    return matcher.pushCaptures(place, end);
  }
  return 0;
}

int gmatch(lua_State* lua) {
  textAt(lua, 1);
  textAt(lua, 2);
  lua_settop(lua, 2);
  lua_pushinteger(lua, 0);
  lua_pushcclosure(lua, ScriptValues::guarded<matchNext>, 3);
  return 1;
}

/// Adds the replacement for a match of string.gsub, if that was called with a function or a table.
void addReplacement(lua_State* lua, luaL_Buffer& result, const Matcher& matcher, const char* from,
                    const char* to) {
  if (lua_isfunction(lua, 3)) {
    lua_pushvalue(lua, 3);
    lua_call(lua, matcher.pushCaptures(from, to), 1);
  } else {
    matcher.pushCapture(0, from, to);
    lua_gettable(lua, 3);
  }
  if (!lua_toboolean(lua, -1)) {
    lua_pop(lua, 1);
    lua_pushlstring(lua, from, to - from);
  } else if (!lua_isstring(lua, -1)) {
    luaL_error(lua, "invalid replacement value (a %s)", luaL_typename(lua, -1));
  }
  luaL_addvalue(&result);
}

/// Adds the replacement for a match of string.gsub, if that was called with a text. In this, %1 to
/// %9 stand for captures, and %0 for the match.
void addFilledIn(std::string_view form, luaL_Buffer& result, const Matcher& matcher,
                 const char* from, const char* to) {
  for (size_t i = 0; i < form.size(); i++) {
    char next = form[i];
    if (next == '%') {
      next = form.data()[++i];  // a zero follows the text
      if (next >= '0' && next <= '9') {
        matcher.pushCapture(std::max(next - '1', -1), from, to);
        luaL_addvalue(&result);
        continue;
      }
    }
    luaL_addchar(&result, next);
  }
}

int gsub(lua_State* lua) {
  const std::string_view text = textAt(lua, 1);
  const std::string_view pattern = textAt(lua, 2);
  const int kind = lua_type(lua, 3);
  const lua_Integer most = luaL_optinteger(lua, 4, static_cast<lua_Integer>(text.size()) + 1);
  const bool isText = kind == LUA_TNUMBER || kind == LUA_TSTRING;
  luaL_argcheck(lua, isText || kind == LUA_TFUNCTION || kind == LUA_TTABLE, 3,
                "string/function/table expected");
  const bool isAnchored = pattern.starts_with('^');
  Matcher matcher(lua, text, pattern.data() + isAnchored);
  luaL_Buffer result;
  luaL_buffinit(lua, &result);
  lua_Integer count = 0;
  const char* place = text.data();
  const char* const textEnd = place + text.size();
  while (count < most) {
    const char* end = matcher.matchAt(place);
    if (end) {
      count++;
      if (isText) {
        addFilledIn(textAt(lua, 3), result, matcher, place, end);
      } else {
        addReplacement(lua, result, matcher, place, end);
      }
    }
    if (end && end > place) {
      place = end;
    } else if (place < textEnd) {
      luaL_addchar(&result, *place++);
    } else {
      break;
    }
    if (isAnchored) break;
  }
  luaL_addlstring(&result, place, textEnd - place);
  luaL_pushresult(&result);
  lua_pushinteger(lua, count);
  return 2;
}

}  // namespace

void ScriptPatterns::open(lua_State* lua) {
  using ScriptValues::guarded;
  // gfind is an older name of gmatch.
  constexpr luaL_Reg functions[] = {{"find", guarded<find>},     {"gfind", guarded<gmatch>},
                                    {"gmatch", guarded<gmatch>}, {"gsub", guarded<gsub>},
                                    {"match", guarded<match>},   {nullptr, nullptr}};
  luaL_register(lua, nullptr, functions);
}

}  // namespace talvo

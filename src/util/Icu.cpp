/*
 * Wraps the parts of ICU that handle characters, letter case, name order and dates. Functions on
 * single characters and on white space work directly on UTF-8 bytes, without converting the text.
 * The two make functions resolve the locale, configure an ICU object once and return a function
 * that shares ownership of it. ICU reports failures in a status, which check turns into an Error.
 */
#include "util/Icu.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/gregocal.h>
#include <unicode/smpdtfmt.h>
#include <unicode/tblcoll.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "core/Error.h"

namespace talvo::Icu {

using std::chrono::local_seconds;

namespace {

void check(UErrorCode status) {
  if (U_FAILURE(status)) throw Error(std::string("ICU: ") + u_errorName(status));
}

// ICU counts bytes in 32 bits with a sign, so a text must be shorter than 2 GiB.
icu::StringPiece piece(std::string_view text) {
  return {text.data(), static_cast<int32_t>(text.size())};
}

/// An invalid id falls back to a default, because it comes from the user's settings and must not
/// stop the program.
icu::Locale localeOf(const std::string& id) {
  UErrorCode status = U_ZERO_ERROR;
  auto locale = icu::Locale::forLanguageTag(id, status);
  return U_SUCCESS(status) ? locale : icu::Locale::getUS();
}

using CaseChange = void(const char* localeId, uint32_t options, icu::StringPiece text,
                        icu::ByteSink& result, icu::Edits*, UErrorCode&);
// The locale id is fixed here rather than passed in, so lower and upper can't depend on a setting.
// The result can differ in length from the text: "ß" becomes "SS" in upper case.
std::string changeCase(std::string_view text, CaseChange change) {
  std::string result;
  icu::StringByteSink<std::string> sink(&result);
  UErrorCode status = U_ZERO_ERROR;
  change("", 0, piece(text), sink, nullptr, status);
  check(status);
  return result;
}

}  // namespace

int32_t takeCharacter(std::string_view& text) noexcept {
  size_t size = 0;
  UChar32 character;
  // U8_NEXT moves size past the character: for "é" it becomes 2. It moves at least one byte on
  // invalid input too, so a loop over a text comes to an end.
  U8_NEXT(text.data(), size, text.size(), character);
  text.remove_prefix(size);
  return character;
}

int columnsOf(int32_t character) noexcept {
  // Marks and format characters must be sorted out first, because the width property below has no
  // value for zero columns.
  switch (u_charType(character)) {
    case U_NON_SPACING_MARK:
    case U_ENCLOSING_MARK:
    case U_FORMAT_CHAR:
      return 0;
    default:
      break;
  }
  int width = u_getIntPropertyValue(character, UCHAR_EAST_ASIAN_WIDTH);
  return width == U_EA_WIDE || width == U_EA_FULLWIDTH ? 2 : 1;
}

std::string lower(std::string_view text) { return changeCase(text, icu::CaseMap::utf8ToLower); }

std::string upper(std::string_view text) { return changeCase(text, icu::CaseMap::utf8ToUpper); }

std::string_view trim(std::string_view text) {
  const char* bytes = text.data();
  int32_t begin = 0;
  auto end = static_cast<int32_t>(text.size());
  UChar32 character;
  while (begin < end) {
    int32_t next = begin;
    U8_NEXT(bytes, next, end, character);
    // Invalid bytes give a negative character and count as content, so trimming stops there. In
    // the loop below, end moves only after the character before it has proved to be white space. A
    // text of nothing but white space leaves begin == end, and the result is empty.
    if (character < 0 || !u_isUWhiteSpace(character)) break;
    begin = next;
  }
  while (begin < end) {
    int32_t previous = end;
    U8_PREV(bytes, begin, previous, character);
    if (character < 0 || !u_isUWhiteSpace(character)) break;
    end = previous;
  }
  return text.substr(static_cast<size_t>(begin), static_cast<size_t>(end - begin));
}

Comparison makeComparison(const std::string& localeId, NameOrder order) {
  UErrorCode status = U_ZERO_ERROR;
  std::shared_ptr<icu::Collator> collator(
      icu::Collator::createInstance(localeOf(localeId), status));
  check(status);
  if (order == NameOrder::plain) {
    auto* rules = dynamic_cast<icu::RuleBasedCollator*>(collator.get());
    // Empty rules mean that the language has no order of its own. Only then is Ñ made a separate
    // letter after N; otherwise the language's rules stay.
    if (rules && rules->getRules().isEmpty())
      collator = std::make_shared<icu::RuleBasedCollator>(u"&N<ñ<<<Ñ", status);
    check(status);
    collator->setAttribute(UCOL_CASE_FIRST, UCOL_UPPER_FIRST, status);
  }
  // This must follow the possible replacement of the collator, since a new one starts with default
  // attributes. ICU calls do nothing once status holds a failure, so one check covers both
  // settings.
  collator->setAttribute(UCOL_NUMERIC_COLLATION, UCOL_ON, status);
  check(status);
  return [collator](std::string_view a, std::string_view b) -> int {
    UErrorCode status = U_ZERO_ERROR;
    int result = collator->compareUTF8(piece(a), piece(b), status);
    check(status);
    return result;
  };
}

DateFormat makeDateFormat(const std::string& localeId, DateStyle date, DateStyle time) {
  if (date == DateStyle::kNone && time == DateStyle::kNone)
    return [](local_seconds) { return std::string(); };

  // Indexed by DateStyle, so the order must match that enum. ICU numbers its own styles
  // differently, so a cast wouldn't do.
  constexpr icu::DateFormat::EStyle kStyles[] = {icu::DateFormat::kNone, icu::DateFormat::kShort,
                                                 icu::DateFormat::kMedium, icu::DateFormat::kLong,
                                                 icu::DateFormat::kFull};
  std::shared_ptr<icu::DateFormat> format(icu::DateFormat::createDateTimeInstance(
      kStyles[static_cast<size_t>(date)],
      kStyles[static_cast<size_t>(std::min(time, DateStyle::kMedium))], localeOf(localeId)));
  if (!format) throw Error("ICU has no date format for " + localeId);

  // The times are local already, so the format must not convert them again.
  format->setTimeZone(*icu::TimeZone::getGMT());
  // Use the Gregorian calendar for all dates, even for those before it was introduced.
  std::unique_ptr<icu::Calendar> calendar(format->getCalendar()->clone());
  // ICU otherwise uses the Julian calendar before 15 October 1582. The format hands out its
  // calendar as const, so a clone is changed and given back; adoptCalendar takes ownership of it.
  if (auto* gregorian = dynamic_cast<icu::GregorianCalendar*>(calendar.get())) {
    UErrorCode status = U_ZERO_ERROR;
    gregorian->setGregorianChange(-std::numeric_limits<double>::max(), status);
    check(status);
    format->adoptCalendar(calendar.release());
  }
  return [format](local_seconds time) {
    icu::UnicodeString text;
    // UDate counts milliseconds, hence the factor 1000.
    format->format(static_cast<UDate>(time.time_since_epoch().count()) * 1000, text);
    // ICU puts a narrow no-break space before "PM", which many fonts don't contain.
    text.findAndReplace(u"\u202F", u" ");
    std::string result;
    return text.toUTF8String(result);
  };
}

}  // namespace talvo::Icu

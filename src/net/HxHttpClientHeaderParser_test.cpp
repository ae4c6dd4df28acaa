/*
 * Checks the two parsing functions against texts with known results. The header cases go through
 * `parsed`, which flattens the headers into one line, so that a single comparison covers names,
 * values and order.
 */
#include "net/HxHttpClientHeaderParser.h"

#include <gmock/gmock.h>

namespace talvo {
namespace {

std::string parsed(std::string_view text) {
  std::string result;
  for (const auto& [name, value] : HxHttpClientHeaderParser::parseHeaderString(text))
    result += name + "=" + value + "|";
  return result;
}

TEST(HxHttpClientHeaderParser, ParsesHeaders) {
  EXPECT_EQ(
      parsed("HTTP/1.1 200 OK\r\nHeader-Name: Header value\r\nHeader2-Name:Header 2 Value\r\n"
             "Header3-Name:\t \tHeader 3\r\n gots value\r\n\r\n"),
      "Header-Name=Header value|Header2-Name=Header 2 Value|Header3-Name=Header 3 gots value|");
  // A name with nothing after its colon is dropped together with its continuation " lost", and so
  // is a value without a name. "blank: " keeps its one blank. Only the first colon separates, and
  // both headers named b are kept.
  EXPECT_EQ(parsed("a: 1\n b\nempty:\n lost\n: none\nblank: \nb: x:y\nb: z"),
            "a=1 b|blank= |b=x:y|b=z|");
  EXPECT_EQ(parsed(""), "");
}

TEST(HxHttpClientHeaderParser, SplitsCookies) {
  using HxHttpClientHeaderParser::splitCookies;
  using testing::ElementsAre;
  EXPECT_THAT(splitCookies("a=1; expires=Wed, 09-Jun-2027 10:18:14 GMT; path=/, b=2,\tc=3"),
              ElementsAre("a=1; expires=Wed, 09-Jun-2027 10:18:14 GMT; path=/", "b=2", "c=3"));
  EXPECT_THAT(splitCookies("a=1; Expires=Wed, 09 Jun 2027 10:18:14 GMT, b=2"),
              ElementsAre("a=1; Expires=Wed, 09 Jun 2027 10:18:14 GMT", "b=2"));
  EXPECT_THAT(splitCookies("a=1"), ElementsAre("a=1"));
}

}  // namespace
}  // namespace talvo

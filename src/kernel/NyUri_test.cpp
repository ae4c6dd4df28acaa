/*
 * Checks the constructor and host() with tables of examples, many of them incomplete or unusual,
 * since the class accepts any text.
 */
#include "kernel/NyUri.h"

#include <gmock/gmock.h>

namespace talvo {
namespace {

// An absent part differs from an empty one: "//h?#" has an empty query and fragment, "//h" would
// have none. In ":x" nothing precedes the colon, so it belongs to the path.
TEST(NyUri, SplitsWithoutChecking) {
  using Part = std::optional<std::string>;
  const Part none;
  struct {
    const char* text;
    Part scheme, authority;
    const char *rawPath, *path;
    Part query, fragment;
  } cases[] = {
      {"s://auth/a%20b+c?x=1#f", "s", "auth", "/a%20b+c", "/a b c", "x=1", "f"},
      {"/remote_debugger/stack?level=2", none, none, "/remote_debugger/stack",
       "/remote_debugger/stack", "level=2", none},
      {"a:b:c", "a", none, "b:c", "b:c", none, none},
      {"?q", none, none, "", "", "q", none},
      {"//h?#", none, "h", "", "", "", ""},
      {":x", none, none, ":x", ":x", none, none},
      {"%zz%4", none, none, "%zz%4", "%zz%4", none, none},
      {"%41%00%fF%", none, none, "%41%00%fF%", nullptr, none, none},
  };
  for (const auto& [text, scheme, authority, rawPath, path, query, fragment] : cases) {
    SCOPED_TRACE(text);
    NyUri uri(text);
    EXPECT_EQ(uri.uri, text);
    EXPECT_EQ(uri.scheme, scheme);
    EXPECT_EQ(uri.authority, authority);
    EXPECT_EQ(uri.rawPath, rawPath);
    // A null path stands for the last case, whose decoded text contains a zero byte. A C string
    // would end there, so the four bytes are given with their length.
    EXPECT_EQ(uri.path, path ? std::string(path) : std::string("A\0\xff%", 4));
    EXPECT_EQ(uri.query, query);
    EXPECT_EQ(uri.fragment, fragment);
  }
}

TEST(NyUri, NamesTheHost) {
  const struct {
    const char *text, *host;
  } cases[] = {{"https://ann@photos.example:8080/albums", "photos.example"},
               {"ann@photos.example:8080/albums", "photos.example"},
               {"photos.example:8080", "photos.example"},
               {"photos.example/albums?at=12:30", "photos.example"},
               {"http://[2001:db8::1]:80/", "2001:db8::1"},
               {"file:///home", ""}};
  for (const auto& [text, host] : cases) EXPECT_EQ(NyUri(text).host(), host) << text;
}

}  // namespace
}  // namespace talvo

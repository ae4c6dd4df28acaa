#include "kernel/NyUri.h"

#include <gmock/gmock.h>

namespace talvo {
namespace {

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
    EXPECT_EQ(uri.path, path ? std::string(path) : std::string("A\0\xff%", 4));
    EXPECT_EQ(uri.query, query);
    EXPECT_EQ(uri.fragment, fragment);
  }
}

}  // namespace
}  // namespace talvo

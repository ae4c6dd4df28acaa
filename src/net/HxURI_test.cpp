/*
 * Checks the URI and path functions against fixed inputs and results. Tables cover `resolve` and
 * the functions that cut and join paths; single calls cover the rest. File names are tested first
 * with the simulated device's own separator, then with a Windows platform info provided to its
 * process.
 */
#include "net/HxURI.h"

#include "platform/HxPlatformInfo.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace HxURI;
using testing::Pair;

struct HxURITest : sim::Simulated {};

// The base's folder is "/b/c/", so "d;p" and "?q" don't appear in the targets. A relative path is
// merged and cleaned: "../g" becomes "/b/c/../g", then "/b/g". A path that begins with "/" is
// taken as it is, which is why "/./g" keeps its dot. Dots after "?" or "#" belong to the query or
// fragment and stay.
TEST_F(HxURITest, ResolvesReferences) {
  const std::pair<const char*, const char*> cases[] = {
      {"g:h", "g:h"},
      {"g", "http://a/b/c/g"},
      {"./g", "http://a/b/c/g"},
      {"g/", "http://a/b/c/g/"},
      {"/g", "http://a/g"},
      {"//g", "http://g"},
      {"?y", "http://a/b/c/?y"},
      {"g?y", "http://a/b/c/g?y"},
      {"#s", "#s"},
      {"g#s", "http://a/b/c/g#s"},
      {"g?y#s", "http://a/b/c/g?y#s"},
      {";x", "http://a/b/c/;x"},
      {"g;x", "http://a/b/c/g;x"},
      {"g;x?y#s", "http://a/b/c/g;x?y#s"},
      {"", ""},
      {".", "http://a/b/c/"},
      {"./", "http://a/b/c/"},
      {"..", "http://a/b/"},
      {"../", "http://a/b/"},
      {"../g", "http://a/b/g"},
      {"../..", "http://a/"},
      {"../../", "http://a/"},
      {"../../g", "http://a/g"},
      {"../../../g", "http://a/g"},
      {"../../../../g", "http://a/g"},
      {"/./g", "http://a/./g"},
      {"/../g", "http://a/../g"},
      {"g.", "http://a/b/c/g."},
      {".g", "http://a/b/c/.g"},
      {"g..", "http://a/b/c/g.."},
      {"..g", "http://a/b/c/..g"},
      {"./../g", "http://a/b/g"},
      {"./g/.", "http://a/b/c/g/"},
      {"g/./h", "http://a/b/c/g/h"},
      {"g/../h", "http://a/b/c/h"},
      {"g;x=1/./y", "http://a/b/c/g;x=1/y"},
      {"g;x=1/../y", "http://a/b/c/y"},
      {"g?y/./x", "http://a/b/c/g?y/./x"},
      {"g?y/../x", "http://a/b/c/g?y/../x"},
      {"g#s/./x", "http://a/b/c/g#s/./x"},
      {"http:g", "http:g"},
      {"g//h", "http://a/b/c/g/h"},
  };
  for (auto [reference, target] : cases)
    EXPECT_EQ(resolve("http://a/b/c/d;p?q", reference), target) << reference;
  EXPECT_EQ(resolve("http://a/x", "g"), "http://a/g");
  // The base has no path, so `resolve` itself has to put "/" between host and path.
  EXPECT_EQ(resolve("http://a", "g"), "http://a/g");
}

TEST_F(HxURITest, EscapesAndUnescapes) {
  EXPECT_EQ(escape("/foo/u=p+p"), "%2ffoo%2fu%3dp%2bp");
  EXPECT_EQ(escape("A-z_9é"), "A%2dz_9%c3%a9");
  // The escaped and the bare plus both end as "+"; "%zz" and "%2" aren't complete escapes and
  // stay.
  EXPECT_EQ(unescape("/foo/u=p%2Bp+%zz%2"), "/foo/u=p+p+%zz%2");
  EXPECT_EQ(buildQueryString({{"a b", "c+d"}, {"e", "f"}}), "a%20b=c%2bd&e=f");
  // The map sorts by key, so "a" comes before "q" although "q" stands first in the text. The empty
  // pair, "=x" and "y=" are dropped, and the second "q" replaces the first.
  EXPECT_THAT(parseQueryString("q=query&&=x&y=&z&a=b=c&q=%20"),
              testing::ElementsAre(Pair("a", "b=c"), Pair("q", "%20")));
}

// One slash at the end is ignored, except in "/", which is its own parent and has an empty last
// component.
TEST_F(HxURITest, CutsAndJoinsPaths) {
  for (auto [path, parent, last] : {std::tuple{"/foo/bar/bah/", "/foo/bar", "bah"},
                                    {"/foo/bar/bah", "/foo/bar", "bah"},
                                    {"/bah/", "/", "bah"},
                                    {"/bah", "/", "bah"},
                                    {"foo", "", "foo"},
                                    {"/", "/", ""},
                                    {"", "", ""}})
    EXPECT_THAT(stringByDeletingLastPathComponent(path), Pair(parent, last)) << path;
  for (auto [path, component, joined] : {std::tuple{"/foo/bar", "bah", "/foo/bar/bah"},
                                         {"/foo/bar/", "bah", "/foo/bar/bah"},
                                         {"/foo/bar/", "/bah", "/foo/bar/bah"},
                                         {"/foo/bar", "/bah", "/foo/bar/bah"},
                                         {"/foo/bar", "", "/foo/bar/"},
                                         {"", "foo/", "foo/"}})
    EXPECT_EQ(stringByAppendingPathComponents(path, component), joined);
}

TEST_F(HxURITest, NamesFiles) {
  EXPECT_EQ(uriFromFilePath("/foo/a b%20#?.jpg"), "file:////foo/a%20b%2520%23%3f.jpg");
  EXPECT_EQ(uriPathToFilePath("/foo/bar"), "/foo/bar");
  auto windows = std::make_shared<HxPlatformInfo>();
  windows->isWindows = true;
  // `separator` asks for the current platform info at each call, so the checks below get the
  // backslash while those above ran with "/".
  device.process().provide<HxPlatformInfo>(windows);
  EXPECT_EQ(uriFromFilePath("\\foo\\bar"), "file:////foo/bar");
  EXPECT_EQ(uriPathToFilePath("/foo/bar"), "\\foo\\bar");
}

}  // namespace
}  // namespace talvo

/*
 * Checks the status rules, the link comparisons and the path correction against small documents
 * written as text. The first two tests run through tables of cases, so a new rule needs only a new
 * row. The last test replaces the platform's description to act as a Mac.
 */
#include "transfers/ZuCatalogUploadStatus.h"

#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace ZuCatalogUploadStatus;

// Used both as the revision of the local look and in the links, so that the two match unless a
// case passes another revision.
const std::string kRevision(32, 'a');

/// A rendition's link, which names the revision.
std::string link(const std::string& revision = kRevision) {
  // The revision in this address is what tells a current rendition from an outdated one: the same
  // link with 32 times "c" makes the asset "notUploaded" again.
  return "{href = \"/v1.0/catalogs/1/assets/2/revisions/" + revision + "/renditions/" +
         std::string(32, 'b') + "\"}";
}

struct ZuCatalogUploadStatusTest : sim::Simulated {};

TEST_F(ZuCatalogUploadStatusTest, TellsTheNextStep) {
  // Ends with a comma so that a case can append further fields. The braces are added when the case
  // runs.
  const std::string uploaded = R"(_docType = "asset", _zuMetadataUploadStatus = "uploaded", )";
  const std::string device = LkDeviceUtils::current().deviceName;
  // A thumbnail that was made for the present look: its revId equals devSettingsLastSetAtRev. It
  // has to be sent until a link names the same revision.
  const std::string marks = "devSettingsLastSetAtRev = \"" + kRevision +
                            "\", thumbnail = {revId = \"" + kRevision + "\", md5 = \"1\"}, ";
  auto links = [](const std::string& links) {
    return "_serverProvidedMetadata = {links = {" + links + "}}, ";
  };
  const std::string thumbnail = "[\"/rels/rendition_type/144h\"] = ";
  const std::string master = "[\"/rels/master\"] = {href = \"/m\"}";
  // The rows depend on the order of the checks. For example, a deleted "uploaded" asset stays
  // "uploaded", and a pending 2x thumbnail outweighs a thumbnail that the service has. An original
  // that already has a master link counts as unsent again while an assemblyUrl is stored. The last
  // rows differ only in localUrl or copyMasterFrom, either of which keeps an imported asset from
  // being taken for one that lost its original.
  const std::pair<std::string, const char*> cases[] = {
      {R"(_docType = "asset")", "notUploaded_metadataOnly"},
      {R"(_docType = "asset", _deleted = true)", "deleted"},
      {R"(_docType = "album")", "notUploaded"},
      {R"(_docType = "album", _localOnly = {_uploadedValues = {name = "Norway"}})", "uploaded"},
      {R"(_docType = "space_user")", "notUploaded"},
      {R"(_docType = "space_user", _deleted = true)", "notUploaded"},
      {uploaded + "_deleted = true", "uploaded"},
      {uploaded + "_conflict = {}", "_conflict"},
      {R"(_docType = "album", _zuMetadataUploadStatus = "conflict")", "conflict"},
      {uploaded, "uploaded"},

      // Renditions.
      {uploaded + R"(_localOnly = {thumbnail = {revId = "pending"}})", "notUploaded"},
      {uploaded + links(thumbnail + link()) + R"(_localOnly = {thumbnail = {revId = "pending"}})",
       "uploaded"},
      {uploaded + "_localOnly = {" + marks + "}", "notUploaded"},
      {uploaded + links(thumbnail + link()) + "_localOnly = {" + marks + "}", "uploaded"},
      {uploaded + links(thumbnail + link(std::string(32, 'c'))) + "_localOnly = {" + marks + "}",
       "notUploaded"},
      {uploaded + links(thumbnail + "{invalid = true}") + "_localOnly = {" + marks + "}",
       "notUploaded"},
      {uploaded + links(thumbnail + link()) + "_localOnly = {" + marks +
           "thumbnail2x = {revId = \"pending\"}}",
       "notUploaded"},

      // Originals.
      {uploaded + R"(_localOnly = {originalFilePath = "/a"})", "notUploadedStage2-original"},
      {uploaded + R"(_localOnly = {copyMasterFrom = "/a"})", "notUploadedStage2-original"},
      {uploaded + links(master) + R"(_localOnly = {originalFilePath = "/a"})", "uploaded"},
      {uploaded + links(master) +
           R"(_localOnly = {originalFilePath = "/a", chunkedUpload = {assemblyUrl = "/b"}})",
       "notUploadedStage2-original"},
      {uploaded + R"(_localOnly = {originalFilePath = "missing"})", "recoveryEffort_original"},
      {uploaded + R"(_localOnly = {originalFilePath = "missing", recoveryEffort = "hopeless"})",
       "uploaded"},
      {"_docType = \"asset\", importSource = {importedOnDevice = \"" + device + "\"}",
       "recoveryEffort_original"},
      {"_docType = \"asset\", _localOnly = {localUrl = \"x\"}, importSource = {importedOnDevice = "
       "\"" +
           device + "\"}",
       "notUploaded_metadataOnly"},
      {"_docType = \"asset\", _localOnly = {copyMasterFrom = \"/a\"}, importSource = "
       "{importedOnDevice = \"" +
           device + "\"}",
       "notUploaded_metadataOnly"},
  };
  // The document is printed on failure, since all rows share this one expectation.
  for (const auto& [document, status] : cases)
    EXPECT_EQ(calculateUploadStatus(tableOf("{" + document + "}")), status) << document;
}

TEST_F(ZuCatalogUploadStatusTest, TellsWhetherFilesMatchTheirLinks) {
  // A link left empty in a row isn't set at all, so the functions see it as absent and not as an
  // empty address.
  const struct {
    // The function under test is part of the row, which lets one loop cover all three.
    bool (*isValid)(const Table&);
    std::string local, master, firstMaster, proxy;
    bool expected;
  } cases[] = {
      {assetOriginalIsValid, "", "", "", "", true},
      {assetOriginalIsValid, "original = {zuUrl = \"/m\"}", "/m", "/f", "", true},
      {assetOriginalIsValid, "original = {zuUrl = \"/f\"}", "/m", "", "", false},
      {assetOriginalIsValid, "", "/m", "/f", "", false},
      {assetOriginalIsValid, "", "/m", "", "", true},
      {assetLatestOriginalIsValid, "", "", "", "", true},
      {assetLatestOriginalIsValid, "", "/m", "", "", false},
      {assetLatestOriginalIsValid, "latestOriginal = {zuUrl = \"/m\"}", "/m", "", "", true},
      {assetProxyIsValid, "proxy = {filePath = \"/a\", zuUrl = \"/p\"}", "", "", "", true},
      {assetProxyIsValid, "proxy = {zuUrl = \"/p\"}", "", "", "", false},
      {assetProxyIsValid, "proxy = {zuUrl = \"/p\"}", "", "", "/p", true},
      {assetProxyIsValid, "", "", "", "/p", true},
  };
  for (const auto& [isValid, local, master, firstMaster, proxy, expected] : cases) {
    Table asset = tableOf("{_localOnly = {" + local + "}}");
    if (!master.empty()) AssetFields::masterLink.href.set(asset, master);
    if (!firstMaster.empty()) AssetFields::firstMasterLink.href.set(asset, firstMaster);
    if (!proxy.empty()) AssetFields::proxyLink.href.set(asset, proxy);
    EXPECT_EQ(isValid(asset), expected) << onOneLine(asset);
  }
}

TEST_F(ZuCatalogUploadStatusTest, FindsFilesInFoldersThatWereRenamed) {
  const std::string old = "/Users/ann/Zorva Spindara Library.sp/1/photo.jpg";
  // The simulated platform isn't a Mac at first, so the path must come back unchanged.
  EXPECT_EQ(checkAndCorrectLocalPath(old), old);
  auto mac = std::make_shared<HxPlatformInfo>();
  mac->isMac = true;
  // Replaces the platform for the running process. The expectations below hold only after this.
  device.process().provide<HxPlatformInfo>(mac);
  EXPECT_EQ(checkAndCorrectLocalPath(old),
            "/Users/ann/Zorva Talvo/Zorva Talvo Library.tlv/1/photo.jpg");
  // Only the shortest old name occurs here, so the folder is renamed without adding a library
  // folder. A path with none of the names stays the same.
  EXPECT_EQ(checkAndCorrectLocalPath("/Zorva Spindara/1"), "/Zorva Talvo/1");
  EXPECT_EQ(checkAndCorrectLocalPath("/photos/1"), "/photos/1");
}

}  // namespace
}  // namespace talvo

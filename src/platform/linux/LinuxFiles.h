#pragma once

// Files and folders on a real disk.

#include "platform/Files.h"

namespace talvo {

class LinuxFiles final : public Files {
 public:
  /// `trash` is the user's trash folder. Other volumes have their own. Files and folders that are
  /// created in one of the `own` folders can only be read by the user.
  explicit LinuxFiles(std::string trash, std::vector<std::string> own = {})
      : trash_(std::move(trash)), own_(std::move(own)) {}

  std::unique_ptr<File> openToRead(const std::string& path) override;
  std::unique_ptr<File> openToAppend(const std::string& path) override;
  std::unique_ptr<File> makeDraft(const std::string& folder) override;
  SharedBytes map(const std::string& path) override;

  std::optional<Attributes> attributes(const std::string& path) override;
  void setModified(const std::string& path, double time) override;
  void setCreated(const std::string& path, double time) override;
  void excludeFromBackups(const std::string& path) override;
  std::optional<Volume> volume(const std::string& path) override;

  size_t longestName(const std::string& folder) override;

  bool makeFolder(const std::string& path) override;
  std::vector<Entry> list(const std::string& folder) override;
  void remove(const std::string& path) override;
  void rename(const std::string& from, const std::string& to) override;
  bool renameIfFree(const std::string& from, const std::string& to) override;
  bool addName(const std::string& path, const std::string& newPath) override;
  void syncFolder(const std::string& folder) override;
  std::optional<std::string> trash(const std::string& path) override;

 private:
  bool isOwn(const std::string& path) const;
  std::string trash_;
  std::vector<std::string> own_;
};

}  // namespace talvo

#include "platform/linux/LinuxMail.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

bool talvo::LinuxMail::compose(const std::string& subject, const std::string& attachmentPath) {
  // Start the program without a shell, so that the texts can't run commands. Their fixed positions
  // also prevent them from being read as options.
  std::string words[] = {"xdg-email", "--attach", attachmentPath, "--subject", subject};
  // A line end in the subject could begin another header, with one more recipient of the mail.
  std::ranges::replace_if(
      words[4], [](char c) { return c == '\r' || c == '\n'; }, ' ');
  char* arguments[std::size(words) + 1] = {};
  const size_t count = subject.empty() ? 3 : 5;  // the program refuses an empty subject
  for (size_t i = 0; i < count; i++) arguments[i] = words[i].data();
  pid_t program = 0;
  if (posix_spawnp(&program, arguments[0], nullptr, nullptr, arguments, environ) != 0) return false;
  int status = 0;
  return waitpid(program, &status, 0) == program && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

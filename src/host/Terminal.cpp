#include "host/Terminal.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cmath>

#include "tools/prompt/ScreenText.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

std::string_view variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

sigset_t ourSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  for (int signal : {SIGINT, SIGTERM, SIGHUP, SIGWINCH, SIGCONT}) sigaddset(&signals, signal);
  return signals;
}

int claimSignals() {
  sigset_t signals = ourSignals();
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);  // threads that start later block them too
  return signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK);
}

winsize sizeOfScreen() {
  winsize size{};
  if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0 || size.ws_col == 0) return {24, 80, 0, 0};
  return size;
}

}  // namespace

Terminal::Terminal()
    : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      signals_(claimSignals()),
      isInteractive_(isatty(STDIN_FILENO) && isatty(STDOUT_FILENO)),
      isPlain_(variable("TERM").empty() || variable("TERM") == "dumb"),
      end_(eventfd(0, EFD_CLOEXEC)) {
  if (isInteractive_) tcgetattr(STDIN_FILENO, &usualMode_);
  watcher_ = std::thread([this] { watch(); });
}

Terminal::~Terminal() {
  restore();
  print({});
  eventfd_write(end_, 1);
  watcher_.join();
  for (int file : {wake_, signals_, end_}) ::close(file);
}

/// Runs on a thread of its own. Ends the program if the main thread hasn't reacted to Ctrl-C for
/// three seconds, for example because a script matches a pattern that takes for ever.
void Terminal::watch() const {
  auto isEndWanted = [] {
    sigset_t waiting;
    sigpending(&waiting);
    return sigismember(&waiting, SIGINT) || sigismember(&waiting, SIGTERM) ||
           sigismember(&waiting, SIGHUP);
  };
  pollfd end{end_, POLLIN, 0};
  for (int looks = 0; looks < 3; looks = isEndWanted() ? looks + 1 : 0)
    if (poll(&end, 1, 1000) > 0) return;
  // Don't use stdout: the main thread may hold its lock.
  dprintf(STDERR_FILENO, "The script can't be stopped, so the program ends\n");
  if (isInteractive_) {
    if (!isPlain_) dprintf(STDOUT_FILENO, "%s", LineEditor::kEnd.data());
    tcsetattr(STDIN_FILENO, TCSANOW, &usualMode_);
  }
  std::_Exit(kInterrupted);
}

void Terminal::restore() {
  if (!isOurs_.exchange(false)) return;
  if (isInteractive_) {
    if (!isPlain_) write(LineEditor::kEnd);
    tcsetattr(STDIN_FILENO, TCSADRAIN, &usualMode_);
  }
  sigset_t signals = ourSignals();
  pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
  print({});
}

size_t Terminal::columns() const { return sizeOfScreen().ws_col; }

Colours Terminal::colours() const {
  if (!isatty(STDOUT_FILENO) || !variable("NO_COLOR").empty() || isPlain_) return Colours::none;
  std::string_view colours = variable("COLORTERM");
  return colours == "truecolor" || colours == "24bit" ? Colours::all : Colours::few;
}

void Terminal::wake() const { eventfd_write(wake_, 1); }

void Terminal::report(std::string_view line) {
  const bool isOnScreen = isatty(STDERR_FILENO);
  if (isOurs_ && isOnScreen && isatty(STDOUT_FILENO)) {
    Lock lock(mutex_);
    reports_.emplace_back(line);
    wake();
  } else {
    std::string text(line);
    if (isOnScreen) text = LkStringUtils::join(ScreenText::linesOf(line), "\n");
    text += "\n";
    std::fwrite(text.data(), 1, text.size(), stderr);
  }
}

void Terminal::write(std::string_view text) const {
  std::fwrite(text.data(), 1, text.size(), stdout);
  std::fflush(stdout);
}

void Terminal::print(const std::vector<std::string>& lines, const std::string& topic) {
  std::vector<std::string> reports;
  {
    Lock lock(mutex_);
    reports.swap(reports_);
  }
  if (lines.empty() && reports.empty()) return;
  std::string text = !editor_ ? "" : isPlain_ ? "\n" : editor_->erase();
  if (!reports.empty()) lastTopic_.clear();
  for (const std::string& report : reports)
    for (const std::string& line : ScreenText::linesOf(report)) text += line + "\n";
  // Move up and erase the last lines, unless they have scrolled off the screen.
  if (!topic.empty() && topic == lastTopic_ && isatty(STDOUT_FILENO) && !isPlain_ &&
      lastRows_ < sizeOfScreen().ws_row)
    text += "\x1b[" + std::to_string(lastRows_) + "A\x1b[J";
  if (!lines.empty()) {
    lastTopic_ = topic;
    lastRows_ = 0;
  }
  const size_t columns = this->columns();
  for (const std::string& line : lines) {
    text += line + "\n";
    size_t used = ScreenText::columnsOf(line);
    lastRows_ += 1 + (used == 0 ? 0 : (used - 1) / columns);
  }
  write(text);
  draw();
}

void Terminal::draw() {
  if (!editor_) return;
  if (isPlain_) return write(editor_->rules().prompt);
  winsize size = sizeOfScreen();
  write(editor_->draw(size.ws_col, size.ws_row));
}

void Terminal::setModeFor(const LineEditor& editor) const {
  termios mode = usualMode_;
  if (!isPlain_) {
    mode.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | IEXTEN);  // Ctrl-C still sends a signal
    mode.c_iflag &= ~static_cast<tcflag_t>(IXON | ICRNL);
  } else if (editor.rules().isHidden) {
    mode.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    mode.c_lflag |= ECHONL;
  }
  tcsetattr(STDIN_FILENO, TCSADRAIN, &mode);
  if (!isPlain_) write(LineEditor::kBegin);
}

void Terminal::readSignals() {
  signalfd_siginfo info;
  while (read(signals_, &info, sizeof info) == sizeof info) {
    switch (info.ssi_signo) {
      case SIGINT:
        isInterrupted_ = true;
        break;
      case SIGWINCH:
        if (!isPlain_) draw();
        break;
      case SIGCONT:  // the program was suspended, and the shell used the terminal
        if (!editor_) break;
        setModeFor(*editor_);
        draw();
        break;
      default:
        isInterrupted_ = hasEnded_ = true;
    }
  }
}

bool Terminal::isInterrupted() {
  readSignals();
  return isInterrupted_;
}

void Terminal::readInput() {
  char bytes[4096];
  ssize_t count = read(STDIN_FILENO, bytes, sizeof bytes);
  if (count > 0 && isPlain_) {
    editor_->typeLine({bytes, static_cast<size_t>(count)});
  } else if (count > 0) {
    editor_->type({bytes, static_cast<size_t>(count)});
    draw();
  } else if (count == 0) {
    hasEnded_ = true;
  }
}

bool Terminal::runUntil(Universe& universe, const std::function<bool()>& condition) {
  const Clock& clock = universe.process().clock();
  while (!condition()) {
    if (isInterrupted()) return false;
    double wait = universe.nextDue() - clock.monotonic();
    int milliseconds = wait > 1e6 ? -1 : static_cast<int>(std::ceil(std::max(wait, 0.0) * 1000));
    pollfd sources[] = {{wake_, POLLIN, 0}, {signals_, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
    poll(sources, editor_ ? 3 : 2, milliseconds);
    if (sources[0].revents) {
      eventfd_t count;
      eventfd_read(wake_, &count);
      print({});
    }
    if (editor_ && sources[2].revents) readInput();
    universe.round();
  }
  return true;
}

std::optional<std::string> Terminal::readText(Universe& universe, LineEditor& editor) {
  std::optional<std::string> text;
  setModeFor(editor);
  while (!hasEnded_ && !editor.hasEnded()) {
    editor_ = &editor;
    isInterrupted_ = false;
    draw();
    bool goesOn = runUntil(universe, [&] {
      text = editor.takeText();
      return text || hasEnded_ || editor.hasEnded();
    });
    editor_ = nullptr;
    lastTopic_.clear();
    write(!isPlain_ ? editor.leave() : text ? "" : "\n");
    if (text) return text;
    if (!goesOn && editor.isEmpty()) break;
    editor.clear();
  }
  return std::nullopt;
}

}  // namespace talvo

/*
 * Runs a program with its output and errors sent to two files, and collects its exit status
 * without blocking. The constructor starts it; running() polls and reaps it, and wait(), stop()
 * and the destructor build on that poll. A stored status marks the program as ended, after which
 * its id is no longer signalled or waited for.
 */
#include "bed/process.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <sys/wait.h>

#include <atomic>
#include <filesystem>
#include <utility>

#include "bed/waiting.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/spawn.h"

namespace bed {

namespace {

Words environment() {
  Words inherited = {"PLATFORM_ROOT=" + platform::root(), "PATH=/usr/sbin:/usr/bin:/sbin:/bin"};
  // Sanitizer options are handed on when set; otherwise the list holds just the root and a fixed
  // PATH.
  for (const char* name : {"ASAN_OPTIONS", "UBSAN_OPTIONS", "TSAN_OPTIONS"}) {
    if (const char* value = std::getenv(name))
      inherited.push_back(fmt::format("{}={}", name, value));
  }
  return inherited;
}

std::string new_file_name() {
  static std::atomic<int> count = 0;
  const std::string folder = platform::resolve("/var/log/programs");
  std::filesystem::create_directories(folder);
  return fmt::format("{}/{}", folder, ++count);
}

std::string content_of(const std::string& path) {
  auto bytes = fs::read_nofollow(path);
  return bytes ? std::string(bytes->begin(), bytes->end()) : "";
}

}  // namespace

Process::Process(const Words& words, int input)
    : name_(fmt::format("{}", fmt::join(words, " "))), files_(new_file_name()) {
  fs::File output = fs::create_file_nofollow(files_ + ".out").value();
  fs::File errors = fs::create_file_nofollow(files_ + ".err").value();
  auto started = platform::spawn({.program = words.at(0),
                                  .arguments = {words.begin() + 1, words.end()},
                                  .environment = environment(),
                                  .input = input,
                                  .output = output.descriptor(),
                                  .error = errors.descriptor()});
  if (!started) throw std::system_error(started.error(), name_);
  id_ = *started;
}

// The source's id becomes 0, so its destructor finds nothing running and does not kill the program
// that moved.
Process::Process(Process&& other) noexcept
    : id_(std::exchange(other.id_, 0)),
      name_(std::move(other.name_)),
      files_(std::move(other.files_)),
      status_(other.status_) {}

Process::~Process() {
  if (!running()) return;
  // The minus sign addresses the process group led by this id, so helpers that stayed in it end
  // too; waitpid then leaves no zombie.
  kill(-id_, SIGKILL);
  waitpid(id_, nullptr, 0);
}

bool Process::running() {
  int status = 0;
  if (id_ != 0 && !status_ && waitpid(id_, &status, WNOHANG) == id_) {
    // An end by SIGTERM, number 15, gives 143; exit(3) gives 3. waitpid reports an end once, so
    // the result is kept.
    status_ = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
  }
  return id_ != 0 && !status_;
}

std::string Process::output() const { return content_of(files_ + ".out"); }

Outcome Process::wait() {
  wait_until("the end of " + name_, [this] { return !running(); });
  return {.status = status_.value(), .output = output(), .errors = content_of(files_ + ".err")};
}

Outcome Process::stop(int signal) {
  if (running()) kill(id_, signal);
  return wait();
}

}  // namespace bed

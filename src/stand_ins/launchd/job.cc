/*
 * Reads a job's description from a property list and keeps its program running as that asks. The
 * constructor starts a task in run(), which is the only place that starts the program, through
 * run_program(). The other methods steer that task: kickstart() wakes it by wanted_, and
 * boot_out() sets is_leaving_, wakes it and signals the program. program_ has a value just while
 * the process runs, which is what signal() and describe() go by.
 */
#include "launchd/job.h"

#include <csignal>

#include "async/time.h"
#include "error/try.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/system_log.h"
#include "plist/plist.h"

namespace launchd {

using namespace std::chrono_literals;
using async::Task;

namespace {

constexpr platform::SystemLog system_log{"launchd", "jobs"};
constexpr auto exit_timeout = 20s;
constexpr auto throttle_interval = 10s;  // between two starts that nobody has asked for

// A missing key counts as false, and so does a value that is no boolean.
bool flag(const plist::Dictionary& job, std::string_view key) {
  const auto* value = job.find(key);
  return value && value->as_bool() && *value->as_bool();
}

}  // namespace

error::Result<JobDescription> JobDescription::read(const std::string& path) {
  auto list = TRY(plist::parse(TRY(fs::read_nofollow(path))));
  const auto* job = list.as_dictionary();
  const auto* label = job ? job->find("Label") : nullptr;
  const auto* words = job ? job->find("ProgramArguments") : nullptr;
  // An empty list of words is refused here, because run_program() takes the first one without
  // looking.
  if (!label || !label->as_string() || !words || !words->as_array() || words->as_array()->empty())
    return std::unexpected("this is no job");
  JobDescription description{.label = *label->as_string(),
                             .program_arguments = {},
                             .run_at_load = flag(*job, "RunAtLoad"),
                             .keep_alive = flag(*job, "KeepAlive")};
  // A word that is no string becomes an empty one, so the words after it keep their places.
  for (const auto& word : *words->as_array())
    description.program_arguments.push_back(word.as_string() ? *word.as_string() : "");
  return description;
}

Job::Job(JobDescription description) : description_(std::move(description)) {
  // The task uses the other members, so it starts when they exist; as task_ is declared last, it
  // is also destroyed first.
  task_ = async::spawn_local(description_.label, run());
}

void Job::kickstart() { wanted_.notify_one(); }

bool Job::signal(int signal) const { return program_ && program_->signal(signal); }

std::string Job::describe() const {
  const std::string process =
      program_ ? "\t\"PID\" = " + std::to_string(program_->process()) + ";\n" : "";
  return "{\n\t\"Label\" = \"" + description_.label + "\";\n" + process + "};\n";
}

Task<> Job::boot_out() {
  // Set before the task is woken, so that it finds the flag and leaves its loop instead of
  // starting the program again. The task may be waiting for a wish or for its program: the
  // notification ends the one wait, SIGTERM the other.
  is_leaving_ = true;
  wanted_.notify_one();
  signal(SIGTERM);
  if (co_await async::timeout(exit_timeout, task_.wait())) co_return;
  system_log.error(description_.label + " did not end in time, and is killed");
  signal(SIGKILL);
  co_await task_.wait();
}

Task<> Job::run() {
  if (!description_.run_at_load && !description_.keep_alive) co_await wanted_.notified();
  while (!is_leaving_) {
    // Taken before the program runs, so the 10 seconds count from start to start. A program kept
    // alive that ends after 3 seconds is started again 7 seconds later, and one that ran for 25
    // seconds at once.
    const auto next_start = async::after(throttle_interval);
    co_await run_program();
    // A kickstart cuts the pause short. Without KeepAlive there is no time limit, and only
    // kickstart() or boot_out() ends the wait.
    std::ignore = co_await async::timeout_at(description_.keep_alive ? next_start : async::never,
                                             wanted_.notified());
  }
}

Task<> Job::run_program() {
  const auto& words = description_.program_arguments;
  auto started = async::Child::start({.program = platform::resolve(words[0]),
                                      .arguments = {words.begin() + 1, words.end()},
                                      .error = async::Child::Stream::inherited});
  // Not fatal for the job: run() treats it like a program that has ended, so one with KeepAlive is
  // tried again after the pause.
  if (!started) {
    system_log.error(description_.label + " cannot be started: " + started.error().message());
    co_return;
  }
  program_ = std::move(*started);
  system_log.info(description_.label + " runs as process " + std::to_string(program_->process()));
  std::ignore = co_await program_->wait();
  program_.reset();
}

}  // namespace launchd

/*
 * Runs the test bed as a child process and talks to it by running the same program again with a
 * command. The constructor gives the server the reading end of a pipe and keeps the writing end;
 * closing that is the sign to finish. Commands go through operator(), and listings come back as
 * one JSON record per line. A Capture keeps the number of a started capture and collects in seen_
 * what it has taken from it.
 */
#include "bed/bed.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <sstream>

#include "bed/waiting.h"
#include "platform/processes.h"
#include "platform/temporary_network.h"
#include "record/describe.h"

namespace bed {

namespace {

template <class Line>
std::vector<Line> read_lines(const std::string& listing) {
  std::vector<Line> lines;
  std::istringstream input(listing);
  for (std::string text; std::getline(input, text);) {
    auto line = record::from_json<Line>(text);
    if (!line) throw std::runtime_error(line.error().to_text() + " in " + text);
    lines.push_back(*std::move(line));
  }
  return lines;
}

bool is_leak(const Flow& flow) {
  static constexpr std::array other_example = {ip::Address(203, 0, 113, 20),
                                               ip::Address(0x2001, 0xdb8, 0x120, 0, 0, 0, 0, 1)};
  return flow.from_mac && (flow.question == "chatter.example." ||
                           std::ranges::count(other_example, flow.destination) > 0);
}

bool can_start() {
  // A temporary network is made just to see whether that works, and goes at the end of this
  // statement. The static keeps the answer for the whole process.
  static const bool can = bool(platform::TemporaryNetwork()) && access("/dev/net/tun", W_OK) == 0;
  return can;
}

// GTEST_SKIP returns with an expression, which a constructor may not do. So it stands in a
// function of its own, and the constructor has to return by itself.
void skip_test() { GTEST_SKIP() << "a test bed needs root's rights"; }

}  // namespace

const std::string& build_folder() {
  static const std::string found = [] {
    std::filesystem::path folder = platform::executable_path(getpid())->value();
    // Climbs from the program's path, as from /b/src/x to /b/src and /b. At / there is no relative
    // path left, which ends the search.
    while (!exists(folder / "CMakeCache.txt")) {
      if (!folder.has_relative_path()) throw std::runtime_error("this test is in no build folder");
      folder = folder.parent_path();
    }
    return folder.string();
  }();
  return found;
}

std::string testbed_program() { return build_folder() + "/bin/testbed"; }

Bed::Bed() {
  if (!can_start()) {
    skip_test();
    return;
  }
  platform::Pipe pipe = platform::open_pipe().value();
  // The kernel closes this end also when the process is killed, when no destructor runs.
  lifeline_ = std::move(pipe.writer);
  server_.emplace(Words{testbed_program(), "serve", "--temporary"}, pipe.reader.get());
  // A server that fails at the start prints nothing here, so its end has to stop the waiting too.
  wait_until("the test bed", [this] { return !server_->output().empty() || !server_->running(); });
  if (!server_->running()) throw std::runtime_error(server_->wait().errors);
}

Bed::~Bed() {
  if (!server_) return;
  // This must come before wait(), as the server runs until the pipe is closed.
  lifeline_ = {};
  // An exception that left a destructor would end the whole test program.
  EXPECT_NO_THROW({
    Outcome end = server_->wait();
    EXPECT_EQ(end.status, 0) << end.errors;
  });
}

std::string Bed::operator()(const Words& command) const {
  Words words = command;
  words.insert(words.begin(), testbed_program());
  Outcome outcome = Process(words).wait();
  if (outcome.status != 0) throw std::runtime_error(outcome.errors);
  if (outcome.output.ends_with('\n')) outcome.output.pop_back();
  return outcome.output;
}

std::vector<Request> Bed::requests(const std::string& kind) const {
  return read_lines<Request>(kind.empty() ? (*this)({"requests"}) : (*this)({"requests", kind}));
}

Request Bed::wait_for_request(const std::string& kind, std::size_t count) const {
  std::vector<Request> came;
  // The listing that satisfies the condition is kept in came, so no further request is needed.
  // Counting starts at 1: a count of 2 gives came[1].
  wait_until("request " + std::to_string(count) + " of the kind " + kind,
             [&] { return (came = requests(kind)).size() >= count; });
  return came.at(count - 1);
}

std::vector<Query> Bed::queries() const { return read_lines<Query>((*this)({"queries"})); }
std::vector<Device> Bed::devices() const { return read_lines<Device>((*this)({"devices"})); }
std::vector<Tunnel> Bed::tunnels() const { return read_lines<Tunnel>((*this)({"tunnels"})); }

Capture Bed::watch_router() const { return Capture(*this); }

Process Bed::chatter() const { return Process({testbed_program(), "chatter"}); }

Capture::Capture(const Bed& bed) : bed_(bed), number_(bed({"capture", "start"})) {}

Capture::~Capture() { EXPECT_NO_THROW(bed_({"capture", "stop", number_})); }

std::vector<Flow> Capture::flows() {
  std::ranges::move(read_lines<Flow>(bed_({"capture", "take", number_})),
                    std::back_inserter(seen_));
  return seen_;
}

std::vector<Flow> Capture::leaks() {
  std::vector<Flow> found = flows();
  std::erase_if(found, std::not_fn(is_leak));
  return found;
}

void Capture::clear() {
  // First takes what has come so far; otherwise those flows would turn up in the next flows().
  flows();
  seen_.clear();
}

}  // namespace bed

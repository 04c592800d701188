// Programs that this process starts.
//
//   auto child = Child::start({.program = "/usr/sbin/scutil",
//                              .arguments = {"--dns"},
//                              .output = Child::Stream::pipe});
//   auto [text, status] = co_await join(child->output.read_to_end(limit), child->wait());

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "async/pipe.h"

namespace async {

struct ExitStatus {
  int raw = 0;  // in the form of waitpid()

  bool success() const { return raw == 0; }
  std::optional<int> code() const;    // when it ended by itself
  std::optional<int> signal() const;  // when a signal ended it
  std::string to_text() const;        // "exit status: 1", "signal: 9"
};

// Owns a child process, which leads a process group of its own. Dropping it kills the group, unless
// the child has exited by itself. The process id stays the child's for as long as this exists, also
// after its exit, so a signal never meets a stranger.
class Child {
 public:
  enum class Stream { null, inherited, pipe };

  struct Command {
    std::string program;  // a path; the search path is not used
    std::vector<std::string> arguments;
    std::vector<std::string> environment;  // each "NAME=value"; nothing is inherited
    std::string directory;                 // empty: where this process is
    Stream input = Stream::null;
    Stream output = Stream::null;
    Stream error = Stream::null;
    bool suspended = false;  // executes nothing before resume()
  };

  // Returns when the program has been loaded, or could not be.
  static platform::Result<Child> start(const Command& command);
  // Takes over a child that was started in another way, as the leader of a group.
  static platform::Result<Child> adopt(int process);

  // Completes with the ExitStatus when the child has exited. May be awaited any number of times.
  auto wait() {
    return exit_.io(Direction::read, [this] { return exit_status(process_.id); });
  }
  platform::Result<> resume() const;
  // An exited child ignores signals.
  platform::Result<> signal(int signal) const;

  // Lets the child run on.
  void detach() &&;

  int process() const { return process_.id; }

  // This process's ends of the pipes that the command asked for.
  PipeWriter input;
  PipeReader output;
  PipeReader error;

 private:
  struct Process {
    explicit Process(int child) : id(child) {}
    Process(Process&& other) noexcept : id(std::exchange(other.id, 0)) {}
    Process& operator=(Process other) noexcept {
      std::swap(id, other.id);
      return *this;
    }
    ~Process();

    int id;  // 0: moved away
  };

  explicit Child(int process) : process_(process) {}
  // Fails with operation_would_block while the child runs.
  static platform::Result<ExitStatus> exit_status(int process);

  Process process_;
  Descriptor exit_;  // readable when the child has exited
};

}  // namespace async

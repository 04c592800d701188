// Programs that a test runs.

#pragma once

#include <csignal>
#include <optional>
#include <string>
#include <vector>

namespace bed {

using Words = std::vector<std::string>;

struct Outcome {
  int status = 0;  // as a shell reports it: 128 and its number after a signal
  std::string output;
  std::string errors;
};

// A running program, which is killed when this goes. It gets the current root, and its output is
// kept in files there. For one thread at a time; whatever cannot be done throws.
class Process {
 public:
  // The first word is a path. `input` is a descriptor, or -1 for none.
  explicit Process(const Words& words, int input = -1);
  Process(Process&& other) noexcept;
  ~Process();

  int id() const { return id_; }
  bool running();
  // So far.
  std::string output() const;

  // Throws when the program outlasts all patience.
  Outcome wait();
  Outcome stop(int signal = SIGTERM);

 private:
  int id_ = 0;
  std::string name_;
  std::string files_;  // without their endings
  std::optional<int> status_;
};

}  // namespace bed

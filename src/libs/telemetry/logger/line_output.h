// The outputs to which logs are written.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace logger {

// Lines one after the other, each with its line feed. A line may have others inside.
struct Lines {
  std::string text;
  std::vector<std::size_t> ends;  // where each line stops in the text
};

// Used by one thread at a time. What cannot be written is lost.
class LineOutput {
 public:
  virtual ~LineOutput() = default;
  virtual void write(const Lines& lines) = 0;
};

// A descriptor that stays open, such as standard output.
class StreamOutput final : public LineOutput {
 public:
  explicit StreamOutput(int descriptor) : descriptor_(descriptor) {}
  void write(const Lines& lines) override;

 private:
  const int descriptor_;
};

// Returns how many bytes were written: fewer than all when that failed.
std::size_t write_fully(int descriptor, std::string_view bytes);

}  // namespace logger

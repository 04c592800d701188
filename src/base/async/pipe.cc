/*
 * Reads and writes pipes by handing the system call to the descriptor's poll_io(), together with
 * the waiter and the context.
 */
#include "async/pipe.h"

#include <limits.h>
#include <unistd.h>

#include <algorithm>

namespace async {

std::optional<platform::Result<std::size_t>> PipeReader::poll_source(std::span<std::uint8_t> buffer,
                                                                     Waiter& waiter,
                                                                     Context& context) noexcept {
  // A reader without a descriptor reports zero bytes, which is the end of the stream.
  if (descriptor_.get() < 0) return 0;
  auto call = [&] { return ::read(descriptor_.get(), buffer.data(), buffer.size()); };
  return descriptor_.poll_io(Direction::read, call, waiter, context);
}

std::optional<platform::Result<std::size_t>> PipeWriter::poll_write(
    std::span<const std::uint8_t> bytes, Waiter& waiter, Context& context) noexcept {
  // A pipe takes up to PIPE_BUF bytes in one piece, not mixed with other writers' bytes. Longer
  // input is cut here, so the caller must go on with the rest.
  if (descriptor_.is_shared()) bytes = bytes.first(std::min<std::size_t>(bytes.size(), PIPE_BUF));
  auto call = [&] { return ::write(descriptor_.get(), bytes.data(), bytes.size()); };
  return descriptor_.poll_io(Direction::write, call, waiter, context);
}

std::optional<platform::Result<>> PipeWriter::poll_shutdown(Waiter&, Context&) noexcept {
  descriptor_ = {};
  return platform::Result<>();
}

PipeReader standard_input() { return PipeReader(Descriptor::shared(STDIN_FILENO)); }
PipeWriter standard_output() { return PipeWriter(Descriptor::shared(STDOUT_FILENO)); }

}  // namespace async

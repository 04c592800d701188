// Pipes, and the three streams that every process starts with.

#pragma once

#include "async/byte_stream.h"
#include "async/descriptor.h"

namespace async {

class PipeReader final : public ByteReader {
 public:
  PipeReader() = default;  // at its end
  explicit PipeReader(Descriptor pipe) : descriptor_(std::move(pipe)) {}

 private:
  std::optional<platform::Result<std::size_t>> poll_source(std::span<std::uint8_t> buffer,
                                                           Waiter& waiter,
                                                           Context& context) noexcept override;
  Descriptor descriptor_;
};

class PipeWriter final : public ByteWriter {
 public:
  PipeWriter() = default;  // of nothing
  explicit PipeWriter(Descriptor pipe) : descriptor_(std::move(pipe)) {}

  std::optional<platform::Result<std::size_t>> poll_write(std::span<const std::uint8_t> bytes,
                                                          Waiter& waiter,
                                                          Context& context) noexcept override;
  // Closes the pipe.
  std::optional<platform::Result<>> poll_shutdown(Waiter& waiter,
                                                  Context& context) noexcept override;

 private:
  Descriptor descriptor_;
};

// The standard streams of this process. They stay open when the reader or writer is dropped.
PipeReader standard_input();
PipeWriter standard_output();

}  // namespace async

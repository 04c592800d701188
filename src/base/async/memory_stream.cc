/*
 * Links two byte queues crosswise, so that what one stream writes the other reads. A side that
 * can't go on leaves its waiter in the queue, under the queue's mutex. The other side, once it has
 * moved bytes or ended the queue, pops that waiter and wakes its task, which then polls again.
 */
#include "async/memory_stream.h"

#include <algorithm>

namespace async {

namespace {

// One direction. Has at most one reader and one writer, each of whom may wait.
struct Flow {
  explicit Flow(std::size_t room) : capacity(room) {}

  // Sets the flag that `how` points to and wakes both sides, as either may be waiting for
  // something that can't come any more. The tasks are woken after unlocking, so that they don't
  // run straight into the held mutex. Calling it again does no harm.
  void end(bool Flow::* how) {
    std::unique_lock lock(mutex);
    this->*how = true;
    auto reader = waiting_reader.pop();
    auto writer = waiting_writer.pop();
    lock.unlock();
    reader.wake();
    writer.wake();
  }

  const std::size_t capacity;
  std::mutex mutex;
  std::string bytes;
  bool written_to_end = false;
  bool reader_gone = false;
  WaitList waiting_reader{mutex};
  WaitList waiting_writer{mutex};
};

class MemoryStream final : public ByteStream {
 public:
  MemoryStream(std::shared_ptr<Flow> in, std::shared_ptr<Flow> out)
      : in_(std::move(in)), out_(std::move(out)) {}
  // The peer's writes fail from now on, while its reads still get the bytes that are left before
  // they see the end.
  ~MemoryStream() override {
    in_->end(&Flow::reader_gone);
    out_->end(&Flow::written_to_end);
  }

  std::optional<platform::Result<std::size_t>> poll_source(std::span<std::uint8_t> buffer,
                                                           Waiter& waiter,
                                                           Context& context) noexcept override {
    // Still in the list, so nothing has changed; adding the waiter a second time would break the
    // list's links.
    if (waiter.waiting()) return std::nullopt;
    std::unique_lock lock(in_->mutex);
    std::size_t count = std::min(buffer.size(), in_->bytes.size());
    // Bytes that are left come before the end, which then shows as a count of 0. An empty buffer
    // also gets 0, without waiting.
    if (count == 0 && !buffer.empty() && !in_->written_to_end) {
      in_->waiting_reader.add(waiter, context);
      return std::nullopt;
    }
    std::copy_n(in_->bytes.begin(), count, buffer.begin());
    in_->bytes.erase(0, count);
    auto writer = in_->waiting_writer.pop();
    lock.unlock();
    writer.wake();
    return count;
  }

  std::optional<platform::Result<std::size_t>> poll_write(std::span<const std::uint8_t> bytes,
                                                          Waiter& waiter,
                                                          Context& context) noexcept override {
    if (waiter.waiting()) return std::nullopt;
    std::unique_lock lock(out_->mutex);
    if (out_->reader_gone || out_->written_to_end) {
      return std::unexpected(make_error_code(std::errc::broken_pipe));
    }
    // Takes what fits: with a capacity of 10 and 7 bytes held, a write of 5 returns 3, and the
    // caller has to offer the other 2 again.
    std::size_t count = std::min(bytes.size(), out_->capacity - out_->bytes.size());
    if (count == 0 && !bytes.empty()) {
      out_->waiting_writer.add(waiter, context);
      return std::nullopt;
    }
    out_->bytes.append(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(count));
    auto reader = out_->waiting_reader.pop();
    lock.unlock();
    reader.wake();
    return count;
  }

  std::optional<platform::Result<>> poll_shutdown(Waiter&, Context&) noexcept override {
    out_->end(&Flow::written_to_end);
    return platform::Result<>();
  }

 private:
  std::shared_ptr<Flow> in_;
  std::shared_ptr<Flow> out_;
};

}  // namespace

std::pair<std::unique_ptr<ByteStream>, std::unique_ptr<ByteStream>> memory_streams(
    std::size_t capacity) {
  auto there = std::make_shared<Flow>(capacity);
  auto back = std::make_shared<Flow>(capacity);
  return {std::make_unique<MemoryStream>(back, there), std::make_unique<MemoryStream>(there, back)};
}

}  // namespace async

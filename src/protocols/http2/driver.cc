#include "http2/driver.h"

#include <cstring>
#include <vector>

#include "async/select.h"
#include "async/yield.h"
#include "error/try.h"
#include "text/bytes.h"

namespace http2 {
namespace {

constexpr std::size_t read_size = 128 << 10;
// Then those who waited for these have their turn. What they send next leaves at once, so that the
// server works while we read on.
constexpr int most_frames_in_a_turn = 64;
// The time for the last frames to go out, and for the server to close its side.
constexpr std::chrono::seconds farewell_limit(2);

class Driver {
 public:
  Driver(std::shared_ptr<SharedEngine> shared, std::unique_ptr<async::ByteStream> transport,
         std::size_t max_frame_size)
      : shared_(std::move(shared)),
        transport_(std::move(transport)),
        input_(read_size + frame_header_size + max_frame_size) {}
  ~Driver() { announce_end(); }

  async::Task<> run() {
    while (prepare()) {
      auto writing = async::polled(
          [this](auto& waiter, auto& context) { return poll_output(waiter, context); });
      auto reading = transport_->read(std::span(input_).subspan(unread_.size()));
      co_await async::select_fair(
          async::on(output_.empty() ? std::nullopt : std::optional(std::move(writing)),
                    [this](auto written) { on_written(written); }),
          async::on(
              wants_input_ && !has_frames_left_ ? std::optional(std::move(reading)) : std::nullopt,
              [this](auto count) { on_read(count); }),
          async::on(has_frames_left_ ? std::optional(async::yield()) : std::nullopt,
                    [this] { take_frames(); }),
          async::on(shared_->work.notified(), [] {}),
          async::on(async::sleep_until(timeout_), [] {}));
      // Readers get their data while it is in the cache, and open the windows before those run dry.
      if (read_in_a_row_ >= 2 * read_size) {
        read_in_a_row_ = 0;
        co_await async::yield();
      }
    }
    if (!is_aborted_) std::ignore = co_await async::timeout(farewell_limit, say_farewell());
  }

 private:
  // False when the engine has closed.
  bool prepare() {
    auto engine = shared_->lock_as_driver();
    engine->advance(async::now());
    const auto& outcome = engine->outcome();
    if (output_.empty() || outcome) engine->send(output_);
    wants_input_ = engine->wants_input();
    timeout_ = engine->timeout();
    is_aborted_ = outcome && !*outcome && outcome->error().kind != Error::Kind::go_away;
    return !outcome;
  }

  // May be dropped at any time: `written_` keeps the progress.
  std::optional<platform::Result<>> poll_output(async::Waiter& waiter, async::Context& context) {
    while (written_ < output_.size()) {
      auto count =
          transport_->poll_write(text::bytes_of(output_).subspan(written_), waiter, context);
      if (!count) return std::nullopt;
      if (!*count) return std::unexpected(count->error());
      written_ += **count;
    }
    return transport_->poll_flush(waiter, context);
  }

  void on_written(platform::Result<> written) {
    output_.clear();
    written_ = 0;
    if (written) return;
    while (has_frames_left_) take_frames();
    shared_->lock_as_driver()->abort(Error::io(written.error()));
  }

  void on_read(platform::Result<std::size_t> count) {
    if (!count) return shared_->lock_as_driver()->abort(Error::io(count.error()));
    if (*count == 0) return shared_->lock_as_driver()->receive_end();
    unread_ = std::span(input_).first(unread_.size() + *count);
    read_in_a_row_ += *count;
    take_frames();
  }

  void take_frames() {
    auto engine = shared_->lock_as_driver();
    const async::Instant now = async::now();
    int count = 0;
    while (count < most_frames_in_a_turn && engine->receive(unread_, now)) ++count;
    has_frames_left_ = count == most_frames_in_a_turn;
    if (has_frames_left_) return;
    std::memmove(input_.data(), unread_.data(), unread_.size());
    unread_ = std::span(input_).first(unread_.size());
  }

  async::Task<platform::Result<>> say_farewell() {
    CO_TRY(co_await transport_->write_all(std::string_view(output_).substr(written_)));
    CO_TRY(co_await transport_->shutdown());
    announce_end();
    // Closing a socket with unread bytes resets the connection, and may take the GOAWAY along.
    while (CO_TRY(co_await transport_->read(input_)) > 0) {
    }
    co_return {};
  }

  void announce_end() {
    auto engine = shared_->lock_as_driver();
    engine->receive_end();
    shared_->has_ended = true;
    shared_->wake_locked(shared_->waiting_for_end);
  }

  const std::shared_ptr<SharedEngine> shared_;
  const std::unique_ptr<async::ByteStream> transport_;
  std::vector<std::uint8_t> input_;
  // The unread rest of `input_`. Unless frames are left it is the beginning of one, at the front.
  Bytes unread_;
  bool has_frames_left_ = false;
  std::size_t read_in_a_row_ = 0;
  std::string output_;
  std::size_t written_ = 0;
  bool wants_input_ = true;
  bool is_aborted_ = false;
  async::Instant timeout_ = async::never;
};

async::Task<> run(std::unique_ptr<Driver> driver) { co_await driver->run(); }

}  // namespace

async::Task<> drive(std::shared_ptr<SharedEngine> shared,
                    std::unique_ptr<async::ByteStream> transport, std::size_t max_frame_size) {
  return run(std::make_unique<Driver>(std::move(shared), std::move(transport), max_frame_size));
}

}  // namespace http2

#include "forward_proxy/relay.h"

#include <memory>

#include "async/notify.h"
#include "async/select.h"
#include "async/yield.h"
#include "error/try.h"
#include "forward_proxy/http_tracking.h"
#include "text/bytes.h"

namespace forward_proxy {
namespace {

using async::ByteStream;
using async::Task;
using error::IoResult;

constexpr std::size_t upward_buffer_size = 128 * 1024;
constexpr std::size_t downward_buffer_size = 64 * 1024;

// One direction.
class Pipe {
 public:
  // The buffer is left as it is, so that a quiet connection touches few of its pages.
  Pipe(ByteStream* from, ByteStream* to, std::size_t size)
      : from_(*from),
        to_(*to),
        memory_(std::make_unique_for_overwrite<std::uint8_t[]>(size)),
        buffer_(memory_.get(), size) {}

  auto read() { return from_.read(buffer_); }
  std::string_view front(std::size_t size) const {
    return text::characters_of(buffer_.first(size));
  }
  // Puts these bytes of the last read back into the stream.
  void put_back(std::size_t from, std::size_t to) {
    from_.put_back(buffer_.subspan(from, to - from));
  }

  Task<IoResult<>> write(std::size_t size) {
    CO_TRY(co_await to_.write_all(buffer_.first(size)));
    // Where neither end ever makes it wait, the other direction would not get its turn.
    if (++writes_ % 16 == 0) co_await async::yield();
    co_return {};
  }
  Task<IoResult<>> finish() {
    auto ended = co_await to_.shutdown();
    // A peer that has left by now has received everything that there was for it.
    if (ended || ended.error() == std::errc::not_connected) co_return {};
    co_return std::unexpected(ended.error());
  }

 private:
  ByteStream& from_;
  ByteStream& to_;
  std::unique_ptr<std::uint8_t[]> memory_;
  std::span<std::uint8_t> buffer_;
  unsigned writes_ = 0;
};

class Relay {
 public:
  Relay(ByteStream* client, ByteStream* upstream)
      : up_(client, upstream, upward_buffer_size), down_(upstream, client, downward_buffer_size) {}

  Task<IoResult<>> run() { return both(pass_up(), pass_down()); }

 protected:
  Task<IoResult<>> both(Task<IoResult<>> upward, Task<IoResult<>> downward) {
    async::PinnedTask up(std::move(upward)), down(std::move(downward));
    auto [how, is_down] = co_await async::select(
        async::on(up, [](IoResult<> ended) { return std::pair(std::move(ended), false); }),
        async::on(down, [](IoResult<> ended) { return std::pair(std::move(ended), true); }));
    if (!how) co_return how;
    if (!is_down) co_return co_await down;
    has_answered_ = true;
    if (is_refused_) co_return {};
    co_return co_await up;
  }

  Task<IoResult<>> pass_up() {
    while (std::size_t size = CO_TRY(co_await up_.read())) {
      if (!co_await up_.write(size)) co_return co_await drop_the_rest();
    }
    co_return co_await up_.finish();
  }
  Task<IoResult<>> pass_down() {
    while (std::size_t size = CO_TRY(read_answer(co_await down_.read())))
      CO_TRY(co_await down_.write(size));
    co_return co_await down_.finish();
  }
  // A server that refuses more resets its connection behind the answer.
  platform::Result<std::size_t> read_answer(platform::Result<std::size_t> read) const {
    return read || !is_refused_ ? read : 0;
  }

  // After the upstream has refused more. Its answer says why, and may be on the way: it would be
  // lost if the client were cut off, or waited for its own bytes to be taken.
  Task<IoResult<>> drop_the_rest() {
    is_refused_ = true;
    while (!has_answered_ && CO_TRY(co_await up_.read()) != 0) co_await async::yield();
    co_return {};
  }

  Pipe up_, down_;
  bool is_refused_ = false;    // the upstream takes no more
  bool has_answered_ = false;  // the upstream has said all
};

// Bytes that follow the client's request wait until the response has shown what they are:
//
//   ended         the next request, which is left to the caller
//   upgraded      the new protocol, which is passed on
//   until_close   a request that cannot be answered on this connection; the client sees it close
//
// No other request follows one that the upstream has refused to take: the client sees its
// connection close behind the response.
class HttpExchange : Relay {
 public:
  using Relay::Relay;

  Task<IoResult<bool>> run() {
    CO_TRY(co_await both(pass_request(), pass_response()));
    co_return has_next_request_;
  }

 private:
  using State = ResponseTracker::State;

  Task<IoResult<>> pass_request() {
    while (std::size_t size = CO_TRY(co_await up_.read())) {
      auto own = request_.feed(up_.front(size));
      if (!own) co_return std::unexpected(error::IoError(error::IoKind::invalid_data, own.error()));
      up_.put_back(*own, size);
      if (!co_await up_.write(*own)) {
        if (response_.state() == State::ended) is_over_.notify_one();
        co_return co_await drop_the_rest();
      }
      if (*own < size) co_return co_await pass_what_follows();
    }
    co_return co_await up_.finish();
  }

  Task<IoResult<>> pass_what_follows() {
    while (response_.state() == State::open) co_await response_moved_.notified();
    if (response_.state() == State::upgraded) co_return co_await pass_up();
    if (response_.state() == State::until_close) co_return co_await up_.finish();
    has_next_request_ = true;
    is_over_.notify_one();
    co_return {};
  }

  Task<IoResult<>> pass_response() {
    using Read = std::optional<platform::Result<std::size_t>>;
    while (Read read = co_await async::select(
               async::on(is_over_.notified(), [] { return Read(); }),
               async::on(down_.read(), [](auto size) { return Read(size); }))) {
      std::size_t size =
          response_.state() == State::ended ? read->value_or(0) : CO_TRY(read_answer(*read));
      size == 0 ? response_.on_closed() : response_.feed(down_.front(size), request_.method());
      if (response_.state() != State::open) response_moved_.notify_one();
      if (size == 0) break;
      CO_TRY(co_await down_.write(size));
      if (is_refused_ && response_.state() == State::ended) break;
    }
    if (has_next_request_) co_return {};
    co_return co_await down_.finish();
  }

  RequestTracker request_;
  ResponseTracker response_;
  async::Notify response_moved_, is_over_;
  bool has_next_request_ = false;
};

}  // namespace

Task<IoResult<>> relay(ByteStream* client, ByteStream* upstream) {
  Relay both_ways(client, upstream);
  co_return co_await both_ways.run();
}

Task<IoResult<bool>> relay_http_exchange(ByteStream* client, ByteStream* upstream) {
  HttpExchange exchange(client, upstream);
  co_return co_await exchange.run();
}

}  // namespace forward_proxy

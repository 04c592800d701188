/*
 * Wraps a body so that it is handed out in small pieces and its progress can be watched. The
 * sender pulls pieces from MeteredSource, which reports each to the Meter; a watcher meanwhile
 * waits in stalled() on the time of the last report.
 */
#include "help_desk/metered_body.h"

namespace help_desk {
namespace {

constexpr std::size_t piece_size = 128 << 10;

class MeteredSource final : public http::BodySource {
 public:
  MeteredSource(http::Body body, std::shared_ptr<Meter> meter)
      : body_(std::move(body)), meter_(std::move(meter)) {}

  async::Task<http::Result<http::Chunk>> next() override {
    // The wrapped body is asked again only when its last chunk is used up. An empty chunk from it
    // passes through as an empty piece.
    if (rest_.empty()) {
      auto more = co_await body_.next();
      if (!more) co_return more;
      rest_ = *more;
    }
    const http::Chunk piece = rest_.first(std::min(rest_.size(), piece_size));
    rest_ = rest_.subspan(piece.size());
    meter_->add(piece.size());
    co_return piece;
  }

 private:
  http::Body body_;
  std::shared_ptr<Meter> meter_;
  http::Chunk rest_;
};

}  // namespace

void Meter::add(std::size_t bytes) {
  last_ = async::now();
  sent_ += bytes;
  // An empty piece renews the time but is not announced, so the listener hears no total twice.
  if (on_sent_ && bytes > 0) on_sent_(sent_);
}

async::Task<> Meter::stalled(std::shared_ptr<const Meter> meter, async::Duration limit) {
  for (;;) {
    // Worked out anew after each sleep, as pieces may have come meanwhile. With a limit of 2 min
    // and a piece at 1:30, it wakes at 2:00 and sleeps on until 3:30.
    const async::Instant deadline = meter->last_.load() + limit;
    if (async::now() >= deadline) co_return;
    co_await async::sleep_until(deadline);
  }
}

http::Body metered(http::Body body, std::shared_ptr<Meter> meter) {
  // Asked before `body` is moved away; cutting into pieces does not change the total.
  const auto size = body.size();
  return http::Body(std::make_unique<MeteredSource>(std::move(body), std::move(meter)), size);
}

}  // namespace help_desk

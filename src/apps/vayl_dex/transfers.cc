#include "vayl_dex/transfers.h"

#include <array>

#include "error/try.h"
#include "platform/random.h"

namespace vayl_dex {

namespace {

using namespace std::chrono_literals;
using Counter = std::shared_ptr<std::atomic<std::uint64_t>>;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr std::uint64_t transfer_size = std::uint64_t{1} << 30;  // then comes the next request
constexpr int most_failures = 3;                                 // one after the other
constexpr auto pause_after_failure = 200ms;

// Bytes without a pattern, counted as they are sent.
class Noise final : public http::BodySource {
 public:
  explicit Noise(Counter sent) : sent_(std::move(sent)) { platform::fill_random(piece_); }

  async::Task<http::Result<http::Chunk>> next() override {
    *sent_ += std::exchange(size_, std::min<std::uint64_t>(piece_.size(), left_));
    left_ -= size_;
    co_return http::Chunk(piece_).first(size_);
  }

 private:
  const Counter sent_;
  std::array<std::uint8_t, (64 << 10)> piece_;
  std::uint64_t size_ = 0;  // of the piece that is being sent
  std::uint64_t left_ = transfer_size;
};

async::Task<http_client::Result<>> download(http_client::RequestBuilder request, Counter bytes) {
  auto response = CO_TRY(co_await std::move(request).send());
  CO_TRY(response.error_for_status());
  while (true) {
    auto chunk = co_await response.body.next();
    if (!chunk)
      co_return std::unexpected(
          http_client::Error(http_client::Error::Kind::body, response.url, chunk.error()));
    if (chunk->empty()) co_return {};
    *bytes += chunk->size();
  }
}

async::Task<http_client::Result<>> upload(http_client::RequestBuilder request, Counter bytes) {
  auto response = CO_TRY(co_await std::move(request).send(
      http::Body(std::make_unique<Noise>(std::move(bytes)), transfer_size)));
  co_return response.error_for_status();
}

}  // namespace

async::Task<> load(http_client::Options options, std::string base_url, Direction direction,
                   Counter bytes) {
  const http_client::Client client(std::move(options));
  for (int failures = 0; failures < most_failures;) {
    auto done =
        direction == Direction::download
            ? co_await download(
                  client.get(base_url + "/download?bytes=" + std::to_string(transfer_size)), bytes)
            : co_await upload(client.request(http::Method::post(), base_url + "/upload"), bytes);
    failures = done ? 0 : failures + 1;
    if (!done) co_await async::sleep(pause_after_failure);
  }
}

async::Task<> probe(http_client::Options options, std::string base_url, async::Duration limit,
                    async::Duration pause, std::size_t count, std::vector<double>* latencies) {
  const http_client::Client client(std::move(options));
  int failures = 0;
  bool is_warm = false;  // the first request also opens the connection
  while (latencies->size() < count && failures < most_failures) {
    const async::Instant start = async::now();
    auto response = co_await client.get(base_url + "/download?bytes=1").timeout(limit).send();
    const bool done = response && response->error_for_status() && co_await response->bytes(1);
    if (done && is_warm) latencies->push_back(Milliseconds(async::now() - start).count());
    if (!response && response.error().is_timeout())
      latencies->push_back(Milliseconds(limit).count());
    failures = done ? 0 : failures + 1;
    is_warm = done;
    co_await async::sleep(pause);
  }
}

}  // namespace vayl_dex

#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "async/time.h"
#include "http/body.h"

namespace help_desk {

// How far a body has got that another task sends. For any thread.
class Meter {
 public:
  explicit Meter(std::function<void(std::uint64_t)> on_sent) : on_sent_(std::move(on_sent)) {}

  void add(std::size_t bytes);
  // Returns once nothing was added for this long.
  static async::Task<> stalled(std::shared_ptr<const Meter> meter, async::Duration limit);

 private:
  std::function<void(std::uint64_t)> on_sent_;
  std::uint64_t sent_ = 0;
  std::atomic<async::Instant> last_ = async::now();
};

// `body` in pieces of at most 128 KiB, each of which is counted when it is handed out.
http::Body metered(http::Body body, std::shared_ptr<Meter> meter);

}  // namespace help_desk

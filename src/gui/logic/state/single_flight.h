// Work that several may want at the same time, and that is done once for all of them.
//
//   co_return co_await connecting_.join("connecting", [this] { return connect_anew(); });

#pragma once

#include <functional>
#include <optional>
#include <string>

#include "async/spawn.h"
#include "async/time.h"
#include "async/watch.h"

namespace state {

// The work ends with this object; whoever still waits for it then waits for ever.
template <class T>
class SingleFlight {
 public:
  bool is_running() const { return work_ && !work_.ended(); }

  // Returns the result of the running work, or begins the work. It goes on when nobody waits for
  // it.
  async::Task<T> join(std::string name, std::function<async::Task<T>()> begin) {
    if (!is_running()) {
      async::WatchSender<std::optional<T>> sender(std::nullopt);
      result_ = sender.subscribe();
      work_ = async::spawn_local(std::move(name), run(begin(), std::move(sender)));
    }
    return wait(*result_);
  }

 private:
  using Result = async::WatchReceiver<std::optional<T>>;

  static async::Task<> run(async::Task<T> work, async::WatchSender<std::optional<T>> sender) {
    sender.send(co_await std::move(work));
  }
  static async::Task<T> wait(Result result) {
    auto found = co_await result.wait_for([](const auto& value) { return value.has_value(); });
    if (!found) co_await async::sleep_until(async::never);
    co_return **std::move(found);
  }

  std::optional<Result> result_;
  async::TaskHandle<> work_;
};

}  // namespace state

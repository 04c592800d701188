// Caches an answer of the daemon until something says that it may have changed.
//
//   Cached<std::string> support_url("support URL", [&] { return daemon.get_support_url(); });
//   auto url = CO_TRY(co_await support_url.get());
//   auto following = support_url.latest().follow(...);      // empty until it was fetched
//   support_url.mark_dirty();                               // fetches anew, and tells the followers

#pragma once

#include <optional>
#include <string>
#include <utility>

#include "async/notify.h"
#include "async/spawn.h"
#include "async/time.h"
#include "backoff/backoff.h"
#include "events/log.h"
#include "state/single_flight.h"
#include "state/state.h"
#include "vayl_ipc/ipc_error.h"

namespace state {

// Whether the same request may succeed a little later, although nothing else has changed. A lost
// daemon is not asked again: when it is found, everything is marked dirty.
bool may_pass_by_itself(const vayl_ipc::IpcError& error);

template <std::equality_comparable T>
class Cached {
 public:
  using Result = vayl_ipc::IpcResult<T>;
  using Fetch = std::function<async::Task<Result>()>;

  // `fetch` is a function that returns a task, and no coroutine with captures.
  Cached(std::string name, Fetch fetch) : name_(std::move(name)), fetch_(std::move(fetch)) {}
  Cached(const Cached&) = delete;

  // The cached value, fetched first if need be. The first call begins to keep it up to date.
  async::Task<Result> get() {
    is_used_ = true;
    if (!is_dirty_) co_return **latest_;
    co_return co_await fetching_.join(name_, [this] { return fetch_until_current(); });
  }

  // Makes the value outdated. A fetch that is already running is repeated.
  void mark_dirty() {
    is_dirty_ = true;
    ++version_;
    marked_.notify_waiting();
    if (is_used_) keep_fresh();
  }

  // Fetches now, and whenever it is dirty, also when nobody asks.
  void keep_fresh() {
    is_used_ = true;
    if (!refreshing_ || refreshing_.ended())
      refreshing_ = async::spawn_local("keeping the " + name_, refresh());
  }

  // Replaces the value, as if it had been fetched.
  void put(T value) {
    ++version_;
    is_dirty_ = false;
    latest_.set(std::move(value));
  }

  // The last value that was fetched. It stays when fetching it anew fails.
  const State<std::optional<T>>& latest() const { return latest_; }

 private:
  async::Task<Result> fetch_until_current() {
    while (true) {
      const auto version = version_;
      auto fetched = co_await fetch_();
      if (version != version_) {
        if (!is_dirty_) co_return **latest_;
        continue;
      }
      if (fetched) {
        is_dirty_ = false;
        latest_.set(*fetched);
      }
      co_return fetched;
    }
  }

  async::Task<> refresh() {
    backoff::Delays pauses(backoff::Exponential{.max_delay = std::chrono::seconds(16)});
    while (is_dirty_) {
      auto fetched = co_await get();
      if (fetched) continue;
      LOG_DEBUG("Could not read from the daemon").with("what", name_).with("err", fetched.error());
      if (!may_pass_by_itself(fetched.error())) co_return;
      // When the daemon has something new to say, it answers again.
      std::ignore = co_await async::timeout(*pauses.next(), marked_.notified());
    }
  }

  std::string name_;
  Fetch fetch_;
  State<std::optional<T>> latest_;
  bool is_dirty_ = true;
  bool is_used_ = false;
  std::uint64_t version_ = 0;
  async::Notify marked_;
  SingleFlight<Result> fetching_;
  async::TaskHandle<> refreshing_;  // last: stops before the rest goes
};

}  // namespace state

// For tests on the jumping clock: the real engine on a packet filter that only remembers.
//
//   firewall::TestFirewall firewall;
//   co_await connect(firewall.commander());
//   EXPECT_THAT(firewall.filter().rules(), HasSubstr("to 192.0.2.1 port = 443"));

#pragma once

#include <deque>
#include <mutex>

#include "async/spawn.h"
#include "firewall/engine.h"

namespace firewall {

// From any thread.
class RecordedFilter : public std::enable_shared_from_this<RecordedFilter> {
 public:
  std::unique_ptr<packet_filter::Control> open();

  std::string rules() const;  // a line each; empty when none are loaded
  int loads() const;          // also those that failed

  void fail_next_loads(std::size_t count, packet_filter::Error error = {"no room for rules"});
  void fail_one_load_after(std::size_t passing);
  void switch_off(bool for_good = false);

 private:
  class Handle;

  mutable std::mutex mutex_;
  std::string rules_;
  int loads_ = 0;
  std::deque<packet_filter::Result<>> next_loads_;
  bool running_ = true;
  bool can_start_ = true;
};

class TestFirewall {
 public:
  TestFirewall() : TestFirewall(std::make_shared<RecordedFilter>()) {}

  const FirewallCommander& commander() const { return engine_.commander; }
  RecordedFilter& filter() { return *filter_; }

  // Completes when the engine has handled all that was sent before.
  async::Task<> settled();
  void kill_engine() { task_ = {}; }

 private:
  explicit TestFirewall(std::shared_ptr<RecordedFilter> filter);

  std::shared_ptr<RecordedFilter> filter_;
  FirewallEngine engine_;
  async::TaskHandle<> task_;
};

}  // namespace firewall

/*
 * Stands in for the packet filter in tests. Handles made by open() share one RecordedFilter, which
 * keeps the loaded rules as text, so a test can read what the engine has loaded through its own
 * handle. Both sides take the same mutex. TestFirewall runs the engine as a spawned task on such a
 * handle.
 */
#include "firewall/test_firewall.h"

namespace firewall {

class RecordedFilter::Handle final : public packet_filter::Control {
 public:
  using Done = packet_filter::Result<>;
  explicit Handle(std::shared_ptr<RecordedFilter> filter) : filter_(std::move(filter)) {}

  packet_filter::Result<bool> is_running() override {
    std::lock_guard lock(filter_->mutex_);
    return filter_->running_;
  }
  Done start() override {
    std::lock_guard lock(filter_->mutex_);
    if (!filter_->can_start_) return std::unexpected(packet_filter::Error{"switched off for good"});
    filter_->running_ = true;
    return {};
  }
  Done replace_rules(const std::string&, std::span<const packet_filter::Rule> rules) override {
    std::lock_guard lock(filter_->mutex_);
    ++filter_->loads_;
    // Each load uses up one scripted result. A scripted failure leaves the recorded rules alone; a
    // scripted success, or an empty script, records the new ones.
    if (!filter_->next_loads_.empty()) {
      Done scripted = filter_->next_loads_.front();
      filter_->next_loads_.pop_front();
      if (!scripted) return scripted;
    }
    filter_->rules_.clear();
    for (const auto& rule : rules) filter_->rules_ += rule.to_text() + '\n';
    return {};
  }
  Done flush_rules(const std::string&) override {
    std::lock_guard lock(filter_->mutex_);
    filter_->rules_.clear();
    return {};
  }
  Done add_anchor(const std::string&) override { return {}; }
  Done clear_states(const std::string&) override { return {}; }
  Done remove_anchor(const std::string&) override { return {}; }

 private:
  std::shared_ptr<RecordedFilter> filter_;
};

// Needs a filter that a shared_ptr owns; otherwise shared_from_this throws.
std::unique_ptr<packet_filter::Control> RecordedFilter::open() {
  return std::make_unique<Handle>(shared_from_this());
}

std::string RecordedFilter::rules() const {
  std::lock_guard lock(mutex_);
  return rules_;
}

int RecordedFilter::loads() const {
  std::lock_guard lock(mutex_);
  return loads_;
}

void RecordedFilter::fail_next_loads(std::size_t count, packet_filter::Error error) {
  std::lock_guard lock(mutex_);
  next_loads_.assign(count, std::unexpected(error));
}

void RecordedFilter::fail_one_load_after(std::size_t passing) {
  // Replaces any earlier script. With passing = 2, loads one and two succeed, the third fails, and
  // later ones succeed again.
  std::lock_guard lock(mutex_);
  next_loads_.assign(passing, {});
  next_loads_.emplace_back(std::unexpect, "no room for rules");
}

void RecordedFilter::switch_off(bool for_good) {
  std::lock_guard lock(mutex_);
  running_ = false;
  can_start_ = !for_good;
}

// The members are initialized in the order of their declaration: the engine needs the filter, and
// the task is moved out of the engine, whose commander stays usable.
TestFirewall::TestFirewall(std::shared_ptr<RecordedFilter> filter)
    : filter_(std::move(filter)),
      engine_(FirewallEngine::create(filter_->open())),
      task_(async::spawn("Firewall engine", std::move(engine_.task))) {}

async::Task<> TestFirewall::settled() {
  // Sent directly, since a builder without changes sends nothing.
  auto answer = commander().send({});
  std::ignore = co_await answer.receive();
}

}  // namespace firewall

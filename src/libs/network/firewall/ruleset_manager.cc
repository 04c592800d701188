/*
 * Loads rules into the daemon's anchor and takes them out again. The filter's calls block, so they
 * run through async::blocking while the coroutine waits. A load starts the filter, adds the anchor
 * and replaces its rules, in that order, trying the last step again when a control call fails.
 * Every call holds a share of the anchor, so a coroutine that is dropped halfway cannot pull the
 * handle from under it.
 */
#include "firewall/ruleset_manager.h"

#include "async/blocking.h"
#include "async/time.h"
#include "events/log.h"
#include "firewall/ruleset.h"

namespace firewall {

namespace {

using namespace std::chrono_literals;

constexpr unsigned most_attempts = 4;

// Logged however the load ends.
struct ApplyTimings {
  ~ApplyTimings() {
    LOG_INFO("pf ruleset apply timing")
        .with("rules", rules)
        .with("enable", enable)
        .with("add_anchor", add_anchor)
        .with("set_rules", set_rules)
        .with("busy_retries", busy_retries);
  }

  std::size_t rules = 0;
  async::Duration enable{}, add_anchor{}, set_rules{};
  unsigned busy_retries = 0;
};

// Adds to the total, so set_rules sums up all attempts but not the pauses between them. The total
// lies in the awaiting coroutine's frame, which outlives this one.
template <class Call>
async::Task<packet_filter::Result<>> timed_off_thread(async::Duration* total, Call call) {
  async::Instant start = async::now();
  auto result = co_await async::blocking(std::move(call));
  *total += async::now() - start;
  co_return result;
}

}  // namespace

struct RulesetManager::Anchor {
  ~Anchor() { unload(); }

  // A failed step is logged and the next one still runs. Rules go before states: as long as rules
  // that keep state are loaded, passing packets would create new ones.
  void unload() {
    auto step = [&](const char* what, auto operation) {
      auto start = std::chrono::steady_clock::now();
      if (auto done = std::invoke(operation, *control, anchor_name); !done) {
        LOG_INFO("Failed to {}", what).with("error", done.error());
      }
      return std::chrono::steady_clock::now() - start;
    };
    auto flush = step("flush rules", &packet_filter::Control::flush_rules);
    auto clear_states = step("clear states", &packet_filter::Control::clear_states);
    auto remove_anchor = step("remove anchor", &packet_filter::Control::remove_anchor);
    LOG_INFO("pf ruleset unload timing")
        .with("flush", flush)
        .with("clear_states", clear_states)
        .with("remove_anchor", remove_anchor);
  }

  std::unique_ptr<packet_filter::Control> control;
};

RulesetManager::RulesetManager(std::unique_ptr<packet_filter::Control> control)
    : anchor_(std::make_shared<Anchor>(std::move(control))) {}

async::Task<Result<>> RulesetManager::apply_ruleset(std::vector<packet_filter::Rule> rules) {
  ApplyTimings timings{.rules = rules.size()};
  auto started = co_await timed_off_thread(&timings.enable,
                                           [anchor = anchor_] { return anchor->control->start(); });
  if (!started) co_return std::unexpected(Error{Error::FailedToEnable, started.error().text});

  // The anchor may be there already.
  std::ignore = co_await timed_off_thread(
      &timings.add_anchor, [anchor = anchor_] { return anchor->control->add_anchor(anchor_name); });

  // Shared, so that a further attempt needs no copy and a call under way keeps its rules even if
  // this coroutine is destroyed.
  auto shared_rules = std::make_shared<const std::vector<packet_filter::Rule>>(std::move(rules));
  while (true) {
    auto set = co_await timed_off_thread(&timings.set_rules, [anchor = anchor_, shared_rules] {
      return anchor->control->replace_rules(anchor_name, *shared_rules);
    });
    if (set) break;
    // Other errors end the load at once and are not counted. With most_attempts at 4, the fourth
    // failure gives up, after three pauses of 10 ms.
    if (!set.error().of_control_call || ++timings.busy_retries == most_attempts) {
      co_return std::unexpected(Error{Error::ApplyError, set.error().text});
    }
    LOG_ERROR("Failed to set rules, waiting 10 ms").with("error", set.error());
    co_await async::sleep(10ms);
  }
  ruleset_loaded_ = true;
  co_return {};
}

async::Task<> RulesetManager::unload_ruleset() {
  co_await async::blocking([anchor = anchor_] { anchor->unload(); });
  ruleset_loaded_ = false;
}

}  // namespace firewall

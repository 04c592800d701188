/*
 * Asks pfctl for the packet filter's state in four collections that run side by side, each with
 * the full limit. Two of them need a single command. The other two run several in turn and share
 * their time through a Budget, which gives each command what is left. When nothing is left they
 * add a note to their text and end normally, so what they have gathered until then is kept.
 */
#include "privileged_collection/firewall_rules.h"

#include <fmt/chrono.h>
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <span>
#include <sstream>

#include "diagnostic_provider/command_report.h"
#include "firewall/ruleset.h"
#include "text/trim.h"
#include "text/utf8.h"

namespace privileged_collection {

namespace {

using namespace std::chrono_literals;
using diagnostic_provider::Command;
using diagnostic_provider::CommandReport;

constexpr async::Duration sample_interval = 5s;

Command pfctl(std::vector<std::string> arguments) { return {"/sbin/pfctl", std::move(arguments)}; }

// The time that all commands of one collection share.
struct Budget {
  explicit Budget(async::Duration all) : limit(all), deadline(async::after(all)) {}

  // Nothing when there is no time left for it.
  async::Task<std::optional<CommandReport>> run(Command command) const {
    // Worked out anew for each command: with a limit of 20s, a command that begins after 15s gets
    // 5s.
    async::Duration left = deadline - async::now();
    if (left <= 0ns) return none();
    return started(std::move(command), left);
  }
  std::string seconds() const { return fmt::format("{}s", limit / 1s); }
  std::string not_collected_note(std::string_view what) const {
    return fmt::format("\nTimed out after {} in total; not collected: {}\n", seconds(), what);
  }

  async::Duration limit;
  async::Instant deadline;

 private:
  // These two are static coroutines with their own copies of the arguments, so a task from run()
  // does not refer to the Budget.
  static async::Task<std::optional<CommandReport>> none() { co_return std::nullopt; }
  static async::Task<std::optional<CommandReport>> started(Command command, async::Duration left) {
    co_return co_await diagnostic_provider::run(std::move(command), left);
  }
};

async::Task<std::string> pf_info_sample(Budget budget, int number) {
  // Taken before the command runs, so the heading tells when the sample began. Whole seconds keep
  // fractions out of the printed time.
  auto begun = std::chrono::floor<std::chrono::seconds>(async::wall_now());
  auto report = co_await budget.run(pfctl({"-s", "info", "-v"}));
  if (!report) co_return budget.not_collected_note(fmt::format("sample {}", number));
  co_return fmt::format("===== Sample {} at {:%FT%TZ} =====\n{}", number, begun, report->to_text());
}

async::Task<LogItem> get_pf_info_samples(async::Duration limit) {
  Budget budget(limit);
  // Set before the first sample, so that the interval runs from start to start. If the first takes
  // 2s, the wait is 3s; if it takes more than 5s, the second follows at once.
  auto second_is_due = async::after(sample_interval);
  std::string text = co_await pf_info_sample(budget, 1);
  // With a limit of 5s or less the second sample would have no time left, so the wait for it is
  // spared.
  if (sample_interval < limit) {
    co_await async::sleep_until(second_is_due);
    text += co_await pf_info_sample(budget, 2);
  } else {
    text +=
        fmt::format("\nSkipped sample 2: the {} budget ends before it is due\n", budget.seconds());
  }
  co_return text;
}

std::vector<std::string> parse_pf_anchors(const std::string& listing) {
  std::vector<std::string> anchors;
  std::istringstream lines(listing);
  for (std::string line; std::getline(lines, line);) {
    // pfctl prints one anchor on each line, with spaces around it that are not part of the name.
    std::string name(text::trim(line));
    if (!name.empty()) anchors.push_back(std::move(name));
  }
  return anchors;
}

async::Task<LogItem> get_pf_anchor_rules(async::Duration limit) {
  Budget budget(limit);
  auto listing = co_await budget.run(pfctl({"-s", "Anchors", "-v"}));
  if (!listing) co_return budget.not_collected_note("anchor listing");
  std::string text = listing->to_text();
  auto anchors = parse_pf_anchors(text::lossy_utf8(listing->result.output));
  // An iterator instead of a range loop, because the note needs the rest of the list. If time runs
  // out before the second of a, b and c, it names "b, c".
  for (auto anchor = anchors.begin(); anchor != anchors.end(); ++anchor) {
    auto rules = co_await budget.run(pfctl({"-a", *anchor, "-s", "rules", "-v"}));
    if (!rules) {
      text += budget.not_collected_note(
          fmt::format("{}", fmt::join(std::span(anchor, anchors.end()), ", ")));
      break;
    }
    text += rules->to_text();
  }
  co_return text;
}

}  // namespace

void collect_firewall_rules(Collections& collections, async::Duration limit) {
  collections.start(
      "firewall-rules.txt",
      read_command_output(pfctl({"-a", std::string(firewall::anchor_name), "-s", "rules"}), limit));
  // Two samples some seconds apart show how the counters change.
  collections.start("firewall-pf-info-samples.txt", get_pf_info_samples(limit));
  collections.start("firewall-pfctl-all.txt",
                    read_command_output(pfctl({"-s", "all", "-v"}), limit));
  collections.start("firewall-pf-anchors.txt", get_pf_anchor_rules(limit));
}

}  // namespace privileged_collection

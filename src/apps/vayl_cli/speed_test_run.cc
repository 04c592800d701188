#include "vayl_cli/speed_test_run.h"

#include <fmt/format.h>

#include "events/log.h"
#include "record/outcome.h"
#include "speed_results/speed_results.h"
#include "vayl_ipc/answers.h"

namespace vayl_cli {
namespace {

using namespace std::chrono_literals;
using vayl_ipc::SpeedTestIpcReportState;

constexpr int most_polls = 300;
constexpr async::Duration poll_interval = 1s;

std::optional<std::string> progress_message(const std::string& text) {
  auto progress = record::from_json<speed_results::SpeedTestProgress>(text);
  if (!progress) return std::nullopt;
  if (!progress->interface) return "Speed test starting...";
  const auto& step = progress->current.running;
  const auto& goodput = progress->current.goodput_bps;
  return fmt::format(
      "Speed test on the {} interface: {}{}", *progress->interface,
      step ? record::display_of(*step) : "finishing",
      goodput ? fmt::format(" ({:.0f} Mb/s)", static_cast<double>(*goodput) / 1e6) : "");
}

// A line on the standard error that moves while its owner waits. It needs a terminal.
class Spinner {
 public:
  explicit Spinner(const terminal::Console& console) : console_(console) {}
  Spinner(const Spinner&) = delete;
  ~Spinner() { draw("#####", "Completed\n"); }

  Task<> wait(async::Duration duration) {
    static constexpr std::array frames = {".....", "#....", "##...", ".##..",
                                          "..##.", "...##", "....#"};
    const async::Instant end = async::after(duration);
    while (async::now() < end) {
      draw(frames[turns_++ % frames.size()], message);
      co_await async::sleep(std::min<async::Duration>(120ms, end - async::now()));
    }
  }

  std::string message = "Speed test in progress...";

 private:
  void draw(std::string_view frame, std::string_view text) const {
    if (!console_.ansi.error) return;
    console_.error(fmt::format("{}{} {}", terminal::restart_line, terminal::blue(frame), text));
  }

  const terminal::Console& console_;
  std::size_t turns_ = 0;
};

vayl_ipc::OutputFormat format_for(const Run* run) {
  return run->options.json ? vayl_ipc::OutputFormat::Json : vayl_ipc::OutputFormat::Text;
}

// Gives the first report that is not of a test in progress.
Task<std::expected<SpeedTestIpcReportState, CliError>> await_end(Run* run,
                                                                 SpeedTestIpcReportState report) {
  if (std::holds_alternative<vayl_ipc::Failed>(report)) co_return report;
  Spinner spinner(run->console);
  for (int polls = 0; auto* running = std::get_if<vayl_ipc::SpeedTestInProgress>(&report);
       ++polls) {
    if (polls == most_polls)
      co_return std::unexpected(CliError::invalid_input("Speed test timed out"));
    LOG_DEBUG("Speed test still in progress");
    if (auto message = running->progress.and_then(progress_message)) spinner.message = *message;
    co_await spinner.wait(poll_interval);
    auto next = co_await run->client.send(request::GetSpeedTestResults{format_for(run)});
    if (!next) co_return std::unexpected(CliError::ipc(next.error()));
    report = *std::move(next);
  }
  co_return report;
}

}  // namespace

Task<CliResult> run_speed_test(Run* run, std::vector<std::string> interfaces) {
  vayl_ipc::SpeedTestOrder order{{}, format_for(run)};
  for (const auto& name : interfaces)
    order.first.push_back(dex_commands::InterfaceDescriptor::from(name));
  auto first = co_await run->client.send(request::StartSpeedTest{order});
  if (!first) co_return std::unexpected(CliError::ipc(first.error()));

  auto last = co_await await_end(run, *first);
  if (!last) co_return std::unexpected(last.error());
  if (const auto* success = std::get_if<vayl_ipc::SpeedTestSuccess>(&*last)) {
    run->console.output("\n");
    co_return run->options.json ? json_data(success->results) : CliOutput::plain(success->results);
  }
  const auto* failed = std::get_if<vayl_ipc::Failed>(&*last);
  co_return std::unexpected(CliError::speed_test_failed(
      failed ? failed->error : "Unexpected Speed Test failure, no test result"));
}

}  // namespace vayl_cli

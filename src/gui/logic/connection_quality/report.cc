/*
 * Writes the current diagnostics as plain text, line by line, into one string. connection_report
 * reads the states behind ReportFacts and hands the string in turn to the add_ helpers, which
 * append to its end, so the order of the calls is the order of the sections. Numbers go through
 * fixed and columns through padded, so a missing number shows as no_value and short texts still
 * line up. The states themselves are only read.
 */
#include "connection_quality/report.h"

#include <fmt/format.h>

#include <iterator>
#include <ranges>

#include "connection_quality/connection_path.h"
#include "connection_quality/summary.h"
#include "text/enum_table.h"

namespace connection_quality {

namespace {

// fmt checks the placeholders against the parts at compile time, so the format has to be a
// constant and not a text built at run time.
template <class... Parts>
void add_line(std::string& report, fmt::format_string<Parts...> format, Parts&&... parts) {
  fmt::format_to(std::back_inserter(report), format, std::forward<Parts>(parts)...);
  report += '\n';
}

// With a point, whatever the language.
std::string fixed(std::optional<double> value, int decimals) {
  // Keeps trailing zeros, so a column has the same number of decimals throughout: with two
  // decimals, 0.4567 gives "0.46" and 2 gives "2.00".
  return value ? fmt::format("{:.{}f}", rounded(*value, decimals), decimals) : no_value;
}

// Spaces up to this width, counted in characters.
std::string padded(std::string text, int width) {
  // UTF-8 continuation bytes have the form 10xxxxxx and are not counted: "é" is two bytes but one
  // character. A text that is already as wide as the column is kept whole, not cut.
  const auto length = std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; });
  if (length < width) text.append(static_cast<std::size_t>(width - length), ' ');
  return text;
}

// The words go by position, so they must stay in the order of the enumerators. These are fixed
// words of the report, unlike the translated ones of health_name.
std::string_view name_of(Health health) {
  constexpr text::EnumTable<Health> names{{"ok", "info", "degraded", "down"}};
  return names[health];
}
std::string_view name_of(DexTestKind kind) {
  constexpr text::EnumTable<DexTestKind> names{{"http", "traceroute", "unknown"}};
  return names[kind];
}

// The two lines do not depend on each other: a network without a tunnel still gets its line, and
// the other way round.
void add_connection(std::string& report, const DiagnosticsState& connection, const Texts& t) {
  if (connection.stats) {
    const auto& edge = connection.stats->edge_info;
    // The newest sample is the last one. An empty list has no back(), so a default sample takes
    // its place.
    const DiagnosticsSample sample =
        connection.samples.empty() ? DiagnosticsSample() : connection.samples.back();
    add_line(report, "Tunnel: {} via {} · {} ms · {}% loss", to_text(connection.stats->protocol),
             edge && !edge->colo.empty() ? edge->colo : "?", fixed(sample.latency_ms, 0),
             fixed(sample.loss_percent, 2));
  }
  if (connection.network && connection.network->ipv4) {
    const auto& interface = *connection.network->ipv4;
    add_line(report, "Network: {} on {} · gateway {}",
             std::string(interface_text(interface.kind, t)), interface.name,
             interface.gateway ? interface.gateway->to_text() : no_value);
  }
}

// The caller checks first that there is a sample. The battery is a suffix of the device line, and
// stays empty on a machine without one.
void add_load(std::string& report, const SystemLoadSample& load) {
  std::string apps;
  // Takes the first three as they are listed, without sorting, so the list must already have the
  // busiest first. The comma is set before each app but the first, as in "a 12%, b 5%".
  for (const BusyApp& app : load.cpu_by_app | std::views::take(3))
    apps += fmt::format("{}{} {}%", apps.empty() ? "" : ", ", app.name, fixed(app.percent, 0));
  add_line(report, "System: CPU {}% · memory {}% · busiest {}", fixed(load.cpu_percent, 0),
           fixed(load.memory_percent, 0), apps);
  std::string battery;
  if (load.battery)
    battery = fmt::format(" · battery {}%{}", fixed(load.battery->level_percent, 0),
                          load.battery->charging ? " charging" : "");
  add_line(report, "Device: disk {}% full{}", fixed(load.disk_percent, 0), battery);
}

void add_tests(std::string& report, const std::vector<DexTest>& tests) {
  if (tests.empty()) return;
  report += "\nDEX tests:\n";
  for (const DexTest& test : tests) {
    // Whether there is a result is asked first, so that a test that has not run is shown neither
    // as failing nor as ok.
    const char* status = !test.has_result() ? "not run" : test.is_failing() ? "FAILING" : "ok";
    const auto latency = test.latency_ms();
    add_line(report, "  {} {} {} {}", padded(test.name, 32),
             padded(std::string(name_of(test.kind)), 10), padded(status, 8),
             latency ? fixed(latency, 0) + " ms" : no_value);
  }
}

// A path without a measurement becomes "no result", so both lines of the speed test can be written
// without a check by the caller.
std::string path_text(const std::optional<SpeedTestPath>& path) {
  if (!path) return "no result";
  const auto direction = [](const char* name, const SpeedTestDirection& measured) {
    return fmt::format("{} {} Mb/s ({} ms loaded)", name, fixed(measured.mbps, 0),
                       fixed(measured.loaded_latency_ms, 0));
  };
  return fmt::format("{} · {} · latency {} ms · jitter {} ms · loss {}",
                     direction("down", path->download), direction("up", path->upload),
                     fixed(path->unloaded_latency_ms, 0), fixed(path->jitter_ms, 1),
                     path->loss_percent ? fixed(path->loss_percent, 1) + "%" : no_value);
}

// A test that still runs is included once its first path has a result; the other line then says
// "no result". A failure alone is enough for the section too.
void add_speed_test(std::string& report, const SpeedTestState& test) {
  if (!test.has_result() && !test.failure) return;
  report += "\nSpeed test:";
  if (test.finished_at) report += " " + local_iso_time(*test.finished_at);
  report += '\n';
  // The state belongs to the keeper and is const here, so the loss is removed from a copy.
  // path_text then prints no_value in its place.
  auto outside_tunnel = test.outside_tunnel;
  if (outside_tunnel) outside_tunnel->loss_percent.reset();  // counts only through the client
  add_line(report, "  {} {}", padded("Without VAYL", 14), path_text(outside_tunnel));
  add_line(report, "  {} {}", padded("Through VAYL", 14), path_text(test.inside_tunnel));
  if (!test.failure) return;
  // Only the daemon's own failure carries a message. The last branch below stands for
  // SpeedTestUnreachable, so a new alternative of SpeedTestFailure needs a branch of its own.
  const auto* told = std::get_if<SpeedTestDaemonFailure>(&*test.failure);
  const bool has_timed_out = std::holds_alternative<SpeedTestTimedOut>(*test.failure);
  add_line(report, "  Failed: {}",
           told            ? told->message
           : has_timed_out ? "timed out"
                           : "could not reach the daemon");
}

}  // namespace

std::string connection_report(const ReportFacts& facts, timing::WallTime now) {
  const Texts& t = texts::english();
  const DiagnosticsState& connection = *facts.diagnostics.connection.state();
  const SystemLoadState& load = *facts.diagnostics.load.state();
  const auto& tests = *facts.diagnostics.dex.state();

  std::string report;
  add_line(report, "Quorvane Ovira connection report · {}", local_iso_time(now));
  add_line(report, "Status: {}",
           std::string(status_line(facts.tunnel, facts.status, facts.trouble, t)));
  add_connection(report, connection, t);
  report += "\nPath:\n";
  // The widths fit the longest fixed word: "degraded" has eight letters in a column of nine. The
  // detail comes last and needs no padding.
  for (const PathNode& node : connection_path({connection, load.samples, tests, facts.mode})) {
    const PathNodeTexts texts = describe_node(node, now, t);
    add_line(report, "  {} {} {} {}", padded(texts.title, 20),
             padded(std::string(name_of(node.health)), 9), padded(texts.value, 10),
             std::string(texts.detail));
  }
  // newest() gives nothing before the first load sample, and the section is then skipped.
  if (load.newest()) add_load(report, *load.newest());
  add_tests(report, tests);
  add_speed_test(report, *facts.diagnostics.speed_test.state());
  return report;
}

}  // namespace connection_quality

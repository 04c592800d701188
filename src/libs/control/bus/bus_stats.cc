/*
 * Turns events of the bus into histograms, gauges and counters of the statistics recorder. The
 * three duration functions share record(), which measures from the given start until now and
 * labels the value with the message's type, name and verdict. ActorStats keeps the series of one
 * actor, filed under that actor's name instead of "message_bus".
 */
#include "bus/bus_stats.h"

#include "text/enum_table.h"

namespace bus::detail {
namespace {

using stats::StatisticsRecorder;

constexpr std::string_view component = "message_bus";

stats::Label type_label(Kind kind) {
  static constexpr text::EnumTable<Category> texts{{"update", "command", "request"}};
  return {"type", texts[kind.category()]};
}

stats::Label name_label(Kind kind) { return {"name", std::string(kind.name())}; }

stats::Label verdict_label(Verdict verdict) {
  // The texts follow the order of the enumerators in Verdict; a new one needs its text at the same
  // position.
  static constexpr text::EnumTable<Verdict> texts{
      {"success", "receiver_closed", "sender_closed", "channel_full", "timeout"}};
  return {"verdict", texts[verdict]};
}

// Keeps the fraction: 1500ms becomes 1.5.
double seconds(async::Duration duration) { return std::chrono::duration<double>(duration).count(); }

void record(std::string_view statistic, Kind kind, async::Instant started, Verdict verdict) {
  StatisticsRecorder::histogram_with_labels(
      statistic, component, {type_label(kind), name_label(kind), verdict_label(verdict)})
      .record(seconds(async::now() - started));
}

}  // namespace

void record_send_duration(Kind kind, async::Instant started, Verdict verdict) {
  record("send_duration", kind, started, verdict);
}

void record_duration_in_bus(Kind kind, async::Instant started) {
  // Only messages that reached the bus are measured here, so there is no other verdict to give.
  record("duration_in_bus", kind, started, Verdict::success);
}

void record_rtt(Kind kind, async::Instant started, Verdict verdict) {
  record("rtt", kind, started, verdict);
}

stats::Gauge current_actors() { return StatisticsRecorder::gauge("current_actors", component); }

// Keeps the gauge it raises, so that the destructor lowers the same series.
QueueDepthGuard::QueueDepthGuard(Kind kind)
    : gauge_(StatisticsRecorder::gauge_with_labels("queue_depth", component,
                                                   {type_label(kind), name_label(kind)})) {
  gauge_.increment();
}

// The bus keeps this object across restarts of the actor, so the counts run on.
ActorStats::ActorStats(ActorName actor)
    : commands_recv(StatisticsRecorder::counter("commands_recv", to_text(actor))),
      requests_recv(StatisticsRecorder::counter("requests_recv", to_text(actor))),
      updates_recv(StatisticsRecorder::counter("updates_recv", to_text(actor))),
      reinitializations(StatisticsRecorder::counter("reinitializations", to_text(actor))),
      lifetime(StatisticsRecorder::histogram("lifetime_sec_nanosec", to_text(actor))) {}

void ActorStats::count(Category received) const {
  switch (received) {
    case Category::update:
      return updates_recv.increment();
    case Category::command:
      return commands_recv.increment();
    case Category::request:
      return requests_recv.increment();
  }
}

void ActorStats::record_lifetime(async::Duration duration) const {
  lifetime.record(seconds(duration));
}

}  // namespace bus::detail

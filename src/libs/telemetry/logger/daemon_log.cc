/*
 * Sends each event to the logs that its target and its innermost span call for. interest() reduces
 * a call site to bits in its note, and on_event() relies on those bits instead of comparing names
 * again. Events of a private topic stay out of the crash reports and the dynamic log, and are
 * dropped altogether once the time for such topics is over. Spans are reported to the dynamic log,
 * and their closing to standard output as well.
 */
#include "logger/daemon_log.h"

#include <atomic>
#include <stdexcept>

#include "events/repetition.h"

namespace logger {

namespace {

// The bits of a call site's note: one for each topic that its target belongs to, from the lowest,
// and these.
constexpr std::uint32_t admitted = 1U << 31;  // not only the dynamic log may want it
constexpr std::uint32_t structured = 1U << 30;
// The mask below is 0xFFFFFF, so the topics stay clear of bits 30 and 31.
constexpr std::uint32_t most_topics = 24;
constexpr std::uint32_t all_topics = (1U << most_topics) - 1;

// The topics of the innermost span. A span that only the dynamic log wanted does not count: its
// filter must not change what the other logs hold.
std::uint32_t topics_of(const events::OpenSpan* span) {
  for (; span; span = span->parent()) {
    auto note = span->site.note.load(std::memory_order_relaxed);
    // Stops even when that span has no topic: an admitted span without one, opened inside a
    // topic's span, gives 0.
    if (note & admitted) return note & all_topics;
  }
  return 0;
}

std::atomic<timing::WallTime> private_topics_end = timing::WallTime::min();

void write_to(const DaemonLog::Topic& topic, const events::Event& event, const TextLine& line) {
  const auto& [layer, writer] = topic;
  if (layer.json) {
    writer->write(json_line(event, layer.shows_level));
  } else if (layer.shows_level) {
    writer->write(line.text());
  } else {
    writer->write(line.time(), line.after_level());
  }
}

}  // namespace

void log_private_topics_until(std::optional<timing::WallTime> end) {
  // The minimum switches private topics off, since events are later than that.
  private_topics_end = end.value_or(timing::WallTime::min());
}

DaemonLog::DaemonLog(Sinks sinks) : sinks_(std::move(sinks)) {
  if (sinks_.topics.size() > most_topics) throw std::length_error("too many log topics");
  for (std::size_t i = 0; i < sinks_.topics.size(); ++i) {
    if (sinks_.topics[i].layer.is_private) private_topics_ |= 1U << i;
  }
}

events::Interest DaemonLog::interest(const events::CallSite& site) {
  std::uint32_t note = 0;
  for (std::size_t i = 0; i < sinks_.topics.size(); ++i) {
    if (site.belongs_to(sinks_.topics[i].layer.target)) note |= 1U << i;
  }
  if (site.belongs_to("structlog")) note |= structured;
  if (quiet_.wants(site, nullptr)) note |= admitted;
  site.note.store(note, std::memory_order_relaxed);
  // A site that was not admitted is left to the dynamic log, which is why wants() asks that log
  // alone.
  return note & admitted ? events::Interest::always : sinks_.dynamic->interest(site);
}

bool DaemonLog::wants(const events::CallSite& site, const events::OpenSpan* span) {
  return sinks_.dynamic->wants(site, span);
}

void DaemonLog::on_event(const events::Event& event) {
  auto note = event.site.note.load(std::memory_order_relaxed);
  const std::uint32_t topics = (note & all_topics) | topics_of(event.span);
  // One private topic, from the target or from the span, makes the whole event private.
  const bool is_private = topics & private_topics_;
  if (is_private && event.time > private_topics_end.load(std::memory_order_relaxed)) return;
  if (note & admitted) {
    // Muting holds back these texts only; the other logs below still get the event.
    if (!events::is_muted()) write_texts(event, topics);
    if (note & structured) sinks_.structured->on_event(event);
    if (!is_private) sinks_.crash_reports->on_event(event);
  }
  if (!is_private) {
    sinks_.dynamic->write(event);
  } else if (!(note & admitted) && sinks_.dynamic->wants(event.site, event.span)) {
    // Not yet written by write_texts(), as the site was not admitted. The private topics get it
    // whatever their own level is.
    write_privately(event, topics & private_topics_);
  }
}

void DaemonLog::write_privately(const events::Event& event, std::uint32_t topics) {
  const TextLine line(event);
  // The bits are shifted out while i counts the topics: 0b101 writes to topics 0 and 2 and then
  // stops.
  for (std::size_t i = 0; topics != 0; ++i, topics >>= 1) {
    if (topics & 1) write_to(sinks_.topics[i], event, line);
  }
}

void DaemonLog::write_texts(const events::Event& event, std::uint32_t topics) {
  auto level = event.site.level;
  TextLine line(event);
  if (sinks_.colour == Colour::yes) {
    sinks_.standard_output->write(TextLine(event, Colour::yes).text());
  } else {
    sinks_.standard_output->write(line.text());
  }
  if (is_for_main_log(level, topics)) sinks_.main->write(line.text());
  for (std::size_t i = 0; topics != 0; ++i, topics >>= 1) {
    if (topics & 1 && admits(sinks_.topics[i].layer.level, level))
      write_to(sinks_.topics[i], event, line);
  }
}

// Every topic of the event must let the level through; an event without topics belongs in the main
// log.
bool DaemonLog::is_for_main_log(events::Level level, std::uint32_t topics) const {
  for (std::size_t i = 0; topics != 0; ++i, topics >>= 1) {
    if (topics & 1 && !admits(sinks_.topics[i].layer.main_log_level, level)) return false;
  }
  return true;
}

void DaemonLog::on_open(const events::OpenSpan& span) { sinks_.dynamic->write_span("new", span); }
void DaemonLog::on_enter(const events::OpenSpan& span) {
  sinks_.dynamic->write_span("enter", span);
}
void DaemonLog::on_exit(const events::OpenSpan& span) { sinks_.dynamic->write_span("exit", span); }

void DaemonLog::on_close(const events::OpenSpan& span) {
  if (span.site.note.load(std::memory_order_relaxed) & admitted) {
    SpanEvent closed("close", span);
    sinks_.standard_output->write(TextLine(closed.event(), sinks_.colour).text());
  }
  sinks_.dynamic->write_span("close", span);
}

// The writers are flushed one after another, and each may take up to a second: with four topics,
// standard output, the main log and the topics can add up to six.
void DaemonLog::flush() {
  sinks_.standard_output->flush();
  sinks_.main->flush();
  for (const auto& topic : sinks_.topics) topic.writer->flush();
  sinks_.dynamic->flush();
}

}  // namespace logger

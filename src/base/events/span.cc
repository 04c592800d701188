/*
 * Keeps open spans in the chain of values that tasks inherit, and measures how long anything runs
 * inside them. A draft collects the first fields, then Span::open() hands the span to a scope.
 * Each resume and pause adjusts a count of runners and a sum of instants and tells the subscriber,
 * which hears of the close from the destructor.
 */
#include "events/span.h"

#include "events/subscriber.h"

namespace events {

namespace {

constexpr char key = 0;

const OpenSpan* innermost(const async::InheritedValue* values) {
  while (values && values->key != &key) values = values->outer.get();
  // The cast relies on the key, which marks the value as an OpenSpan. Values of other kinds, such
  // as mutes, are passed over.
  return static_cast<const OpenSpan*>(values);
}

}  // namespace

detail::SpanDraft::SpanDraft(const CallSite& site) : span(std::make_shared<OpenSpan>(site)) {}

void detail::SpanDraft::add(std::string_view name, Value value) { span->fields.add(name, value); }

void Span::open(std::shared_ptr<OpenSpan> span) {
  // Taken before the move, which leaves `span` empty.
  span_ = span.get();
  scope_.emplace(&key, std::move(span));
}

void Span::add(std::string_view name, Value value) {
  if (span_) span_->fields.add(name, value);
}

const OpenSpan* current_span() { return innermost(async::inherited_values().get()); }

const OpenSpan* OpenSpan::parent() const { return innermost(outer.get()); }

OpenSpan::Times OpenSpan::times() const {
  auto now = async::now();
  async::Duration busy(busy_.load());
  // While something runs, busy_ still lacks the closing instant. Entered at 10, left at 14 and
  // entered again at 20, it holds -10 + 14 - 20 = -16; read at 23, that makes 7.
  if (running_.load() > 0) busy += now.time_since_epoch();
  return {.busy = busy, .idle = now - opened_at_ - busy};
}

// The clock is read while the span counts as running, so that no time is counted twice when one
// thread leaves and another enters.
void OpenSpan::on_resume() {
  auto* subscriber = detail::subscriber();
  // An unset instant marks the first resume, so on_open() comes before the first on_enter().
  if (opened_at_ == async::Instant()) {
    opened_at_ = async::now();
    if (subscriber) subscriber->on_open(*this);
  }
  if (running_.fetch_add(1) == 0) busy_ -= async::now().time_since_epoch().count();
  if (subscriber) subscriber->on_enter(*this);
}

void OpenSpan::on_pause() {
  auto now = async::now();
  if (running_.fetch_sub(1) == 1) busy_ += now.time_since_epoch().count();
  if (auto* subscriber = detail::subscriber()) subscriber->on_exit(*this);
}

OpenSpan::~OpenSpan() {
  if (auto* subscriber = detail::subscriber()) subscriber->on_close(*this);
}

}  // namespace events

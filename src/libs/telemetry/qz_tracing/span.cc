/*
 * Collects tags and log records in a span while it is active, and hands the whole to its consumer
 * when the span is destroyed. All state is in `active_`; when that is null, every method does
 * nothing. A log record is put together in a LogBuilder first, and is added only if it has fields.
 */
#include "qz_tracing/span.h"

#include <algorithm>

#include "async/time.h"

namespace qz_tracing {

LogBuilder& LogBuilder::field(std::string_view name, std::string_view value) {
  fields_.emplace_back(name, value);
  return *this;
}

LogBuilder& LogBuilder::time(timing::WallTime time) {
  time_ = time;
  return *this;
}

std::optional<LogRecord> LogBuilder::finish() && {
  if (fields_.empty()) return std::nullopt;
  auto name = [](const auto& field) -> const std::string& { return field.first; };
  // Reversing puts the last of equal names first, the stable sort keeps it there, and unique()
  // keeps the first. So b=1, a=2, b=3 becomes b=3, a=2, b=1, then a=2, b=3, b=1, and finally a=2,
  // b=3.
  std::ranges::reverse(fields_);
  std::ranges::stable_sort(fields_, {}, name);
  auto repeated = std::ranges::unique(fields_, {}, name);
  fields_.erase(repeated.begin(), repeated.end());
  return LogRecord{std::move(fields_), time_ ? *time_ : async::wall_now()};
}

Span::Span(FinishedSpan begun, std::shared_ptr<SpanConsumer> consumer)
    : active_(new Active{std::move(begun), std::nullopt, std::move(consumer)}) {}

Span& Span::operator=(Span&& other) noexcept {
  // The old span moves to a local, whose destructor hands it to its consumer on return. A
  // defaulted assignment would drop it unreported.
  Span ended(std::move(*this));
  active_ = std::move(other.active_);
  return *this;
}

Span::~Span() {
  // A span that was moved from is null here, so each is handed on once, by its last holder.
  if (!active_) return;
  auto& [span, finish_time, consumer] = *active_;
  // A time that was set beforehand wins over the moment of destruction.
  span.finish_time = finish_time ? *finish_time : async::wall_now();
  consumer->consume_span(std::move(span));
}

void Span::set_tag(std::string_view name, std::string_view value) {
  if (active_) active_->span.tags.emplace_back(name, value);
}

void Span::set_finish_time(timing::WallTime time) {
  if (active_) active_->finish_time = time;
}

void Span::log(const std::function<void(LogBuilder&)>& fill) {
  if (!active_) return;
  LogBuilder log;
  fill(log);
  if (auto record = std::move(log).finish()) active_->span.logs.push_back(std::move(*record));
}

}  // namespace qz_tracing

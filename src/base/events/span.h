// Spans: named, timed parts of the work, with fields of their own. Log lines tell in which they
// stand.
//
//   SPAN_DEBUG(span, "delete_key").with("key_id", id);
//
// declares `span`: the rest of the block runs inside, through its waits, and so does every task
// that it starts. Fields that are known only later can follow: span.with("status", status).

#pragma once

#include <memory>
#include <optional>

#include "async/inherited.h"
#include "events/draft.h"

#define SPAN_TRACE(span, name) SPAN_TRACE_TO(nullptr, span, name)
#define SPAN_DEBUG(span, name) SPAN_DEBUG_TO(nullptr, span, name)
#define SPAN_INFO(span, name) SPAN_INFO_TO(nullptr, span, name)

// With a target of its own in place of the module's path.
#define SPAN_TRACE_TO(target, span, name) EVENTS_SPAN(trace, target, span, name)
#define SPAN_DEBUG_TO(target, span, name) EVENTS_SPAN(debug, target, span, name)
#define SPAN_INFO_TO(target, span, name) EVENTS_SPAN(info, target, span, name)

#define EVENTS_SPAN(level, target, span, name)                                                    \
  static constinit ::events::CallSite span##_site(::events::Level::level, target, name, __FILE__, \
                                                  __LINE__);                                      \
  ::events::Span span = !span##_site.enabled() ? ::events::detail::SpanDraft()                    \
                                               : ::events::detail::SpanDraft(span##_site)

namespace events {

class OpenSpan;

namespace detail {

// A span before it is opened.
class SpanDraft : public WithFields {
 public:
  SpanDraft() = default;  // nobody wants the span
  explicit SpanDraft(const CallSite& site);

  std::shared_ptr<OpenSpan> span;

 private:
  friend WithFields;
  void add(std::string_view name, Value value);
};

}  // namespace detail

class [[nodiscard]] Span : public detail::WithFields {
 public:
  Span(detail::SpanDraft draft) {
    if (draft.span) open(std::move(draft.span));
  }

 private:
  friend detail::WithFields;
  void add(std::string_view name, Value value);
  void open(std::shared_ptr<OpenSpan> span);

  OpenSpan* span_ = nullptr;  // null when nobody wants it
  std::optional<async::InheritedScope> scope_;
};

}  // namespace events

/*
 * Keeps the latest events in a ring whose slots are claimed through an atomic counter and locked
 * one by one, and renders them as JSON on request.
 */
#include "panic_logger/breadcrumbs.h"

#include <algorithm>

#include "panic_logger/sentry_event.h"

namespace panic_logger {

void Breadcrumbs::add(const events::Event& event) {
  auto& crumb = latest_[next_.fetch_add(1, std::memory_order_relaxed) % latest_.size()];
  std::lock_guard lock(crumb.mutex);
  crumb.time = event.time;
  // Only the address is kept, so a call site has to outlive its slot's use.
  crumb.site = &event.site;
  auto& fields = crumb.fields.emplace();
  crumb.message = fields.keep(event.message);
  for (const auto& field : event.fields) fields.add(field.name, field.value);
}

json::Array Breadcrumbs::to_json() {
  json::Array crumbs;
  auto end = next_.load(std::memory_order_relaxed);
  // After 153 events i runs from 53 to 152, which is slots 53 to 99 and then 0 to 52.
  for (auto i = end - std::min(end, latest_.size()); i != end; ++i) {
    auto& crumb = latest_[i % latest_.size()];
    std::unique_lock lock(crumb.mutex, std::try_to_lock);
    // A slot can be claimed but not yet filled; its fields are then empty and must not be
    // dereferenced below.
    if (!lock || !crumb.site) continue;
    crumbs.emplace_back(json::Object{
        {"timestamp", seconds_since_1970(crumb.time)},
        {"type", "log"},
        {"category", crumb.site->target()},
        {"level", sentry_level(crumb.site->level)},
        {"message", crumb.message},
        {"data", panic_logger::to_json(*crumb.fields)},
    });
  }
  return crumbs;
}

}  // namespace panic_logger

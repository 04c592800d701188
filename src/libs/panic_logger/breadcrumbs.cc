#include "panic_logger/breadcrumbs.h"

#include <algorithm>

#include "panic_logger/sentry_event.h"

namespace panic_logger {

void Breadcrumbs::add(const events::Event& event) {
  auto& crumb = latest_[next_.fetch_add(1, std::memory_order_relaxed) % latest_.size()];
  auto size = event.message.size();
  for (const auto& field : event.fields) {
    if (auto* text = field.value.as_text()) size += text->size();
  }

  std::lock_guard lock(crumb.mutex);
  crumb.time = async::wall_now();
  crumb.site = &event.site;
  crumb.message_size = event.message.size();
  crumb.texts.clear();
  crumb.texts.reserve(size);  // the fields refer to the texts
  crumb.texts += event.message;
  crumb.fields.clear();
  for (const auto& field : event.fields) {
    auto value = field.value;
    if (auto* text = value.as_text()) {
      auto begin = crumb.texts.size();
      crumb.texts += *text;
      value = std::string_view(crumb.texts).substr(begin);
    }
    crumb.fields.push_back({field.name, value});
  }
}

json::Array Breadcrumbs::to_json() {
  json::Array crumbs;
  auto end = next_.load(std::memory_order_relaxed);
  for (auto i = end - std::min(end, latest_.size()); i != end; ++i) {
    auto& crumb = latest_[i % latest_.size()];
    std::unique_lock lock(crumb.mutex, std::try_to_lock);
    if (!lock || !crumb.site) continue;
    json::Object data;
    for (const auto& field : crumb.fields) {
      field.value.visit([&](auto value) { data[field.name] = value; });
    }
    crumbs.emplace_back(json::Object{
        {"timestamp", seconds_since_1970(crumb.time)},
        {"type", "log"},
        {"category", crumb.site->target()},
        {"level", sentry_level(crumb.site->level)},
        {"message", std::string_view(crumb.texts).substr(0, crumb.message_size)},
        {"data", std::move(data)},
    });
  }
  return crumbs;
}

}  // namespace panic_logger

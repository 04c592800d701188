// The latest log events, which are attached to crash events.

#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <string_view>

#include "events/subscriber.h"
#include "json/value.h"
#include "timing/date_time.h"

namespace panic_logger {

class Breadcrumbs {
 public:
  // From any thread. Keeps the event as it came: it becomes JSON only if something crashes.
  void add(const events::Event& event);

  // The oldest first. Leaves out one that is being written, maybe by the thread that crashed.
  json::Array to_json();

 private:
  struct Crumb {
    std::mutex mutex;
    timing::WallTime time;
    const events::CallSite* site = nullptr;
    std::optional<events::Fields> fields;
    std::string_view message;  // kept by the fields
  };

  std::array<Crumb, 100> latest_;  // a ring
  std::atomic<std::size_t> next_ = 0;
};

}  // namespace panic_logger

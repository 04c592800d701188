// A place in the code that logs: one for every log line and span, made by the macros.

#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

namespace events {

enum class Level : std::uint8_t { trace, debug, info, warn, error };
std::string_view to_text(Level level);  // "TRACE" to "ERROR"

namespace detail {
// The answer that call sites store when nobody wants them. It changes with the subscriber and its
// filters, which makes every call site ask anew.
extern std::atomic<std::uint32_t> unwanted;
}  // namespace detail

class CallSite {
 public:
  // The texts last forever. `target` is null for the path of the module.
  constexpr CallSite(Level level, const char* target, const char* span_name, const char* file,
                     unsigned line)
      : level(level),
        span_name(span_name),
        file(file),
        line(line),
        names_target_(target != nullptr),
        target_(target) {}

  // Whether the subscriber wants to hear of this place now.
  bool enabled() const {
    auto unwanted = detail::unwanted.load(std::memory_order_relaxed);
    if (answer_.load(std::memory_order_relaxed) == unwanted) [[likely]]
      return false;
    return ask();
  }

  // Whom the event or span belongs to: a given name such as "dns_log", else the path of the module
  // and file, such as "connection::race". Valid forever.
  std::string_view target() const;
  // Whether the target begins with this. The path of a module does so by whole names only: the
  // lines of dex_commands are not those of "dex".
  bool belongs_to(std::string_view topic) const;

  const Level level;
  const char* const span_name;  // null for events
  const char* const file;
  const unsigned line;

  // A number that the subscriber can store for this call site, such as the topics it belongs to.
  mutable std::atomic<std::uint32_t> note = 0;

 private:
  bool ask() const;

  mutable std::atomic<std::uint32_t> answer_ = 0;
  const bool names_target_;
  mutable std::atomic<const char*> target_;  // null until asked for
};

}  // namespace events

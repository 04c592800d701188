/*
 * Collects log lines for tests by putting a subscriber of its own in place of the installed one.
 * Its Log accepts call sites by target prefix and stores each event as a finished line. The
 * destructor reinstalls what was there before, so nested captures must end in reverse order.
 */
#include "events/capture.h"

#include <mutex>

#include "events/text_line.h"

namespace events {

class Capture::Log final : public Subscriber {
 public:
  explicit Log(std::string_view target) : target_(target) {}

  Interest interest(const CallSite& site) override {
    return site.target().starts_with(target_) ? Interest::always : Interest::never;
  }
  void on_event(const Event& event) override {
    text::Buffer line;
    line += to_text(event.site.level);
    line += ' ';
    append_line(line, event);
    std::lock_guard lock(mutex_);
    lines_.emplace_back(line.view());
  }
  std::vector<std::string> lines() {
    std::lock_guard lock(mutex_);
    return lines_;
  }

 private:
  const std::string target_;
  std::mutex mutex_;
  std::vector<std::string> lines_;
};

// `log_` is declared ahead of `before_`, so it exists by the time install() takes it.
Capture::Capture(std::string_view target)
    : log_(std::make_shared<Log>(target)), before_(install(log_)) {}

Capture::~Capture() { install(std::move(before_)); }

std::vector<std::string> Capture::lines() const { return log_->lines(); }

}  // namespace events

// Everything that listens to the daemon's events, behind one subscriber.

#pragma once

#include <memory>
#include <vector>

#include "events/subscriber.h"
#include "logger/background_writer.h"
#include "logger/dynamic_log.h"
#include "logger/filter.h"
#include "logger/line.h"
#include "logger/targeted_log.h"

namespace logger {

class DaemonLog final : public events::Subscriber {
 public:
  struct Topic {
    DaemonTargetedLogLayer layer;
    std::shared_ptr<BackgroundWriter> writer;
  };
  struct Sinks {
    std::shared_ptr<BackgroundWriter> standard_output;
    Colour colour = Colour::no;  // of standard output
    std::shared_ptr<BackgroundWriter> main;
    std::vector<Topic> topics;
    std::shared_ptr<DynamicLog> dynamic;
    std::shared_ptr<events::Subscriber> structured;  // for targets that begin with "structlog"
    std::shared_ptr<events::Subscriber> crash_reports;
  };

  explicit DaemonLog(Sinks sinks);

  events::Interest interest(const events::CallSite& site) override;
  bool wants(const events::CallSite& site, const events::OpenSpan* span) override;
  void on_event(const events::Event& event) override;
  void on_open(const events::OpenSpan& span) override;
  void on_enter(const events::OpenSpan& span) override;
  void on_exit(const events::OpenSpan& span) override;
  void on_close(const events::OpenSpan& span) override;
  void flush() override;

 private:
  void write_texts(const events::Event& event, std::uint32_t topics);
  // The events that the dynamic log's filter adds to a private topic go into the topic's own file.
  void write_privately(const events::Event& event, std::uint32_t topics);
  bool is_for_main_log(events::Level level, std::uint32_t topics) const;

  const Sinks sinks_;
  std::uint32_t private_topics_ = 0;  // a bit for each, as in the notes of call sites
  const Filter quiet_ = noisy_target_filter(events::Level::debug);
};

}  // namespace logger

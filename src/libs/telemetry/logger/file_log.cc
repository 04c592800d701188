/*
 * Gives a process one log file: a subscriber with a fixed filter makes each admitted event a line
 * of text and hands it to a background writer.
 */
#include "logger/file_log.h"

#include "events/log.h"
#include "events/subscriber.h"
#include "logger/background_writer.h"
#include "logger/filter.h"
#include "logger/line.h"
#include "logger/rolling_file.h"

namespace logger {
namespace {

class FileLog final : public events::Subscriber {
 public:
  FileLog(std::unique_ptr<LineOutput> file, events::Level least)
      : filter_(noisy_target_filter(least)), writer_(BackgroundWriter::start(std::move(file))) {}

  events::Interest interest(const events::CallSite& site) override {
    return filter_.interest(site);
  }
  bool wants(const events::CallSite& site, const events::OpenSpan* span) override {
    return filter_.wants(site, span);
  }
  void on_event(const events::Event& event) override { writer_->write(TextLine(event).text()); }
  void flush() override { writer_->flush(); }

 private:
  // Does not change after construction, so threads can ask it without a lock.
  const Filter filter_;
  const std::shared_ptr<BackgroundWriter> writer_;
};

}  // namespace

bool log_to_file(const std::string& path, events::Level least) {
  auto file = RollingFile::open(path);
  // The && keeps the writer from starting and the subscriber from being installed without an open
  // file.
  return file && events::install_first(std::make_shared<FileLog>(*std::move(file), least));
}

}  // namespace logger

/*
 * Registers a subscriber that filters log events, turns those it gets into lines of text and hands
 * them to a background writer for a rolling file.
 */
#include "app_bridge/ipc_log.h"

#include "events/log.h"
#include "events/subscriber.h"
#include "logger/background_writer.h"
#include "logger/filter.h"
#include "logger/line.h"
#include "logger/rolling_file.h"

namespace app_bridge {
namespace {

class IpcLog final : public events::Subscriber {
 public:
  explicit IpcLog(std::unique_ptr<logger::LineOutput> file)
      : writer_(logger::BackgroundWriter::start(std::move(file))) {}

  events::Interest interest(const events::CallSite& site) override {
    return filter_.interest(site);
  }
  bool wants(const events::CallSite& site, const events::OpenSpan* span) override {
    return filter_.wants(site, span);
  }
  void on_event(const events::Event& event) override {
    // The text is made here, before the call returns; the writer gets a finished line.
    writer_->write(logger::TextLine(event).text());
  }
  void flush() override { writer_->flush(); }

 private:
  const logger::Filter filter_ = logger::noisy_target_filter(events::Level::debug);
  const std::shared_ptr<logger::BackgroundWriter> writer_;
};

}  // namespace

bool setup_ipc_logger(const std::string& path) {
  auto file = logger::RollingFile::open(path);
  // Without a file nothing is installed. A refusal by install_first also gives false, though the
  // writer has started by then.
  return file && events::install_first(std::make_shared<IpcLog>(*std::move(file)));
}

}  // namespace app_bridge

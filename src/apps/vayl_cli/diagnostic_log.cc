#include "vayl_cli/diagnostic_log.h"

#include "logger/line.h"

namespace vayl_cli {
namespace {

class DiagnosticLog final : public events::Subscriber {
 public:
  DiagnosticLog(terminal::Console console, std::size_t verbose)
      : console_(std::move(console)), verbose_(verbose) {}

  events::Interest interest(const events::CallSite& site) override {
    const std::size_t below_error =
        std::to_underlying(events::Level::error) - std::to_underlying(site.level);
    return below_error <= verbose_ ? events::Interest::always : events::Interest::never;
  }

  void on_event(const events::Event& event) override {
    console_.output(logger::TextLine(event, logger::Colour{console_.ansi.output}).text());
  }

 private:
  terminal::Console console_;
  std::size_t verbose_;
};

}  // namespace

std::shared_ptr<events::Subscriber> diagnostic_log(terminal::Console console, std::size_t verbose) {
  return std::make_shared<DiagnosticLog>(std::move(console), verbose);
}

}  // namespace vayl_cli

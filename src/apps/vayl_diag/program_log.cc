#include "vayl_diag/program_log.h"

#include <filesystem>

#include "error/try.h"
#include "events/text_line.h"
#include "logger/filter.h"
#include "logger/line.h"

namespace vayl_diag {
namespace {

using events::Level;

constexpr std::string_view own_target = "vayl_diag";

// The levels that `verbose` lets through, of this program and of all others.
logger::Filter console_filter(std::size_t verbose) {
  constexpr std::array<std::pair<Level, Level>, 5> levels = {{{Level::info, Level::error},
                                                              {Level::info, Level::warn},
                                                              {Level::info, Level::info},
                                                              {Level::debug, Level::debug},
                                                              {Level::trace, Level::trace}}};
  const auto [own, others] = levels[std::min(verbose, levels.size() - 1)];
  std::vector<logger::Directive> rules = {{.level = others},
                                          {.target = std::string(own_target), .level = own}};
  if (others == Level::trace) {
    for (const char* noisy : {"async", "dns", "dns_resolver", "dns_server", "http", "http1",
                              "http2", "http_client", "https_client"})
      rules.push_back({.target = noisy, .level = Level::debug});
  }
  return logger::Filter(std::move(rules));
}

class DiagLog final : public events::Subscriber {
 public:
  DiagLog(terminal::Console console, std::size_t verbose,
          std::shared_ptr<logger::BackgroundWriter> file)
      : console_(std::move(console)), filter_(console_filter(verbose)), file_(std::move(file)) {}

  events::Interest interest(const events::CallSite& site) override {
    const bool heard =
        site.level >= Level::debug || filter_.interest(site) != events::Interest::never;
    return heard ? events::Interest::always : events::Interest::never;
  }

  void on_event(const events::Event& event) override {
    if (event.site.level >= Level::debug && file_) file_->write(logger::TextLine(event).text());
    if (filter_.wants(event.site, event.span)) tell_user(event);
  }

  void on_close(const events::OpenSpan& span) override {
    if (span.site.level >= Level::debug && file_)
      file_->write(logger::TextLine(logger::SpanEvent("close", span).event()).text());
  }

  void flush() override {
    if (file_) file_->flush();
  }

 private:
  // The program's own lines have its name before them, whichever of its files they are from.
  void tell_user(const events::Event& event) const {
    const std::string_view target =
        event.site.belongs_to(own_target) ? own_target : event.site.target();
    text::Buffer line;
    if (console_.ansi.output) line += "\x1b[2m";
    line += target;
    if (console_.ansi.output) line += "\x1b[0m";
    line += ": ";
    line += event.message;
    if (!event.fields.empty()) line += ' ';
    events::append_fields(line, event.fields);
    line += '\n';
    console_.output(line.view());
  }

  const terminal::Console console_;
  const logger::Filter filter_;
  const std::shared_ptr<logger::BackgroundWriter> file_;  // null if there is none
};

}  // namespace

error::Result<ProgramLog> ProgramLog::start(terminal::Console console, std::size_t verbose) {
  auto file = fs::TemporaryFile::create(std::filesystem::temp_directory_path());
  std::shared_ptr<logger::BackgroundWriter> writer;
  if (file) {
    writer = logger::BackgroundWriter::start(
        std::make_unique<logger::StreamOutput>(file->file().descriptor()));
  }
  // The user is told also when the file cannot be made.
  const bool is_first =
      events::install_first(std::make_shared<DiagLog>(std::move(console), verbose, writer));
  if (!file) return std::unexpected(file.error());
  if (!is_first) return std::unexpected("something listens to the events already");
  return ProgramLog(*std::move(file), std::move(writer));
}

const std::string& ProgramLog::path() const {
  writer_->flush();
  return file_.path();
}

}  // namespace vayl_diag

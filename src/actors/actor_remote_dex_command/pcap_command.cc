#include "actor_remote_dex_command/pcap_command.h"

#include <cerrno>

#include "actor_remote_dex_command/unfinished_commands.h"
#include "async/blocking.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "fs/temporary_file.h"
#include "packet_capture/capture_tool.h"
#include "platform/paths.h"
#include "record/describe.h"
#include "text/utf8.h"
#include "zip/writer.h"

namespace actor_remote_dex_command {

namespace {

using api_dex::CaptureError;
using api_dex::CaptureOutput;
using enum api_dex::RemoteDexCommandErrorName;

// No larger archive is uploaded, and no larger capture is made for one.
constexpr std::uint32_t largest_capture_mb = 500;
constexpr std::uint64_t megabyte = 1 << 20;

constexpr const char* fits_nothing =
    "data did not match any variant of untagged enum VaylDexPcapOutput";

std::unexpected<RemoteDexCommandError> failed(api_dex::RemoteDexCommandErrorName name,
                                              std::string why) {
  return std::unexpected(RemoteDexCommandError{name, std::move(why)});
}

std::string shown_failures(const std::vector<CaptureError>& failures) {
  std::string text;
  for (const CaptureError& failure : failures) {
    text.append(text.empty() ? "" : ", ").append(failure.to_text());
  }
  return text;
}

std::string results_json(const CaptureReport& report) {
  json::Array success, failures;
  for (const CaptureOutput& output : report.success) {
    success.push_back(json::Object{{"interface", output.interface},
                                   {"pcap", fs::file_name(output.pcap).value_or(output.pcap)}});
  }
  for (const CaptureError& failure : report.failures) failures.push_back(failure.to_form());
  return json::Value(
             json::Object{{"success", std::move(success)}, {"failures", std::move(failures)}})
      .to_json(json::Layout::pretty);
}

fs::Result<fs::TemporaryFile> write_archive(const CaptureReport& report,
                                            const std::string& directory) {
  const zip::Writer::Time now(
      std::chrono::floor<std::chrono::seconds>(async::wall_now()).time_since_epoch());
  auto archive = TRY(zip::Writer::create(TRY(commands_folder()), largest_capture_mb * megabyte));
  TRY(archive.add("results.json", now, results_json(report)));
  for (const std::string& name : TRY(fs::read_dir(directory))) {
    fs::File file = TRY(fs::open_nofollow(directory + '/' + name));
    TRY(archive.add_file(text::lossy_utf8(name), now, file));
  }
  return std::move(archive).finish();
}

fs::Result<fs::TemporaryDirectory> create_directory() {
  return fs::TemporaryDirectory::create(TRY(commands_folder()));
}

async::Task<Executed<CaptureReport>> capture(dex_commands::PcapCmdArgs args,
                                             std::string directory) {
  LOG_DEBUG("Launching vayl-dex pcap command").with("args", to_debug(args));
  auto tool = packet_capture::start_capture(capture_options(args), directory);
  if (!tool) co_return failed(FailedToRunCommand, tool.error().cause.to_text());
  auto ended = co_await packet_capture::await_capture(*std::move(tool));
  if (!ended) co_return failed(FailedToRunCommand, ended.error().to_text());
  LOG_DEBUG("vayl-dex pcap finished").with("status", ended->status.raw);
  co_return parse_vayl_dex_pcap_output(ended->output);
}

}  // namespace

dex_commands::PcapOptions capture_options(const dex_commands::PcapCmdArgs& args) {
  // Limited so that the conversion to nanoseconds cannot overflow.
  constexpr auto longest =
      std::chrono::duration_cast<std::chrono::minutes>(std::chrono::nanoseconds::max());
  dex_commands::PcapOptions options{
      .interfaces = {},
      .packet_size = args.packet_size_bytes,
      .size_limit_mb = std::min(args.max_file_size_mb, largest_capture_mb),
      .time_limit =
          std::min<std::chrono::minutes>(std::chrono::minutes(args.time_limit_min), longest)};
  for (const std::string& text : args.interfaces) {
    const auto interface = dex_commands::DexInterface::from(text);
    std::string name = text;
    if (std::holds_alternative<dex_commands::DefaultInterface>(interface)) name = "_default";
    if (std::holds_alternative<dex_commands::TunnelInterface>(interface)) name = "_tun";
    options.interfaces.emplace_back(dex_commands::InterfaceName{std::move(name)});
  }
  return options;
}

Executed<CaptureReport> parse_vayl_dex_pcap_output(std::string_view output) {
  auto unreadable = [&](std::string why) {
    LOG_WARN("Failed to parse vayl-dex pcap output")
        .with("pcap_output", text::lossy_utf8(output))
        .with("err", why);
    return failed(FailedToRunCommand, std::move(why));
  };
  auto value = json::Value::parse(output);
  if (!value) return unreadable(value.error().to_text());
  if (auto results = record::from_value<std::vector<api_dex::CaptureResult>>(*value)) {
    auto [success, failures] = api_dex::CaptureResults::from(*std::move(results));
    if (!failures.empty()) {
      LOG_WARN("vayl-dex pcap reported some failures").with("failures", shown_failures(failures));
    }
    return CaptureReport{std::move(success), std::move(failures)};
  }
  auto fatal = CaptureError::from_form(*value);
  if (!fatal) return unreadable(fits_nothing);
  LOG_WARN("vayl-dex pcap reported a fatal error.").with("err", fatal->to_text());
  return std::unexpected(RemoteDexCommandError::from(*fatal));
}

Executed<fs::TemporaryFile> write_results_to_zip(const CaptureReport& report,
                                                 const std::string& directory) {
  auto archive = write_archive(report, directory);
  if (archive) return *std::move(archive);
  if (archive.error().code() == EFBIG)
    return std::unexpected(RemoteDexCommandError{SizeLimitExceeded});
  return failed(FailedToCreateZipFile, archive.error().to_text());
}

async::Task<Executed<>> run_pcap_command(dex_commands::PcapCmdArgs args) {
  // Shared with the blocking work, which goes on when this task is dropped.
  std::shared_ptr<fs::TemporaryDirectory> directory;
  if (auto made = co_await async::blocking(create_directory)) {
    directory = std::make_shared<fs::TemporaryDirectory>(*std::move(made));
  } else {
    co_return failed(FailedToRunCommand, made.error().to_text());
  }
  auto report = CO_TRY(co_await capture(std::move(args), directory->path()));
  if (report.success.empty()) {
    co_return std::unexpected(report.failures.empty()
                                  ? RemoteDexCommandError{UnknownError}
                                  : RemoteDexCommandError::from(report.failures.front()));
  }
  const auto status =
      report.failures.empty() ? ExecutionStatus::Success : ExecutionStatus::PartialSuccess;
  auto archive = CO_TRY(co_await async::blocking([directory, report = std::move(report)] {
    return write_results_to_zip(report, directory->path());
  }));
  co_return CommandArtifact{std::move(archive), status};
}

}  // namespace actor_remote_dex_command

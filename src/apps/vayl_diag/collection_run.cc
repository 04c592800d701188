#include "vayl_diag/collection_run.h"

#include <ctime>
#include <filesystem>

#include "async/join.h"
#include "connectivity_report/connectivity_report.h"
#include "error/try.h"
#include "events/log.h"
#include "vayl_diag/captive_portal_mode.h"
#include "vayl_diag/collection_plan.h"
#include "vayl_diag/daemon_answers.h"
#include "vayl_diag/destination.h"
#include "vayl_diag/evidence_files.h"
#include "vayl_diag/feedback.h"
#include "vayl_diag/interruptible.h"
#include "vayl_diag/network_reports.h"
#include "vayl_diag/privileged.h"
#include "vayl_diag/system_information.h"
#include "vayl_diag/unprivileged.h"
#include "vayl_diag/version_text.h"

namespace vayl_diag {
namespace {

using async::Task;

// Archives have no time zone.
Archive::Time local_time() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  if (!::localtime_r(&now, &local)) local.tm_gmtoff = 0;
  return Archive::Time(std::chrono::seconds(now + local.tm_gmtoff));
}

std::vector<managed_networks::AlternateNetwork> managed_networks_of(const DaemonState& state) {
  const auto* registration = registration_of(state);
  if (!registration || !registration->alternate_networks) return {};
  return *registration->alternate_networks;
}

void add_all(Entries& to, Entries from) {
  for (auto& [name, item] : from) to[name] = std::move(item);
}

// One run of the collector, with its options and what it has collected.
class CollectionRun {
 public:
  CollectionRun(Options options, terminal::Console console, const ProgramLog* log)
      : options_(std::move(options)),
        console_(console),
        log_(log),
        dialogue_(std::move(console), async::standard_input()),
        destination_(options_.output) {}

  Task<error::Result<int>> run();

 private:
  bool gives_feedback() const { return std::holds_alternative<Feedback>(options_.command); }
  Task<error::Result<int>> collect_and_finish();
  Task<> gather_entries();
  Task<> flush_qlog();
  Task<fs::Result<fs::TemporaryFile>> write_archive();
  Task<error::Result<int>> send();
  Task<error::Result<int>> save();

  const Options options_;
  const terminal::Console console_;
  const ProgramLog* const log_;
  Dialogue dialogue_;
  const Destination destination_;
  std::optional<Archive> archive_;

  std::optional<Daemon> daemon_;
  DaemonState state_;
  Entries entries_;
  PrivilegedOutcome privileged_;
};

Task<error::Result<int>> CollectionRun::run() {
  if (options_.has_comment) {
    entries_["user_comments.txt"] =
        options_.comment ? *options_.comment
                         : CO_TRY(co_await interruptible(ask_for_comment(&dialogue_)));
  }
  LOG_INFO("Gathering data from VAYL service...");
  if (!console_.output(""))
    co_return std::unexpected("Failed to flush stdout while gathering VAYL service data");
  // Checked first, so that nobody waits for minutes to hear that the archive cannot be saved there.
  if (!gives_feedback()) CO_TRY(destination_.check(), destination_.failure());
  archive_.emplace(CO_TRY(
      co_await Archive::create(gives_feedback() ? std::filesystem::temp_directory_path().string()
                                                : destination_.draft_directory(),
                               local_time()),
      gives_feedback() ? "Could not generate the zip file" : destination_.failure()));
  if (const auto* portal = std::get_if<CaptivePortal>(&options_.command)) {
    CO_TRY(co_await captive_portal_debugging(&dialogue_, console_, *portal),
           "Failed to collect captive portal debugging information");
  }
  co_return co_await interruptible(collect_and_finish());
}

Task<error::Result<int>> CollectionRun::collect_and_finish() {
  daemon_.emplace(co_await Daemon::connect());
  state_ = co_await ask_daemon(&*daemon_);
  LOG_INFO("Gathering system info and log files (this may take a couple minutes)...");
  if (!console_.output(""))
    co_return std::unexpected("Failed to flush stdout while gathering system info and logs");
  co_await gather_entries();
  co_return co_await (gives_feedback() ? send() : save());
}

// Gathers everything at the same time. What this run has found out itself goes before what the
// daemon's archive has under the same name, and that before what any user may read.
Task<> CollectionRun::gather_entries() {
  const CollectionPlan plan = co_await plan_collection(&state_, options_.enable_all_routes);
  co_await flush_qlog();
  auto [readable, captures, privileged, networks, portals, version, connectivity, dns, snapshots,
        system] =
      co_await async::join(collect_unprivileged_information(plan), get_capture_files(),
                           get_privileged_information(&*daemon_),
                           get_alternate_networks_check_report(managed_networks_of(state_)),
                           get_captive_portal_detection_report(), get_version(),
                           connectivity_report::connectivity_checks(
                               {plan.outside_tunnel, plan.edge},
                               connectivity_report::ask_for_round_trip_mtu(&daemon_->client())),
                           dns_resolver_check(), get_snapshot_files(), system_information());
  if (privileged) {
    make_room(readable, *privileged);
    make_room(captures, *privileged);
  } else {
    LOG_ERROR("{}", privileged.error());
    LOG_ERROR("Some information will be missing in final output...");
    readable["daemon_info_collection_error.txt"] = privileged.error();
  }
  privileged_ = std::move(privileged);
  add_all(entries_, std::move(readable));
  add_all(entries_, {{"version.txt", std::move(version)},
                     {"connectivity.txt", std::move(connectivity)},
                     {"alternate-networks-check.txt", std::move(networks)},
                     {"captive-portal-detections.txt", std::move(portals)},
                     {"dns-check.txt", std::move(dns)},
                     {"sysinfo.json", std::move(system)}});
  add_all(entries_, std::move(captures));
  add_all(entries_, daemon_state_files(state_));
  add_all(entries_, std::move(snapshots));
}

Task<> CollectionRun::flush_qlog() {
  if (!daemon_->client()) co_return;
  if (auto flushed = co_await daemon_->send(vayl_ipc::request::FlushQlog{}); !flushed) {
    LOG_WARN("Failed to flush always-on qlogs before collecting diagnostics")
        .with("err", flushed.error());
  }
}

Task<fs::Result<fs::TemporaryFile>> CollectionRun::write_archive() {
  Archive archive = *std::exchange(archive_, std::nullopt);
  if (privileged_) {
    Names taken;
    for (const auto& [name, item] : entries_) taken.insert(name);
    std::string missing = co_await merge(&archive, *std::move(privileged_), std::move(taken));
    if (!missing.empty()) {
      LOG_WARN("Failed to process diagnostics zip file from daemon").with("err", missing);
      entries_["daemon_info_collection_error.txt"] = std::move(missing);
    }
  }
  CO_TRY(co_await archive.add(std::move(entries_)));
  if (log_) {
    using namespace diagnostic_provider;
    CO_TRY(
        co_await archive.add("vayl-diag-log.txt", FileToRead{ReadPath::unchecked(log_->path())}));
  }
  co_return co_await std::move(archive).finish();
}

Task<error::Result<int>> CollectionRun::send() {
  if (const auto objection = co_await objection_to_feedback(&state_)) {
    LOG_ERROR("{}", *objection);
    co_return 0;
  }
  auto archive = CO_TRY(co_await write_archive(), "Could not generate the zip file");
  co_return co_await send_feedback(&dialogue_, console_, fields_of_device(state_),
                                   std::move(archive));
}

Task<error::Result<int>> CollectionRun::save() {
  auto archive = CO_TRY(co_await write_archive(), destination_.failure());
  LOG_INFO("Debugging information stored in: {}",
           CO_TRY(co_await destination_.keep(std::move(archive))));
  co_return 0;
}

}  // namespace

Task<error::Result<int>> run(Options options, terminal::Console console, const ProgramLog* log) {
  CollectionRun run(std::move(options), std::move(console), log);
  co_return co_await run.run();
}

}  // namespace vayl_diag

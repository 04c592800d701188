#pragma once

#include <functional>
#include <optional>
#include <string>

#include "actor_managed_deployment/updater_job.h"
#include "async/time.h"
#include "bus/actor.h"
#include "network_info/messages.h"
#include "package_receipt/package_receipt.h"
#include "registration/messages.h"
#include "settings/receivers.h"
#include "settings/version_config.h"
#include "settings_manager/messages.h"
#include "uuid/identifier.h"
#include "vayl_db/database.h"
#include "vayl_db/updater.h"

namespace actor_managed_deployment {

// How far a deployment has come.
//
//   Idle         -> Downloading   the policy wants another version; the updater is told
//   Downloading  -> Downloaded    the updater has the package
//   Downloaded   -> Installing    the daemon is frozen, and has told the updater to go on
//   any          -> Idle          the updater has written its last status, or says nothing for too
//                                 long
struct DeploymentPhase {
  enum Kind : std::uint8_t { Idle, Downloading, Downloaded, Installing };

  Kind kind = Idle;
  std::string target_version;
  uuid::Uuid request_id;

  std::string to_text() const;
};

// Has the updater install the version that the organisation wants. They share a database, in which
// this actor writes one request and the updater the statuses of it, and a file each that they
// watch.
//
// While a package is being installed, the registration is frozen and the API is not asked. The
// installer then ends this daemon, and the next one goes on here.
//
// A version that fails to install is tried again after a pause, which doubles each time: every
// attempt may end the daemon and with it the tunnel.
class ManagedDeploymentActor : public bus::Actor {
 public:
  using ReceiptReader = std::function<async::Task<std::optional<std::string>>()>;

  explicit ManagedDeploymentActor(const settings::ConfigurationReceiver& configuration,
                                  UpdaterJob updater = updater_job(),
                                  ReceiptReader read_receipt = package_receipt::version);

 private:
  using UpdateRequestRow = vayl_db::updater::UpdateRequestRow;
  using UpdateStatusRow = vayl_db::updater::UpdateStatusRow;

  async::Task<> run() override;
  void on_settings_changed(const settings_manager::SettingsChanged& update);
  void on_power_status_changed(const network_info::PowerStatusChanged& update);

  // ---- What the last daemon has left ----
  async::Task<error::Result<>> restore();
  async::Task<> restore(vayl_db::Database database, UpdateRequestRow request,
                        UpdateStatusRow status);

  // ---- What the policy wants ----
  void begin_evaluation_delay();  // after the start of the daemon, or a wake of the Mac
  void schedule_evaluation(async::Duration delay);
  void try_again_after(async::Duration pause);
  void on_retry_due();
  async::Task<> on_evaluation_due();
  async::Task<> evaluate(settings::SharedConfiguration configuration);
  async::Task<bool> is_installed(std::string version) const;
  async::Task<> initiate(settings::VersionConfig version);
  async::Task<> request_download(settings::VersionConfig version);
  async::Task<> cancel();

  // ---- What the updater says ----
  async::Task<> on_status_sentinel();
  async::Task<> on_status(UpdateStatusRow status);
  async::Task<> advance_to_install();
  async::Task<> clear_terminal_status();
  async::Task<> deactivate_updater();
  async::Task<> resume_updater();

  // ---- The freeze of the daemon ----
  async::Task<> start_package_update();
  async::Task<> end_package_update();

  async::Task<> on_updater_overdue();

  const UpdaterJob updater_;
  const ReceiptReader read_receipt_;
  settings::SharedConfiguration configuration_;
  DeploymentPhase phase_;
  std::optional<std::int64_t> last_processed_status_;

  // ---- What the run loop waits for. `never` says that there is nothing to wait for. ----
  async::Instant evaluate_at_ = async::never;       // the next look at the policy
  async::Instant evaluate_by_ = async::never;       // changes postpone that look up to here
  async::Instant retry_at_ = async::never;          // a look at the policy after a failure
  async::Instant reread_status_at_ = async::never;  // another try at a status that was unreadable
  async::Instant updater_deadline_ = async::never;  // after it, a silent updater counts as lost

  bool is_overdue_ = false;  // an installation that has outlasted that deadline once
  bool is_asleep_ = false;
};

}  // namespace actor_managed_deployment

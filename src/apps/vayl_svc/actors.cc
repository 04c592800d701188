/*
 * Makes the daemon's actors one after another and registers them on a bus that is not running yet.
 * The configuration comes first, because its registration and settings are handed to many of the
 * later actors; the network info comes next and waits for the connection actor near the end. The
 * first failure ends the pass with its error, and what was registered before it stays on the bus.
 * Whatever reaches beyond the process comes in through Outside, so the same pass serves the daemon
 * and the tests.
 */
#include "vayl_svc/actors.h"

#include "actor_alternate_network/alternate_network_actor.h"
#include "actor_api/api_actor.h"
#include "actor_configuration/configuration_actor.h"
#include "actor_connection/connection_actor.h"
#include "actor_connectivity/connectivity_actor.h"
#include "actor_crash_reporting/crash_reporting_actor.h"
#include "actor_debugging/debugging_actor.h"
#include "actor_device_state/device_state_actor.h"
#include "actor_dex_tests/dex_tests_actor.h"
#include "actor_dynamic_timeouts/dynamic_timeouts_actor.h"
#include "actor_emergency_disconnect/emergency_disconnect_actor.h"
#include "actor_global_acceleration/global_acceleration_actor.h"
#include "actor_ipc/ipc_actor.h"
#include "actor_managed_deployment/managed_deployment_actor.h"
#include "actor_mesh_dns/mesh_dns_actor.h"
#include "actor_network_extension/network_extension_actor.h"
#include "actor_network_monitor/network_monitor_actor.h"
#include "actor_notification/notification_actor.h"
#include "actor_reauth/reauth_actor.h"
#include "actor_registration_verifier/registration_verifier_actor.h"
#include "actor_remote_dex_command/real_command_runner.h"
#include "actor_remote_dex_command/remote_dex_command_actor.h"
#include "actor_root_ca/root_ca_actor.h"
#include "actor_snapshot/snapshot_actor.h"
#include "actor_statistics/statistics_actor.h"
#include "actor_structured_log/structured_log_actor.h"
#include "actor_tpm_cert_renewal/cert_renewal_actor.h"
#include "actor_tpm_storage/tpm_storage_actor.h"
#include "actor_watchdog/watchdog_actor.h"
#include "actor_ztna/ztna_actor.h"
#include "error/try.h"
#include "paths/paths.h"
#include "vayl_svc/connection_host.h"

namespace vayl_svc {

// The three functions are only stored here and run when init_actors calls them. The notification
// connector and the surroundings of the extension are made at once and then shared by pointer.
Outside Outside::real(async::Spawner tunnel_thread) {
  return {.start_network = actor_connectivity::ConnectivityActor::start,
          .start_api =
              [](bus::Bus* bus, const Registrations& registration) {
                return bus->register_actor<actor_api::ApiActor>(registration);
              },
          .connections =
              [tunnel_thread](DnsLogSender dns_log) {
                // The spawner is captured by value, since this function is called after real() has
                // returned. The DNS log sender can only be an argument: it belongs to the IPC
                // daemon, which init_actors makes later.
                return connection_host(tunnel_thread, std::move(dns_log));
              },
          .notifications = actor_notification::websocket_connector(),
          .extension = std::make_shared<actor_network_extension::Surroundings>()};
}

async::Task<error::Result<>> init_actors(bus::Bus* bus, Resources resources, Outside outside) {
  // Must stay first: the calls below read the registration and the settings from this result. It
  // takes over the receiver of user sessions, so nothing further down may use that one.
  auto configuration =
      CO_TRY(co_await actor_configuration::init(bus, std::move(resources.user_sessions)));
  // Awaited to the end before another actor is made. The returned info is kept here until the
  // connection actor takes it as its starting network.
  auto network = CO_TRY(co_await outside.start_network(bus));
  CO_TRY(bus->register_actor<actor_watchdog::WatchdogActor>());
  // Goes through Outside so that a test can register nothing here and answer the API commands on
  // the bus itself.
  CO_TRY(outside.start_api(bus, configuration.registration));
  CO_TRY(bus->register_actor<actor_alternate_network::AlternateNetworkActor>(
      configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_tpm_storage::TpmStorageActor>(tpm::TpmStore()));
  CO_TRY(
      bus->register_actor<actor_tpm_cert_renewal::TpmCertRenewalActor>(configuration.registration));
  CO_TRY(bus->register_actor<actor_root_ca::RootCaActor>(configuration.registration));
  CO_TRY(bus->register_actor<actor_crash_reporting::CrashReportingActor>(
      configuration.registration, configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_device_state::DeviceStateActor>(
      configuration.registration, configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_dex_tests::DexTestsActor>(configuration.registration));
  // The recorder is copied, not moved, because the IPC daemon below gets the same one.
  CO_TRY(bus->register_actor<actor_statistics::StatisticsActor>(configuration.registration,
                                                                resources.recorder));
  // The receiver of structured logs is moved to its one reader. `resources` belongs to this call,
  // so the caller loses nothing it still holds.
  CO_TRY(bus->register_actor<actor_structured_log::StructuredLogActor>(
      configuration.registration, std::move(resources.structured_logs)));
  CO_TRY(bus->register_actor<actor_registration_verifier::RegistrationVerifierActor>());
  // A shared pointer, so whoever filled in Outside can keep hold of the same object.
  CO_TRY(bus->register_actor<actor_network_extension::NetworkExtensionActor>(outside.extension));
  CO_TRY(bus->register_actor<actor_mesh_dns::MeshDnsActor>());
  CO_TRY(bus->register_actor<actor_emergency_disconnect::EmergencyDisconnectActor>(
      configuration.registration, configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_reauth::ReauthActor>(configuration.registration,
                                                        configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_snapshot::SnapshotActor>(paths::snapshots_dir()));
  CO_TRY(bus->register_actor<actor_ztna::ZtnaActor>());
  CO_TRY(bus->register_actor<actor_network_monitor::NetworkMonitorActor>(
      configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_dynamic_timeouts::DynamicTimeoutsActor>(
      configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_global_acceleration::GlobalAccelerationActor>(
      configuration.registration, configuration.settings.configuration()));
  CO_TRY(bus->register_actor<actor_notification::NotificationActor>(configuration.registration,
                                                                    outside.notifications));
  CO_TRY(bus->register_actor<actor_remote_dex_command::RemoteDexCommandActor>(
      configuration.registration,
      std::make_shared<const actor_remote_dex_command::RealCommandRunner>()));

  CO_TRY(bus->register_actor<actor_managed_deployment::ManagedDeploymentActor>(
      configuration.settings.configuration()));

  // Made ahead of the connection actor, whose host needs the `dns_log` sender in it, though the
  // IPC actor that gets the daemon is registered last. Both thereby use the same log.
  actor_ipc::Daemon daemon{configuration, resources.recorder, resources.dump_tasks};
  // `value()` reads the settings, the registration and the end of the admin override once, at this
  // moment, as the situation the actor starts from. The network is moved, since this is its last
  // use. The host is also made here, with a sender that leads to the log of the IPC daemon.
  CO_TRY(
      bus->register_actor<actor_connection::ConnectionActor>(actor_connection::ConnectionActorArgs{
          .situation = {configuration.settings.configuration().value(),
                        configuration.registration.value(), std::move(network),
                        configuration.settings.admin_override_until().value()},
          .vnet_announcement = configuration.vnet_announcement,
          .firewall = resources.firewall,
          .host = outside.connections(daemon.dns_log)}));
  // Takes the settings and the registration themselves rather than values read from them, and the
  // sending end for log filters, which is moved because no other actor gets it.
  CO_TRY(bus->register_actor<actor_debugging::DebuggingActor>(
      actor_debugging::DebuggingActorArgs{.log_filters = std::move(resources.log_filters),
                                          .settings = configuration.settings,
                                          .registration = configuration.registration}));
  CO_TRY(bus->register_actor<actor_ipc::IpcActor>(daemon));
  // Reached only when every registration has succeeded. Starting the bus is left to the caller.
  co_return {};
}

}  // namespace vayl_svc

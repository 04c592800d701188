/*
 * Sends requests to a real dispatcher without a socket, and checks the status or answer, the
 * settings that result and some of what is logged. Desk starts a TestDaemon, builds a Server on it
 * in open(), which has to come before any request, and makes up the sender, so a test can ask as
 * root or as a regular user. Some actors are replaced on the bus by lambdas that read local
 * variables, which a test changes between requests. The last tests switch network interfaces with
 * a shell script in place of the system's tool.
 */
#include "actor_ipc/dispatcher.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "actor_ipc/interface_state.h"
#include "actor_ipc/test_daemon.h"
#include "async/join.h"
#include "async/testing.h"
#include "connection_requests/requests.h"
#include "debugging/messages.h"
#include "events/capture.h"
#include "platform/paths.h"
#include "privileged_collection/privileged_collection.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings/network_policy_settings.h"
#include "settings/queries.h"

namespace actor_ipc {
namespace {

using namespace std::chrono_literals;
using namespace request;
using ipc_socket::ExecContext;
using testing::ElementsAre;
using testing::HasSubstr;
using vayl_ipc::IpcRequest;
using vayl_ipc::OperationMode;
using enum IpcStatus::Code;

// The inside of a policy's dictionary, which makes the Mac a managed one. Without the enclosing
// dict, further keys can be appended to it.
const std::string acme = "<key>organization</key><string>acme</string>";

// Sends requests as any user, past the socket, and decides what the registration is.
struct Desk : TestDaemon {
  // Handlers see the registration that a test sends on the channel below, because it replaces the
  // one in this copy of the daemon's parts. Of the two other channels only the receiving ends are
  // kept, so the server's status and sign-in flag don't change during a test.
  Task<> open(std::string policy = "") {
    co_await start(policy);
    Daemon daemon = *reach;
    daemon.configuration.registration = registration.subscribe();
    server.emplace(daemon, async::watch(IpcResponse()).receiver, async::watch(false).receiver);
  }
  Task<IpcResponse> ask(IpcRequest request, ExecContext as = ExecContext::Regular) const {
    // Static because handle_ipc_request() needs the sender to outlive its task, and this function
    // returns that task without waiting for it.
    static const ipc_socket::ClientInfo root{.user_id = 0, .exec_context = ExecContext::Privileged},
        user;
    return server->dispatcher.handle_ipc_request(std::move(request),
                                                 as == ExecContext::Privileged ? root : user);
  }
  // A response that carries something other than a status counts as Success, so requests with an
  // answer can be checked like plain changes.
  Task<IpcStatus> status(IpcRequest request, ExecContext as = ExecContext::Regular) const {
    auto response = co_await ask(std::move(request), as);
    co_return response.get_if<IpcStatus>() ? *response.get_if<IpcStatus>() : Success;
  }
  // Asks as root, so what a regular user may do has to be checked with status(). An error has no
  // value(), which makes each call a check that the request succeeded.
  template <class R>
  Task<typename R::Answer> get(R request) const {
    co_return vayl_ipc::answer_from<R>(co_await ask(request, ExecContext::Privileged)).value();
  }
  Task<> set_policy(settings::NetworkPolicySettings policy) const {
    EXPECT_TRUE(co_await reach->configuration.settings.update_api(std::move(policy)));
  }
  settings::SharedConfiguration settings() const {
    return reach->configuration.settings.configuration().value();
  }

  async::WatchSender<registration::RegistrationState> registration{registration::NewInProgress{}};
  std::optional<Server> server;
};

const ip::Address somewhere(192, 0, 2, 1);

// Sends the same requests as a user of an unmanaged Mac, as a user of a managed one and as root
// there. Some are refused to regular users on both, some need root once the Mac is managed, and
// some are then closed even to root.
ASYNC_TEST(Dispatcher, WhoMaySendWhat) {
  struct Row {
    IpcRequest request;
    IpcStatus::Code consumer, managed_user, managed_root;
  };
  // SetAlwaysOn has to stay last. It is the one row that succeeds for a managed user, and the loop
  // over that user's refusals leaves out the last row so that the settings can be compared after
  // it.
  const Row rows[] = {
      {SetPmtudEnabled{}, NotAuthorized, NotAuthorized, Success},
      {InjectPowerEvent{}, NotAuthorized, NotAuthorized, Success},
      {SetDohEndpoint{somewhere}, Success, NotAuthorized, Success},
      {SetTunnelMTU{1300}, Success, NotAuthorized, Success},
      {AddExcludedIP{{ip::Network(somewhere)}}, Success, InvalidAccountType, InvalidAccountType},
      {SetDisableWiFi{true}, Success, InvalidAccountType, InvalidAccountType},
      {SetTunnelProtocol{settings::VaylTunnelProtocol::Wireguard}, Success, InvalidAccountType,
       InvalidAccountType},
      {SetMasqueProtocolOptions{{{settings::MasqueHttpVersion::H2Only}}}, Success,
       InvalidAccountType, InvalidAccountType},
      {SetAllowUnrestrictedLanOverride{true}, Success, InvalidAccountType, InvalidAccountType},
      {SetMode{OperationMode::DnsOverTls}, Success, NotAuthorized, NotAuthorized},
      {SetAlwaysOn{true}, Success, Success, Success},
  };
  {
    Desk desk;
    co_await desk.open();
    for (const Row& row : rows)
      EXPECT_EQ(co_await desk.status(row.request), row.consumer) << to_debug(row.request);
  }
  Desk desk;
  co_await desk.open(acme);
  auto before = desk.settings();
  for (const Row& row : std::span(rows).first(std::size(rows) - 1))
    EXPECT_EQ(co_await desk.status(row.request), row.managed_user) << to_debug(row.request);
  EXPECT_EQ(*desk.settings(), *before);
  EXPECT_EQ(co_await desk.status(std::end(rows)[-1].request), std::end(rows)[-1].managed_user);
  for (const Row& row : rows) {
    EXPECT_EQ(co_await desk.status(row.request, ExecContext::Privileged), row.managed_root)
        << to_debug(row.request);
  }
}

ASYNC_TEST(Dispatcher, HandlesAllRequestsButThoseAboutUninstallProtection) {
  Desk desk;
  co_await desk.open();
  std::vector<std::string> unhandled;
// The included list expands REQUEST for each request, so a new one without a handler turns up here
// by its tag. ElementsAre expects the tags in the order of that list.
#define REQUEST(Name, tag, ...) \
  if (!desk.server->dispatcher.handles(Name::request_kind)) unhandled.emplace_back(tag);
#include "vayl_ipc/requests.inc"
#undef REQUEST
  // A session answers the status and the choice of broadcasts itself.
  EXPECT_THAT(unhandled, ElementsAre("get_daemon_status", "get_uninstall_protection_status",
                                     "unlock_uninstall_protection", "set_suppress_broadcast"));
}

ASYNC_TEST(Dispatcher, RefusesValuesThatMakeNoSenseAndChangesNothing) {
  Desk desk;
  co_await desk.open();
  // Not the default, so that the comparison below would notice a refused request that clears the
  // setting, and the last step has something to clear.
  EXPECT_EQ(co_await desk.status(SetCustomEndpoint{{"192.0.2.1:443"}}), Success);
  auto before = desk.settings();
  // The first endpoint lacks a port. A network name has at most 32 bytes, so 33 is the first
  // length too long. With "corp" it is the text beside the name that is too long. Removing an
  // entry that isn't there is an error, not a silent success.
  const std::pair<IpcRequest, IpcStatus::Code> rows[] = {
      {SetCustomEndpoint{{"192.0.2.1"}}, InvalidUserData},
      {SetGatewayId{{"evil.example/"}}, InvalidGatewayId},
      {SetTunnelMTU{0}, InvalidMTU},
      {SetTrustedSSID{{.len = 33}}, InvalidSsid},
      {AddExcludedHost{{"a\nb"}}, InvalidExcludedDomain},
      {AddFallbackDomain{{" . "}}, InvalidExcludedDomain},
      {AddFallbackDomain{{"corp", std::string(200'000, 'x')}}, LimitReached},
      {ClearExcludedHost{{"never.example"}}, NotFound},
  };
  for (const auto& [request, expected] : rows) EXPECT_EQ(co_await desk.status(request), expected);
  EXPECT_EQ(*desk.settings(), *before);

  EXPECT_EQ(co_await desk.status(SetCustomEndpoint{}), Success);
  EXPECT_FALSE(desk.settings()->override_vayl_endpoint);
}

ASYNC_TEST(Dispatcher, AdditionsAtOnceLeaveTheSettingsShortEnoughForClients) {
  Desk desk;
  co_await desk.open();
  // Together the eight texts have 800,000 characters. A check against the settings as they were
  // when the requests came would let all of them pass. The limit has to be applied to the settings
  // that the change is made to: one addition fits, and the other seven are refused.
  std::vector<Task<IpcStatus>> additions;
  for (int i = 0; i < 8; ++i)
    additions.push_back(
        desk.status(AddExcludedHost{{std::to_string(i), std::string(100'000, 'x')}}));
  EXPECT_EQ(
      std::ranges::count(co_await async::join_all(std::move(additions)), IpcStatus(LimitReached)),
      7);
  EXPECT_TRUE(co_await (co_await desk.connect()).send(GetAppSettings{}));
}

ASYNC_TEST(Dispatcher, EntriesOfListsAreTheSameHoweverTheyAreSpelled) {
  Desk desk;
  co_await desk.open();
  // Both spellings become wiki.example, in small letters and without the last dot, so the second
  // request replaces the first entry's text instead of adding an entry.
  co_await desk.get(AddExcludedHost{{"Wiki.Example.", "old"}});
  co_await desk.get(AddExcludedHost{{"wiki.example", "new"}});
  EXPECT_EQ(*(co_await desk.ask(GetExcludedHosts{})).get_if<std::string>(),
            R"([["wiki.example","new"]])");
  EXPECT_TRUE((co_await desk.get(GetIncludedHosts{})).empty());

  auto built_in = co_await desk.get(GetExcludedIps{});
  co_await desk.get(AddExcludedIP{{ip::Network(somewhere, 24)}});
  EXPECT_EQ((co_await desk.get(GetExcludedIps{})).back().value.to_text(), "192.0.2.0/24");
  co_await desk.get(ClearExcludedIP{{ip::Network(ip::Address(192, 0, 2, 9), 24)}});
  EXPECT_EQ(co_await desk.get(GetExcludedIps{}), built_in);
}

ASYNC_TEST(Dispatcher, AModeThatThePolicyLetsUsersSwitchBeatsThePolicy) {
  Desk desk;
  co_await desk.open(acme + "<key>service_mode</key><string>vayl</string>");
  // False comes first: each round ends by asking whether the mode is TunnelOnly, and a switch that
  // had succeeded in an earlier round could still show there.
  for (bool allowed : {false, true}) {
    settings::NetworkPolicySettings policy;
    policy.allow_mode_switch = allowed;
    co_await desk.set_policy(policy);
    EXPECT_EQ(co_await desk.get(GetAllowModeSwitch{}), allowed);
    EXPECT_EQ(co_await desk.status(SetMode{OperationMode::TunnelOnly}),
              allowed ? Success : NotAuthorized);
    EXPECT_EQ(desk.settings()->operation_mode == settings::OperationMode::TunnelOnly, allowed);
  }
}

ASYNC_TEST(Dispatcher, ARefreshFailsForAPolicyThatCannotBeUsed) {
  // The first file shows that the path and the keys are right, so the others fail for their form:
  // one lacks the end of its dict, one has an array around it.
  const std::pair<std::string, IpcStatus::Code> files[] = {
      {"<dict>" + acme + "</dict>", Success},
      {"<dict>" + acme, OtherError},
      {"<array><dict>" + acme + "</dict></array>", OtherError},  // which has no name
  };
  Desk desk;
  co_await desk.open();
  for (const auto& [file, expected] : files) {
    EXPECT_TRUE(co_await fs::async_::write(paths::mdm_path_override(), file));
    EXPECT_EQ(co_await desk.status(RefreshMdm{}), expected) << file;
  }
}

ASYNC_TEST(Dispatcher, OverrideCodesCannotBeGuessedHoweverLongTheDaemonHasRun) {
  Desk desk;
  co_await desk.open(acme);
  EXPECT_EQ(co_await desk.status(OverrideCode{}), MissingRegistration);
  auto enrolled = std::make_shared<registration::Registration>();
  enrolled->secrets.override_codes = {{.seconds = 3 * 3600, .secret = secret::Text("horse")}};
  desk.registration.send(registration::Registered{enrolled});
  // Time that passes without an attempt must not be saved up: the first wrong code after it still
  // costs a wait.
  co_await async::sleep(1h);

  const OverrideCode wrong{{99'999'999}};
  // The wait doubles with each wrong code up to 60 seconds: 32 is followed by 60, not 64, and then
  // by 60 again.
  for (std::uint64_t seconds : {1, 2, 4, 8, 16, 32, 60, 60}) {
    using vayl_ipc::AdminOverrideFailure;
    EXPECT_EQ(co_await desk.status(wrong),
              IpcStatus(AdminOverrideFailure{vayl_ipc::InvalidCode{seconds}}));
    // A try during the wait is turned away without being counted: the wait stays the same, and the
    // next wrong code doubles it just once.
    EXPECT_EQ(co_await desk.status(wrong),
              IpcStatus(AdminOverrideFailure{vayl_ipc::TooManyAttempts{seconds}}));
    if (seconds == 1) {  // another user is none the worse for it
      EXPECT_EQ(co_await desk.status(wrong, ExecContext::Privileged),
                IpcStatus(AdminOverrideFailure{vayl_ipc::InvalidCode{1}}));
    }
    co_await async::sleep(std::chrono::seconds(seconds));
  }

  // The second is 1 hour where its seconds overflow.
  for (std::uint32_t hours : {4u, (1u << 28) + 1}) {
    // 4 hours are more than the 3 of the secret. As for the other, 2^28 hours of 3600 seconds are
    // exactly 225 * 2^32 seconds, so 32 bits would keep just 3600, which is within the limit.
    EXPECT_EQ(co_await desk.status(GetOverrideCode{hours}, ExecContext::Privileged),
              IpcStatus(vayl_ipc::LongestOverride{3 * 3600}));
  }
  auto code = static_cast<std::uint32_t>(std::stoul(co_await desk.get(GetOverrideCode{2})));
  // Sent as root, whose one wrong code was in the first round, so no wait is left to turn this
  // away. The answer is the hours granted.
  EXPECT_EQ(co_await desk.get(OverrideCode{{code}}), 2u);
  EXPECT_EQ(co_await desk.get(GetOverrideEnd{}), 7200u);
}

ASYNC_TEST(Dispatcher, AccessToTheLocalNetworkIsGrantedUntilReconnect) {
  using network_info::LocalAreaNetworkReason;
  // The fake captures this by reference, so each assignment below changes what the next request
  // finds. Declared before the Desk, it outlives the bus.
  network_info::LocalAreaNetworkResult network = std::unexpected(LocalAreaNetworkReason{});
  Desk desk;
  desk.bus.fake([&](network_info::GetLocalAreaNetwork) { return network; });
  co_await desk.open(acme);
  const ModifyLocalNetworkAccess allow{vayl_ipc::LocalNetworkAccessRequest::Allow};
  // Refused for want of lan_allow_settings in the policy. That is checked before the network,
  // whose error would give another status.
  EXPECT_EQ(co_await desk.status(allow), NotAuthorized);

  settings::NetworkPolicySettings policy;
  policy.lan_allow_settings = {.minutes = settings::LanAllowMinutes{0}};
  co_await desk.set_policy(policy);
  EXPECT_EQ(co_await desk.status(allow), FailedToDetermineLocalNetwork);
  network.error().kind = LocalAreaNetworkReason::LanAddressNotPrivate;
  EXPECT_EQ(co_await desk.status(allow), LocalNetworkRangeNotSupported);
  network = network_info::LocalAreaNetwork{};
  auto before = desk.settings();
  EXPECT_EQ(co_await desk.status(allow), Success);

  auto disconnect = [](daemon_status::DisconnectedReason reason) static -> Task<> {
    co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Disconnected{reason}});
    co_await async::sleep(1s);
  };
  // The cause given is the change from the settings before the grant to those after it. Such a
  // disconnect must leave the access open, or a grant could end itself.
  co_await disconnect(daemon_status::SettingsChanged{desk.settings(), before});
  EXPECT_EQ(co_await desk.status(allow), LocalNetworkAccessAlreadyActive);
  co_await disconnect(daemon_status::Manual{});
  EXPECT_EQ(co_await desk.get(GetSecondsUntilLocalNetworkAccessEnd{}), 0u);
}

ASYNC_TEST(Dispatcher, TheSwitchObeysItsLockAndPausesWherePolicyReconnects) {
  {
    Desk desk;
    co_await desk.open(acme + "<key>switch_locked</key><true/>");
    EXPECT_EQ(co_await desk.status(SetAlwaysOn{false}, ExecContext::Privileged), NotAuthorized);
    EXPECT_EQ(co_await desk.status(SetAlwaysOn{true}), Success);
  }
  Desk desk;
  co_await desk.open(acme + "<key>auto_connect</key><integer>2</integer>");
  co_await desk.get(SetAlwaysOn{false});
  auto pause = co_await desk.get(GetPauseEnd{});
  EXPECT_GT(pause, 1u);
  co_await async::sleep(1s);
  // Switching off again during the pause must not start it afresh: one second later pause - 1 is
  // left, not the full time.
  co_await desk.get(SetAlwaysOn{false});
  EXPECT_EQ(co_await desk.get(GetPauseEnd{}), pause - 1);
  co_await desk.get(SetAlwaysOn{true});
  EXPECT_TRUE(settings::is_switched_on(*desk.settings()));
}

ASYNC_TEST(Dispatcher, TheRecordOfAToggleSaysWhereTheTunnelHadLanded) {
  std::optional<edge::MetalInfo> landing;
  Desk desk;
  desk.bus.fake([&](connection_requests::GetVaylMetalInfo) { return landing; });
  co_await desk.open(acme);
  events::Capture log("structlog");
  co_await desk.get(SetAlwaysOn{true});
  landing = {.colo = "sjc", .metal = "88f123"};
  co_await desk.get(SetAlwaysOn{false});
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("toggle=on vayl_colo=none vayl_metal=none"),
                                       HasSubstr("toggle=off vayl_colo=sjc vayl_metal=88f123")));
}

ASYNC_TEST(Dispatcher, TellsWhichEndpointsGlobalAccelerationSelects) {
  using enum vayl_ipc::EndpointSelection;
  std::optional<vayl_stats::VaylStats> stats;
  Desk desk;
  desk.bus.fake([&](connection_requests::GetVaylStats) { return stats; });
  co_await desk.open(acme);
  CO_ASSERT(co_await desk.status(GetGlobalAccelerationStatus{}) == Success);
  EXPECT_EQ(co_await desk.get(GetGlobalAccelerationStatus{}), vayl_ipc::GlobalAccelerationStatus());

  settings::NetworkPolicySettings policy;
  // The policy names endpoints for the tunnel but none for the API, which is why the two
  // selections differ below.
  policy.global_acceleration = {.masque_endpoints = {{somewhere, 443}},
                                .allow_manual_override = true};
  co_await desk.set_policy(policy);
  stats.emplace().bytes_sent = 7;
  auto status = co_await desk.get(GetGlobalAccelerationStatus{});
  EXPECT_EQ(status.vayl_stats, stats);
  EXPECT_EQ(status.global_acceleration, policy.global_acceleration);
  EXPECT_EQ(status.selected_vayl_endpoints, GlobalAcceleration);
  EXPECT_EQ(status.selected_api_endpoints, Anycast);

  co_await desk.get(SetGlobalAccelerationOverride{settings::GlobalAccelerationOverride::Anycast});
  status = co_await desk.get(GetGlobalAccelerationStatus{});
  EXPECT_EQ(status.global_acceleration_override, settings::GlobalAccelerationOverride::Anycast);
  EXPECT_EQ(status.selected_vayl_endpoints, Anycast);
}

ASYNC_TEST(Dispatcher, AResetWaitsForAnUpdateAndObeysTheOrganisation) {
  using machine::PackageUpdateState;
  Desk desk;
  co_await desk.open(acme);
  co_await desk.get(SetHighTimeouts{true});
  settings::NetworkPolicySettings policy;
  policy.allowed_to_leave = false;
  co_await desk.set_policy(policy);
  EXPECT_EQ(co_await desk.status(ResetSettings{}), NotAuthorized);

  co_await bus::send_update(
      registration::PackageUpdateStateChanged{PackageUpdateState::InProgress});
  EXPECT_EQ(co_await desk.status(ResetSettings{}, ExecContext::Privileged),
            PackageUpdateInProgress);
  EXPECT_TRUE(desk.settings()->high_timeouts_enabled);
  co_await bus::send_update(registration::PackageUpdateStateChanged{PackageUpdateState::Idle});
  EXPECT_EQ(co_await desk.status(ResetSettings{}, ExecContext::Privileged), Success);
  EXPECT_FALSE(desk.settings()->high_timeouts_enabled);
}

TEST(InterfaceState, FindsTheServiceOfExactlyThisInterface) {
  // en10 stands before en1, so a search for the beginning of a name would find Dock for en1. "en"
  // begins both names and must match neither. Lines end in CRLF here, and the last has no end at
  // all.
  constexpr auto report =
      "Hardware Port: Dock\r\nDevice: en10\r\n\r\nHardware Port: Wi-Fi\r\nDevice: en1";
  EXPECT_EQ(parse_hardware_report_for_network_service("en1", report), "Wi-Fi");
  EXPECT_EQ(parse_hardware_report_for_network_service("en10", report), "Dock");
  EXPECT_EQ(parse_hardware_report_for_network_service("en", report), std::nullopt);
  EXPECT_EQ(parse_hardware_report_for_network_service("en1", "Device: en1\n"), std::nullopt);
}

// The system's tool for an interface of each kind; the service that is off has a file.
struct NetworkSetup {
  NetworkSetup() {
    std::filesystem::create_directories(std::filesystem::path(tool).parent_path());
    // The script goes by its first argument: it prints the report, tells a service's state or sets
    // it. "$0.$2" is the tool's path with the service's name behind it, so switching USB LAN off
    // makes "networksetup.USB LAN" beside the tool.
    std::ofstream(tool) << R"(#!/bin/sh
case $1 in
  -list*) printf 'Hardware Port: Wi-Fi\nDevice: en0\n\nHardware Port: USB LAN\nDevice: en1\n' ;;
  -get*) if [ -e "$0.$2" ]; then echo Disabled; else echo Enabled; fi ;;
  *) if [ "$3" = off ]; then : >"$0.$2"; else rm -f "$0.$2"; fi ;;
esac
)";
    std::filesystem::permissions(tool, std::filesystem::perms(0755));
  }
  bool is_on(const std::string& service) const {
    return !std::filesystem::exists(tool + '.' + service);
  }

  // Resolved when the object is made, so a TemporaryRoot or a TestDaemon has to be made before it.
  const std::string tool = platform::resolve("/usr/sbin/networksetup");
};

ASYNC_TEST_ON_THREADS(InterfaceState, IsSwitchedByItsService) {
  platform::TemporaryRoot root;
  EXPECT_FALSE(co_await set_interface_enabled("en1", false));
  const NetworkSetup mac;
  EXPECT_FALSE(co_await set_interface_enabled("en1", false, Interfaces::wifi));
  EXPECT_TRUE(mac.is_on("USB LAN"));
  EXPECT_TRUE(co_await set_interface_enabled("en1", false));
  EXPECT_FALSE(mac.is_on("USB LAN"));
  EXPECT_TRUE(mac.is_on("Wi-Fi"));
}

ASYNC_TEST_ON_THREADS(InterfaceState, ComesBackWithTheNextDaemonUnlessTheUserHadSwitchedItOff) {
  for (bool was_on : {true, false}) {
    TestDaemon daemon;
    const NetworkSetup mac;
    EXPECT_TRUE(co_await set_interface_enabled("en0", was_on));
    // Succeeds in both rounds. Where Wi-Fi was off already it leaves no note, so the daemon finds
    // nothing to switch on again.
    EXPECT_TRUE(co_await switch_off_for_now("en0", Interfaces::wifi));
    EXPECT_FALSE(mac.is_on("Wi-Fi"));
    co_await daemon.start();
    // IpcActor::run() accepts clients after it has switched interfaces on again, so a connection
    // tells that this is done.
    co_await daemon.connect();
    EXPECT_EQ(mac.is_on("Wi-Fi"), was_on);
  }
}

ASYNC_TEST_ON_THREADS(Collector, WorksForWhoeverHasTheDaemonRunIt) {
  constexpr std::uint32_t ada = 501, nobody = 65534;
  const ipc_socket::ClientInfo collector{.process_id = 4711, .user_id = nobody};
  Desk desk;
  const NetworkSetup mac;
  // On a Mac the person who sits at it owns /dev/console, so ada becomes that person here.
  const std::string console = platform::resolve("/dev/console");
  std::filesystem::create_directories(platform::resolve("/dev"));
  std::ofstream(console).close();
  CO_ASSERT(::chown(console.c_str(), ada, ada) == 0);
  users::UserId owner;
  desk.bus.fake([&](const debugging::StartPacketCapture& order) {
    owner = order.user;
    return std::string("/captures");
  });
  co_await desk.open();
  auto ask = [&](IpcRequest request) {
    return desk.server->dispatcher.handle_ipc_request(std::move(request), collector);
  };

  const SetInterfaceState turn_off{{"en0", vayl_ipc::InterfaceState::Down}};
  EXPECT_FALSE((co_await ask(turn_off)).is_success());
  // Ties the process and its user to ada while the object lives. It needs a name: a temporary
  // would end before the requests below are sent.
  const privileged_collection::OnBehalf order({collector.process_id, {nobody}},
                                              privileged_collection::Scope::of({ada}));
  EXPECT_TRUE((co_await ask(turn_off)).is_success());
  EXPECT_FALSE(mac.is_on("Wi-Fi"));
  co_await ask(StartPacketCapture{});
  EXPECT_EQ(owner.value, ada);
}

}  // namespace
}  // namespace actor_ipc

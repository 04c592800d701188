// The daemon's own actors rest for a day, in states that last for days on real Macs. An office has
// thousands of them: what one repeats every few seconds, the service gets ten million times a day.
//
// The clock jumps. The device API, the network, the tunnels and the packet filter are played; all
// else is as the daemon has it. The connectivity actor is missing, since it follows the real
// system.

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "actor_configuration/test_device.h"
#include "actor_connection/test_world.h"
#include "events/repetition.h"
#include "events/subscriber.h"
#include "platform/paths.h"
#include "platform/temporary_network.h"
#include "system_tools/test_installation.h"
#include "vayl_svc/actors.h"

namespace vayl_svc {
namespace {

using namespace std::chrono_literals;
using actor_connection::test::PlayedHost;
using async::Task;
using connection_errors::VaylStartupError;

// How the played API treats a request: it replies at once, lets it time out, or declares the
// registration invalid.
enum class Api : std::uint8_t { answers, fails, refuses };  // refuses: it knows no such device

// One state of a Mac, and the most that a day in it may cost.
struct State {
  const char* name;
  const char* status;  // in the words of in_short()
  const char* settings = R"({"version":1,"organization":"acme","always_on":true})";  // the user's
  // When true, a registration is put into storage before the actors are made; when false, they
  // find none there.
  bool is_enrolled = true;
  // When false, the network info is empty. Asking for it still succeeds.
  bool has_network = true;
  bool has_internet = true;
  bool has_portal = false;
  Api api = Api::answers;
  // When set, every attempt to start a connection meets this error.
  std::optional<VaylStartupError> connecting_fails = {};
  std::optional<VaylStartupError> extension_fails = {};
  async::Duration lasts = 24h;

  // The most requests of each kind that the service may get. A report of the device's state is due
  // every five minutes. No other kind may come more than five times.
  std::map<std::string, int> requests = {{"device_state", 290},
                                         {"report_aggregate_stats", 25},
                                         {"get_emergency_disconnect", 10},
                                         {"get_certificates", 25}};
  int troubles = 350;    // lines in the log that are warnings or errors
  int lines = 10000;     // in the log, down to debug
  int file_writes = 50;  // of the file that is written most often, logs apart
};

// GoogleTest finds this by argument-dependent lookup and prints the name in its messages instead
// of the raw bytes of the state.
void PrintTo(const State& state, std::ostream* out) { *out << state.name; }

// A notification link on which nothing arrives but pongs, so the notification actor stays
// connected without being given any work.
class Silence : public actor_notification::NotificationTransport {
 public:
  // Any text that was sent counts as a ping. The flag is looked at once a second and then cleared,
  // so two texts within the same second get one pong. With no text sent, the read stays pending
  // and does not fail.
  Task<actor_notification::Transported<actor_notification::TransportData>> read_data() override {
    while (!has_pinged_) co_await async::sleep(1s);
    has_pinged_ = false;
    co_return actor_notification::TransportData{.is_pong = true};
  }
  Task<actor_notification::Transported<>> send_text(std::string) override {
    has_pinged_ = true;
    co_return {};
  }
  Task<actor_notification::Transported<>> close() override { co_return {}; }

 private:
  bool has_pinged_ = false;
};

// Connecting always succeeds, and each connection gets its own Silence, so no ping is carried over
// from an earlier one.
struct SilentService : actor_notification::NotificationConnector {
  Task<error::Result<std::unique_ptr<actor_notification::NotificationTransport>>> connect(
      api_session::GuildSessionContext) const override {
    co_return std::make_unique<Silence>();
  }
};

// The refusal takes two ways: a message on the bus that names the registration, then the reply to
// the caller, which forbids a retry. The message is awaited first, so it is sent before the caller
// learns of the refusal.
Task<> refuse(api_client::ApiActorCommand command) {
  using api_request::DetectedInvalidatedRegistration;
  // A request made without a registration has no id to report, so it gets the reply alone.
  if (auto id = command.request.session_ctx().reg_id())
    co_await bus::send(registration::DetectedInvalidatedRegistration{*id});
  command.reply.send(
      {.result = std::unexpected(api_request::ForceNoRetry{DetectedInvalidatedRegistration()}),
       .context = {.session_ctx = command.request.session_ctx()}});
}

// The delay also bounds the load: a caller that waits for its answer and then asks again at once
// makes about 86,400 / 26 = 3,323 requests a day. That is still far above the limits of the
// states, so such a caller is found out.
Task<> fail_later(api_client::ApiActorCommand command) {
  co_await async::sleep(26s);  // as long as the usual attempts take
  command.reply.send({.result = std::unexpected(api_request::Timeout()),
                      .context = {.session_ctx = command.request.session_ctx()}});
}

// Plays the app that would run the packet tunnel: whatever operation is asked for is completed at
// once.
Task<actor_network_extension::LifecycleResult> run_app(packet_tunnel_types::LifecycleOperation) {
  co_return packet_tunnel_types::PacketTunnelLifecycleOutcome::completed;
}

// One played Mac for one state. The constructor lays out the files and the fakes, rest() starts
// the daemon's own actors on top of them and lets the time pass, and the getters then give what
// was counted.
class Mac {
 public:
  // All of this has to be in place before rest() makes the actors, as they may read the files or
  // ask on the bus from then on.
  explicit Mac(const State& state) : state_(state) {
    EXPECT_TRUE(paths::create_data_dir());
    std::filesystem::create_directories(paths::crash_reports_path());
    EXPECT_TRUE(vayl_db::run_migrations(paths::vayl_db_path()));
    std::ofstream(paths::app_settings_path()) << state.settings;
    // Enough failures for the longest state: a day has 86,400 seconds, so even one attempt each
    // second would not use up 100,000.
    if (state.connecting_fails) host_->start_failures.assign(100000, *state.connecting_fails);
    host_->extension_fails = state.extension_fails;
    host_->network_works = state.has_internet;
    host_->has_portal = state.has_portal;
    // Stands in for the API actor, which start_api below leaves out.
    bus_.fake([this](api_client::ApiActorCommand command) { serve(std::move(command)); });
    // Answers in place of the connectivity actor, with the same network that start_network hands
    // over.
    bus_.fake([this](network_info::GetNetworkInfo) { return network(); });
    // Keeps only the latest status, which is compared at the end of the state's time.
    bus_.fake([this](const daemon_status::StatusChanged& update) { status_ = update.status; });
    bus_.fake([](network_info::GetPowerState) { return machine::WakeState(); });
  }

  Task<> rest() {
    // Stored ahead of init_actors, so that the actors find an enrolled device from the start.
    if (state_.is_enrolled) CO_ASSERT(co_await storage_.write_active(registration_));
    // The sending ends for user sessions and structured logs stay in this object, so those
    // channels remain open but silent. The channel for log filters is a temporary whose receiver
    // is gone after this statement, which does no harm as the test changes no filters. The
    // extension gets a played lifecycle, and the host is the one prepared in the constructor.
    auto started = co_await init_actors(
        &bus_.bus(),
        {.recorder = std::make_shared<stats::StatisticsRecorder>(),
         .dump_tasks = [] { return std::string(); },
         .firewall = firewall_.commander(),
         .user_sessions = std::move(sessions_.receiver),
         .structured_logs = std::move(structured_logs_.receiver),
         .log_filters = async::channel<std::string>(1).sender},
        {.start_network = [network = network()](bus::Bus*) { return given(network); },
         .start_api = [](bus::Bus*, const Outside::Registrations&) { return error::Result<>(); },
         .connections = [this](Outside::DnsLogSender) { return host_; },
         .notifications = std::make_shared<SilentService>(),
         .extension = std::make_shared<actor_network_extension::Surroundings>(
             actor_network_extension::Surroundings{.lifecycle = run_app})});
    CO_ASSERT(started);
    // Only now, because init_actors registers on a bus that is not running yet.
    bus_.start();
    // The first look meets every file as new and counts it once. Clearing the counts makes that
    // look the baseline, so files left by the setup and the start cost nothing.
    look_at_files();
    writes_.clear();
    // One look a minute means that several writes of a file within a minute count as one. A day
    // has about 1,440 looks, so a file that is written all the time still goes far beyond the
    // limit of 50.
    for (const async::Instant end = async::after(state_.lasts); async::now() < end;) {
      co_await async::sleep(1min);
      look_at_files();
    }
  }

  const std::map<std::string, int>& requests() const { return requests_; }
  const std::map<std::string, int>& writes() const { return writes_; }
  std::string status() const { return actor_connection::test::in_short(status_); }

 private:
  // A named coroutine that takes its argument by value keeps the network in its own frame. Were
  // the lambda that calls it the coroutine, the captured network would be lost as soon as the
  // lambda was destroyed.
  static Task<error::Result<network_info::NetworkInfo>> given(network_info::NetworkInfo network) {
    co_return network;
  }
  network_info::NetworkInfo network() const {
    return state_.has_network ? actor_connection::test::home() : network_info::NetworkInfo();
  }

  // Counts the request by name before looking at the state, so one that fails or is refused costs
  // as much as one that is answered. The slow answers are spawned, so that this handler returns at
  // once and other requests are not held up.
  void serve(api_client::ApiActorCommand command) {
    ++requests_[std::string(command.request.name())];
    if (state_.api == Api::fails)
      return async::spawn("API", fail_later(std::move(command))).detach();
    if (state_.api == Api::refuses) return async::spawn("API", refuse(std::move(command))).detach();
    // Answers with the registration that an enrolled Mac already has in storage, so a fetch brings
    // nothing new.
    if (command.request.as<actor_configuration::Fetch>())
      return actor_configuration::answer({std::move(command)},
                                         actor_configuration::response_for(registration_));
    // Looks for the plainest JSON that the request can read as its answer. One that wants a list,
    // for example, may turn down null and {} and take []. The first value that fits is sent.
    for (const char* empty : {"null", "{}", "[]"}) {
      if (auto read = command.request.read_answer(json::Value::parse(empty).value())) {
        command.reply.send(
            {.result = *read, .context = {.session_ctx = command.request.session_ctx()}});
        return;
      }
    }
    // None of the three values fits, so the request times out as if the API were unreachable.
    async::spawn("API", fail_later(std::move(command))).detach();
  }

  // A file that is replaced has another number, and one that is appended to another time.
  void look_at_files() {
    std::error_code gone;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(platform::root(), gone)) {
      struct stat info{};
      // The daemon may remove a file between the listing and the stat. Such an entry is passed
      // over, and its earlier version stays in `files_`.
      if (!entry.is_regular_file(gone) || ::stat(entry.path().c_str(), &info) != 0) continue;
      const std::string path = entry.path().string().substr(platform::root().size());
      // Logs are left out here because they have a limit of their own, counted in lines.
      if (path.ends_with(".txt") || path.ends_with(".log")) continue;
      const Version version{info.st_ino, info.st_mtim.tv_sec, info.st_mtim.tv_nsec};
      // The exchange stores the new version and gives back the old one. A path not seen before
      // starts with a version of zeros, so a file that appears during the day counts as one write.
      if (std::exchange(files_[path], version) != version) ++writes_[path];
    }
  }

  // A reference, so the state must outlive this object. The test's parameter does.
  const State& state_;
  // Belongs to the same organization that the settings of the states name.
  const registration::Registration registration_ = actor_configuration::registration_with("acme");
  vayl_storage::RegistrationStorage storage_;
  async::UnboundedChannel<users::UserSessionEvent> sessions_ =
      async::unbounded_channel<users::UserSessionEvent>();
  async::Channel<json::Value> structured_logs_ = async::channel<json::Value>(100);
  std::map<std::string, int> requests_;
  daemon_status::DaemonStatus status_;
  using Version = std::tuple<ino_t, time_t, long>;
  std::map<std::string, Version> files_;
  std::map<std::string, int> writes_;
  firewall::TestFirewall firewall_;
  const std::shared_ptr<PlayedHost> host_ = std::make_shared<PlayedHost>();
  // Declared last and so destroyed first: its fakes hold `this` and use the members above, which
  // must still be there while the bus goes.
  bus::TestBus bus_;
};

using Counts = std::map<std::string, int>;

// The Mac is made and destroyed inside the coroutine, so its actors have the runtime under them
// all the time. The counts are copied out before that. The status is checked as well, since low
// costs would mean little if the daemon had ended up in some other state.
Task<> rest(const State* state, Counts* requests, Counts* writes) {
  Mac mac(*state);
  co_await mac.rest();
  EXPECT_EQ(mac.status(), state->status);
  *requests = mac.requests();
  *writes = mac.writes();
}

// Counts what the daemon's main log would get.
class MainLog : public events::Subscriber {
 public:
  // on_event() relies on this choice and does not look at level or target again.
  events::Interest interest(const events::CallSite& site) override {
    // The test's network leads nowhere, and nobody has installed root certificates.
    const bool is_wanted = site.level != events::Level::trace &&
                           !site.target().starts_with("connectivity_check") &&
                           !site.target().starts_with("tls_utilities");
    return is_wanted ? events::Interest::always : events::Interest::never;
  }
  // Events may come from more than one thread, so the counts are changed under the lock. Lines are
  // grouped by target and message for most(), and a muted repetition is left out of every count.
  void on_event(const events::Event& event) override {
    if (events::is_muted()) return;
    const std::scoped_lock lock(mutex_);
    ++counts_[std::string(event.site.target()) + ": " + std::string(event.message)];
    ++lines_;
    // Adds one for a warning or anything more severe, else zero.
    troubles_ += event.site.level >= events::Level::warn;
  }

  // These readers take no lock: the test calls them when the runtime is gone and the earlier
  // subscriber is back.
  int lines() const { return lines_; }
  int troubles() const { return troubles_; }
  // The twelve most frequent lines with their counts, highest first. It is shown when a limit is
  // broken, to point at what was repeated.
  std::string most() const {
    std::vector<std::pair<int, std::string>> most;
    for (const auto& [text, count] : counts_) most.emplace_back(count, text);
    std::ranges::sort(most, std::greater());
    // The minimum matters when there are fewer than twelve different lines, because resize() would
    // otherwise add empty ones.
    most.resize(std::min<std::size_t>(most.size(), 12));
    return testing::PrintToString(most);
  }

 private:
  std::mutex mutex_;
  Counts counts_;
  int lines_ = 0;
  int troubles_ = 0;
};

class QuietDay : public testing::TestWithParam<State> {};

TEST_P(QuietDay, CostsLittle) {
  const State& state = GetParam();
  // Stands before all else that touches files, so that the paths of the daemon lead into a
  // temporary directory, and it is removed only when the test ends.
  platform::TemporaryRoot root;
  platform::TemporaryNetwork network;
  // Without these rights the state is reported as skipped, not as failed.
  if (!network) GTEST_SKIP() << "needs root's rights, to make a network";
  system_tools::install_for_test();

  const auto log = std::make_shared<MainLog>();
  // Keeps the earlier subscriber so that it can be put back, and no later test writes into this
  // log.
  const auto before = events::install(log);
  Counts requests, writes;
  // The runtime is a temporary that ends with this statement, so no task is left to count or log
  // while the results are compared. With the test clock, a day of sleeping takes no day to run.
  async::Runtime({.test_clock = true}).block_on(rest(&state, &requests, &writes));
  events::install(before);

  // A kind without a limit of its own may come five times. For device_state, a report every five
  // minutes makes 24 * 12 = 288 a day, which leaves two to spare below 290; in a state of one hour
  // it is 12 against a limit of 13.
  for (const auto& [kind, count] : requests) {
    const auto limit = state.requests.find(kind);
    EXPECT_LE(count, limit == state.requests.end() ? 5 : limit->second) << kind;
  }
  // Each file is held to the limit by itself, so many files written a few times each still pass.
  for (const auto& [file, count] : writes) EXPECT_LE(count, state.file_writes) << file;

  EXPECT_LE(log->troubles(), state.troubles) << log->most();
  EXPECT_LE(log->lines(), state.lines) << log->most();
}

// This and the two tables below have to stay above `states`, which copies them: within one file,
// such objects are initialized in the order of their definitions.
const VaylStartupError edge_is_silent{
    VaylStartupError::HappyEyeballsFailure,
    tunnel_protocol::TunnelConnectionError{tunnel_protocol::TunnelConnectionError::TimedOut}};

// In an hour. The edge may have another key than the device, so the registration is fetched again,
// but less and less often.
const std::map<std::string, int> while_connecting = {{"device_state", 13},
                                                     {"get_registration_config", 10},
                                                     {"get_posture_rules", 10},
                                                     {"get_emergency_disconnect", 10},
                                                     {"get_certificates", 7}};

// In a day. What could not be fetched is asked for again, in the end each hour.
const std::map<std::string, int> hourly = {
    {"device_state", 290},     {"report_aggregate_stats", 25},   {"get_registration_config", 25},
    {"get_posture_rules", 25}, {"get_emergency_disconnect", 10}, {"get_certificates", 25}};

// A member that is not named keeps its default from State, so an entry shows just how it differs
// from a connected, enrolled Mac. Naming `requests` replaces the whole default map and adds
// nothing to it: the empty one of DeviceRemoved holds every kind to five, device_state included.
const State states[] = {
    {.name = "NoRegistration", .status = "RegistrationMissing", .is_enrolled = false},
    {.name = "Connected", .status = "Connected"},
    {.name = "SwitchedOff",
     .status = "Manual",
     .settings = R"({"version":1,"organization":"acme","always_on":false})"},
    {.name = "TrustedNetwork",
     .status = "DisabledForNetwork",
     .settings =
         R"({"version":1,"organization":"acme","always_on":true,"disable_for_networks":["Home"]})"},
    {.name = "NoNetwork",
     .status = "NoNetwork",
     .has_network = false,
     .api = Api::fails,
     .connecting_fails = VaylStartupError{VaylStartupError::NoNetwork},
     .requests = hourly,
     .troubles = 700},
    {.name = "NoInternet",
     .status = "HappyEyeballsFailed",
     .has_internet = false,
     .api = Api::fails,
     .connecting_fails = edge_is_silent,
     .lasts = 1h,
     .requests = while_connecting,
     .troubles = 400},
    {.name = "CaptivePortal",
     .status = "CaptivePortalTimedOut",
     .has_portal = true,
     .api = Api::fails,
     .lasts = 1h,
     .requests = while_connecting,
     .troubles = 400},
    {.name = "ApiUnreachable",
     .status = "Connected",
     .api = Api::fails,
     .requests = hourly,
     .troubles = 700},
    {.name = "DeviceRemoved", .status = "RegistrationMissing", .api = Api::refuses, .requests = {}},
    {.name = "ExtensionDenied",  // the daemon's own tunnel stands in
     .status = "Connected",
     .extension_fails =
         VaylStartupError{
             VaylStartupError::NetworkExtension,
             connection_errors::NetworkExtensionStartupError{
                 connection_errors::NetworkExtensionStartupError::Connect,
                 {.kind = connection_errors::NetworkExtensionConnectError::PacketTunnelCannotStart,
                  .failure = {.kind =
                                  connection_errors::PacketTunnelStartFailure::SetupRequired}}}}},
    {.name = "EdgeDown",
     .status = "HappyEyeballsFailed",
     .connecting_fails = edge_is_silent,
     .lasts = 1h,
     .requests = while_connecting,
     .troubles = 700},
    {.name = "ServiceDown",
     .status = "HappyEyeballsFailed",
     .api = Api::fails,
     .connecting_fails = edge_is_silent,
     .lasts = 1h,
     .requests = while_connecting,
     .troubles = 700},
};

// The name of the state ends the name of the test, as in States/QuietDay.CostsLittle/NoNetwork.
// GoogleTest therefore needs the names to be unique and free of spaces and punctuation.
INSTANTIATE_TEST_SUITE_P(States, QuietDay, testing::ValuesIn(states),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace vayl_svc

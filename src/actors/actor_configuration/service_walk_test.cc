// Whatever becomes of the requests to the device API, the service and the device agree soon.
//
// A random walk plays the service, its edge, the Mac's disk and keychain, and the people around
// them. Each episode brings some of the events below, with up to 20 s between them. Some faults
// then last for minutes: meanwhile the device is protected, or has a network and says why. After
// that all are lifted. From then on the device must connect with any key that the service knows,
// ask seldom, and be one device of each organisation that it has joined. The registration is the
// one from before, unless somebody has ended it. Nobody ever gets out of an organisation that
// forbids it. Devices whose enrolment got no answer cannot be deleted from the Mac, so
// they are few. SEEDS=100..200 chooses other walks than the usual few.

#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <random>

#include "actor_configuration/test_device.h"
#include "daemon_status/messages.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "settings_manager/mutators.h"
#include "vayl_storage/secret_data.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using registration::Registration;
using settings::VaylTunnelProtocol;

enum class Event : std::uint8_t {
  AnswersGoWrong,
  ApiDown,
  EdgeDown,
  DiskFull,
  DaemonKilled,
  ProfileGone,
  ProfileChanged,
  DeviceRemoved,
  ProtocolChanged,
  KeysRotated,
  EnrolmentAsked,
  Pushed,
  DeletionAsked,
  ConfigLost,
  KeychainSilent,
  StartsWithoutKeychain,
  PolicyOfLaterVersion,
  ConfigOfLaterVersion,
  PrivateUseChosen,
  ProfileMistyped,
  ProfileReplaced,
  ConfigurationChosen,
  SecretsOfLaterVersion,
  SignInRefused,
  SwitchPressed,
  SecretsDamaged,
};
constexpr int events = 26;

// The fates of an answer of the service.
enum class Fate : std::uint8_t { Right, Lost, Late, Error, Unreadable };

// Files of this process cannot grow while it exists.
class FullDisk {
 public:
  FullDisk() {
    std::signal(SIGXFSZ, SIG_IGN);
    limit(0);
  }
  ~FullDisk() { limit(RLIM_INFINITY); }

 private:
  static void limit(rlim_t size) {
    const rlimit limits{size, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limits);
  }
};

void bring_config_of_later_version() {
  const std::string path = paths::system_reg_config_path();
  std::string text = fs::read_to_string_nofollow(path).value_or("");
  const std::string unset = R"("operation_mode":null)";
  const auto at = text.find(unset), checksum = text.rfind(R"(,"checksum")");
  if (at == text.npos || checksum == text.npos) return;
  text.replace(checksum, text.npos, "}");
  text.replace(at, unset.size(), R"("operation_mode":"something_new")");
  EXPECT_TRUE(fs::atomic_write_with(path, text));
}

// Puts a value that this version does not know into the secrets in the active slot.
void bring_secrets_of_later_version() {
  const vayl_storage::KeyStoreEntry slot;
  const auto text = vayl_storage::get_from_keyring(slot, vayl_storage::system_account);
  if (!text) return;
  auto secrets = json::Value::parse(text->reveal()).value();
  (*secrets.as_object())["auth_method"] = json::Object{{"type", "something_new"}};
  EXPECT_TRUE(vayl_storage::save_to_keyring(slot, vayl_storage::system_account,
                                            secret::Text(secrets.to_json())));
}

// One that the service knows.
struct Device {
  Registration registration;
  bool is_known_to_mac = false;  // which has got the answer to its enrolment
};

class World {
 public:
  explicit World(unsigned seed)
      : random_(seed),
        is_attended_(seed % 2 == 0),
        may_leave_(seed % 3 != 0),
        is_prescribed_(seed % 4 != 0),
        has_choice_(is_prescribed_ && seed % 5 < 3) {}

  Task<> walk();

 private:
  Task<> start_daemon();
  void kill_daemon();
  Task<> begin(Event event);
  std::string organization() const;  // of the settings
  void ask_for_enrolment() const;
  Task<> be_refused_after_start();
  Task<> lose_secrets();
  template <class R>
  Task<> try_to_leave(R request);
  Task<> expect_way_on();
  Task<> lift_faults();
  Task<> expect_registration(SharedRegistration before);
  Task<> expect_agreement();

  static Task<> serve(World* world);
  static Task<> connect(World* world);
  Task<> answer_call(Call call);
  VaylRegistrationResponse carry_out(const Call& call, Registration& known);
  void deliver(Call call, VaylRegistrationResponse response, api_client::ResponseContext context);
  void enrol(Call call);
  bool edge_accepts() const;

  int one_of(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }
  Task<> write_profile(std::string more = "") const;

  std::mt19937 random_;
  const bool is_attended_;  // enrolled by somebody who signs in, and not by a service token
  const bool may_leave_;    // the organisation allows it
  // The managed policy names the organisation. Otherwise only the user's preferences do.
  const bool is_prescribed_;
  const bool has_choice_;  // between configurations of two organisations
  std::string story_;
  std::shared_ptr<platform::TemporaryRoot> root_;

  // The service.
  std::map<std::string, Device> devices_;
  std::vector<std::pair<async::Instant, std::move_only_function<void()>>> late_;
  std::vector<Call> to_repeat_;  // until the faults are lifted
  std::vector<async::Instant> requests_;
  VaylTunnelProtocol protocol_ = VaylTunnelProtocol::Masque;
  bool do_answers_go_wrong_ = false, is_api_down_ = false, is_edge_down_ = false;
  bool refuses_next_sign_in_ = false;
  bool has_ended_registration_ = false;  // somebody may have, in this episode
  bool has_later_values_ = false;        // which the device does not know, in its policy

  std::optional<FullDisk> full_disk_;
  std::optional<SilentKeychain> silent_keychain_;
  bool is_connected_ = false, must_reconnect_ = false;
  std::optional<TestDevice> device_;
  async::TaskHandle<> service_, connection_;
};

// ---- The Mac ----

Task<> World::write_profile(std::string more) const {
  more += (is_attended_ ? "" : service_token) +
          "<key>override_api_endpoint</key><string>127.0.0.1</string>";
  if (!is_prescribed_) {
    EXPECT_TRUE(
        co_await fs::async_::write(paths::mdm_path_override(), "<dict>" + more + "</dict>"));
    co_return;
  }
  co_await offer(configuration("work", "acme", more) +
                 (has_choice_ ? configuration("client", "globex", more) : ""));
}

std::string World::organization() const {
  const auto chosen = device_->output->settings.configuration().value()->organization;
  return chosen ? chosen->name : "acme";
}

Task<> World::start_daemon() {
  device_.emplace(root_);
  if (!std::exchange(root_, device_->root)) co_await write_profile();
  device_->bus.fake([this](daemon_status::Reconnect) { must_reconnect_ = true; });
  co_await device_->start();
  service_ = async::spawn("service", serve(this));
  connection_ = async::spawn("connection", connect(this));
}

void World::kill_daemon() {
  connection_ = {};
  service_ = {};
  late_.clear();
  // The Mac cannot note then which deletions have still to be answered.
  for (const Call& call : std::exchange(to_repeat_, {}))
    if ((full_disk_ || silent_keychain_) && call.request.name() == DeleteRegistrationRequest::name)
      devices_.erase(call.request.session_ctx().reg_id()->to_text());
  device_.reset();
  is_connected_ = false;
}

bool World::edge_accepts() const {
  auto active = device_->active();
  if (!active || is_edge_down_) return false;
  auto known = devices_.find(active->secrets.registration_id.to_text());
  if (known == devices_.end()) return false;
  const auto& [config, secrets, cache] = known->second.registration;
  if (config.tunnel_key_data.tunnel_type != active->config.tunnel_key_data.tunnel_type)
    return false;
  auto has = [&](const auto& keys) { return keys.public_key == secrets.public_key; };
  return has(active->secrets) || std::ranges::any_of(active->secrets.spare_keys, has);
}

Task<> World::connect(World* world) {
  using namespace daemon_status;
  const auto key = [world] { return world->device_->active()->secrets.public_key; };
  while (true) {
    world->must_reconnect_ = false;
    if (!world->device_->active()) {
      co_await async::sleep(500ms);
      continue;
    }
    co_await bus::send_update(ConnectionInProgress());
    co_await bus::send_update(StatusChanged{Connecting()});
    co_await async::sleep(1s);
    if (!world->edge_accepts()) {
      co_await bus::send_update(StatusChanged{Unable{HappyEyeballsFailed()}});
      for (int i = 0; i < 10 && !world->must_reconnect_; ++i) co_await async::sleep(500ms);
      continue;
    }
    world->is_connected_ = true;
    co_await bus::send_update(StatusChanged{Connected()});
    const auto connected_with = key();
    while (world->edge_accepts() && key() == connected_with && !world->must_reconnect_)
      co_await async::sleep(500ms);
    world->is_connected_ = false;
  }
}

// ---- The service ----

Task<> World::serve(World* world) {
  while (true) {
    co_await async::sleep(100ms);
    auto due = std::ranges::partition(
        world->late_, [](const auto& answer) { return answer.first > async::now(); });
    for (auto& [time, answer] : due) answer();
    world->late_.erase(due.begin(), due.end());
    while (!world->device_->calls.empty()) {
      Call call = std::move(world->device_->calls.front());
      world->device_->calls.pop_front();
      co_await world->answer_call(std::move(call));
    }
  }
}

Task<> World::answer_call(Call call) {
  const std::string_view name = call.request.name();
  const bool counts =
      name == Fetch::name || name == RotateKeysRequest::name ||
      name == NewRegistrationRequest::name || name == ServiceTokenRegistrationRequest::name ||
      name == GetConfigToSwitchRegistrationRequest::name || name == DeleteRegistrationRequest::name;
  if (!counts && name != PatchRegistrationRequest::name) {
    call.fail(api_request::Timeout());
    co_return;
  }
  const bool is_repeated =
      std::holds_alternative<api_request::Custom>(call.request.config().retry_policy);
  if (is_repeated && (is_api_down_ || do_answers_go_wrong_)) {
    to_repeat_.push_back(std::move(call));
    co_return;
  }
  if (counts) requests_.push_back(async::now());
  if (is_api_down_) {
    call.fail(api_request::HttpClientError{.may_have_arrived = false});
    co_return;
  }
  if (do_answers_go_wrong_ && one_of(5) == 0) {
    call.fail(api_request::ApiError{.status_code = 500});
    co_return;
  }
  if (name == ServiceTokenRegistrationRequest::name) {
    const auto& token = call.request.as<ServiceTokenRegistrationRequest>()->credentials;
    const auto signed_in = signed_in_to(token.organization.name);
    call.reply.send({AnyAnswer::of(ServiceTokenRegistrationResponse{
        registration::AccessJwt::parse(signed_in.value.reveal()).value()})});
    co_return;
  }
  if (name == NewRegistrationRequest::name) {
    if (std::exchange(refuses_next_sign_in_, false)) {
      call.fail(api_request::ApiError{.status_code = 403});
      co_return;
    }
    enrol(std::move(call));
    co_return;
  }
  const auto session = std::get<api_session::AnySessionContext>(call.request.session_ctx());
  auto known = devices_.find(session.reg_id.to_text());
  if (name == DeleteRegistrationRequest::name) {
    if (known != devices_.end()) devices_.erase(known);
    call.reply.send({AnyAnswer::of(Done())});
    co_return;
  }
  if (known == devices_.end()) {
    const auto gone = registration::RegistrationInvalidatedReason::ApiMismatch;
    co_await bus::send(
        registration::DetectedInvalidatedRegistration{session.reg_id, gone, session.api_token});
    call.fail(api_request::ForceNoRetry{api_request::DetectedInvalidatedRegistration{gone}});
    co_return;
  }
  auto response = carry_out(call, known->second.registration);
  deliver(std::move(call), std::move(response), {});
}

VaylRegistrationResponse World::carry_out(const Call& call, Registration& known) {
  if (auto rotation = call.request.as<RotateKeysRequest>()) {
    known.secrets.public_key = rotation->secrets.keys.public_key;
    known.config.tunnel_key_data = rotation->tunnel_keys;
  }
  if (known.config.policy) known.config.policy->vayl_tunnel_protocol = protocol_;
  return response_for(known);
}

void World::enrol(Call call) {
  Attempt attempt;
  call.request.prepare_request_attempt(attempt).value();
  const auto request = call.request.as<NewRegistrationRequest>();
  const auto& jwt = request->credentials.jwt;
  auto made = registration_with(jwt ? jwt->organization.name : "");
  made.secrets.public_key = attempt.new_registration->keys.public_key;
  made.config.tunnel_key_data = request->setup.tunnel_keys;
  if (jwt) {
    made.config.policy->vayl_tunnel_protocol = protocol_;
    made.config.policy->allowed_to_leave = may_leave_;
    made.config.policy->switch_locked = !may_leave_;
  }
  auto response = response_for(made);
  response.token = made.secrets.api_token;
  devices_[made.secrets.registration_id.to_text()] = {made};
  deliver(std::move(call), std::move(response), {.attempt_context = attempt.new_registration});
}

void World::deliver(Call call, VaylRegistrationResponse response,
                    api_client::ResponseContext context) {
  const auto fate = do_answers_go_wrong_ ? Fate(one_of(5)) : Fate::Right;
  const bool is_enrolment = call.request.name() == NewRegistrationRequest::name;
  if (fate == Fate::Lost) return call.fail(api_request::Timeout());
  if (fate == Fate::Unreadable) response.policy.reset();
  std::string text(record::to_secret_json(response).reveal());
  if (auto at = text.find(R"("policy":null)"); at != text.npos && fate == Fate::Unreadable)
    text.replace(at, 13, R"("policy":[])");
  if (const std::string unset = R"("operation_mode":null)"; has_later_values_) {
    if (auto at = text.find(unset); at != text.npos)
      text.replace(at, unset.size(), R"("operation_mode":"something_new")");
  }
  auto send = [this, is_enrolment, id = response.id, call = std::move(call), text = std::move(text),
               context = std::move(context)]() mutable {
    if (is_enrolment && devices_.contains(id)) devices_[id].is_known_to_mac = true;
    auto read = call.request.read_answer(json::Value::parse(text).value());
    if (read) {
      call.reply.send({.result = *std::move(read), .context = std::move(context)});
    } else {
      call.fail(api_request::JsonResponseConversion{read.error().to_text()});
    }
  };
  if (fate != Fate::Late) return send();
  late_.emplace_back(async::after(std::chrono::seconds(one_of(25))), std::move(send));
}

// ---- The walk ----

Task<> World::begin(Event event) {
  switch (event) {
    case Event::AnswersGoWrong:
      do_answers_go_wrong_ = true;
      break;
    case Event::ApiDown:
      is_api_down_ = true;
      break;
    case Event::EdgeDown:
      is_edge_down_ = true;
      break;
    case Event::DiskFull:
      full_disk_.emplace();
      break;
    case Event::DaemonKilled:
      kill_daemon();
      co_await start_daemon();
      break;
    case Event::ConfigLost:
      kill_daemon();
      std::filesystem::remove(paths::system_reg_config_path());
      co_await start_daemon();
      break;
    case Event::KeychainSilent:
      silent_keychain_.emplace();
      break;
    case Event::ProfileGone:
      std::filesystem::remove(paths::mdm_path_override());
      device_->output->settings.refresh_mdm();
      break;
    case Event::ProfileChanged:
      if (!full_disk_)
        co_await write_profile("<key>support_url</key><string>https://a.example</string>");
      device_->output->settings.refresh_mdm();
      break;
    case Event::DeviceRemoved:
      devices_.clear();
      co_await bus::send_update(registration::PullNewRegistrationConfig{});
      break;
    case Event::ProtocolChanged:
      protocol_ = protocol_ == VaylTunnelProtocol::Masque ? VaylTunnelProtocol::Wireguard
                                                          : VaylTunnelProtocol::Masque;
      co_await bus::send_update(registration::PullNewRegistrationConfig{});
      break;
    case Event::KeysRotated:
      TestDevice::client_asks(request::RotateKeys{}).detach();
      break;
    case Event::EnrolmentAsked:
      ask_for_enrolment();
      break;
    case Event::Pushed:
      co_await bus::send_update(registration::PullNewRegistrationConfig{});
      break;
    case Event::DeletionAsked:
      co_await try_to_leave(request::DeleteRegistration{});
      break;
    case Event::PrivateUseChosen:
      // Nothing would end it where no policy names an organisation.
      if (is_attended_ && is_prescribed_) co_await try_to_leave(request::NewRegistration{});
      break;
    case Event::StartsWithoutKeychain:
      kill_daemon();
      if (!silent_keychain_) silent_keychain_.emplace();
      co_await start_daemon();
      break;
    case Event::PolicyOfLaterVersion:
      has_later_values_ = !has_later_values_;
      co_await bus::send_update(registration::PullNewRegistrationConfig{});
      break;
    case Event::ProfileMistyped:
      if (!full_disk_)
        co_await write_profile("<key>support_url</key><string>https://a.example?b&c</string>");
      device_->output->settings.refresh_mdm();
      break;
    case Event::ProfileReplaced:
      std::filesystem::remove(paths::mdm_path_override());
      co_await async::sleep(std::chrono::seconds(one_of(60)));
      if (!full_disk_) co_await write_profile();
      break;
    case Event::ConfigurationChosen:
      TestDevice::client_asks(request::SetMDMConfiguration{settings::Config(
                                  settings::NamedConfig{one_of(2) == 0 ? "work" : "client"})})
          .detach();
      break;
    case Event::SecretsOfLaterVersion:
      kill_daemon();
      if (!full_disk_ && !silent_keychain_) bring_secrets_of_later_version();
      co_await start_daemon();
      break;
    case Event::SignInRefused:
      co_await be_refused_after_start();
      break;
    case Event::SwitchPressed:
      EXPECT_TRUE(co_await device_->output->settings.update_user_prefs_with(
          settings_manager::set_always_on(one_of(2) == 0)));
      break;
    case Event::SecretsDamaged:
      co_await lose_secrets();
      break;
    case Event::ConfigOfLaterVersion:
      kill_daemon();
      if (!full_disk_) bring_config_of_later_version();
      co_await start_daemon();
      break;
  }
  using enum Event;
  has_ended_registration_ |=
      event == ProfileGone || event == ProfileReplaced || event == DeviceRemoved ||
      event == DeletionAsked || event == EnrolmentAsked || event == PrivateUseChosen ||
      event == ConfigurationChosen || event == SecretsOfLaterVersion || event == SecretsDamaged;
}

// The keychain has answered, but the daemon does not know that yet. Its user signs in and is
// refused, and then presses the switch.
Task<> World::be_refused_after_start() {
  kill_daemon();
  std::optional<SilentKeychain> silence;
  if (!silent_keychain_) silence.emplace();
  co_await start_daemon();
  silence.reset();
  refuses_next_sign_in_ = true;
  ask_for_enrolment();
  co_await async::sleep(300ms);
  co_await begin(Event::SwitchPressed);
}

// Nobody can delete the device any more but the organisation itself. Where the Mac enrols
// unattended, root has to end what it cannot read; a user signs in again.
Task<> World::lose_secrets() {
  const auto active = device_->active();
  if (!active || silent_keychain_) co_return;
  kill_daemon();
  devices_.erase(active->secrets.registration_id.to_text());
  damage_secrets();
  co_await start_daemon();
  if (!is_attended_)
    std::ignore = co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h);
}

// The request of a user who wants out of the organisation, or into none.
template <class R>
Task<> World::try_to_leave(R request) {
  // A silent keychain may have no registration.
  const bool may_be_loading =
      device_->state().is_loading() && !has_ended_registration_ && !devices_.empty();
  const bool is_bound = !may_leave_ && (device_->active() || may_be_loading);
  auto asked = TestDevice::client_asks(std::move(request));
  co_await settle();
  if (!is_bound) co_return std::move(asked).detach();
  EXPECT_TRUE(device_->active() || device_->state().is_loading()) << story_;
  EXPECT_NE((co_await asked.wait()).value(), "Success") << story_;
}

void World::ask_for_enrolment() const {
  if (is_attended_) {
    TestDevice::client_asks(signed_in_to(organization())).detach();
  } else {
    TestDevice::client_asks(request::NewRegistration{}).detach();
  }
}

// The firewall holds a device back while its registration is loading. That must become overdue,
// which opens it unless the policy locks the switch.
Task<> World::expect_way_on() {
  co_await async::sleep(6min);
  const auto state = device_->state();
  EXPECT_TRUE(!state.is_loading() || state.is_overdue()) << story_;
}

Task<> World::expect_registration(SharedRegistration before) {
  for (int i = 0; i < 10 && !device_->active(); ++i) co_await async::sleep(1min);
  const auto after = device_->active();
  EXPECT_TRUE(after && after->secrets.registration_id == before->secrets.registration_id) << story_;
}

Task<> World::lift_faults() {
  do_answers_go_wrong_ = is_api_down_ = is_edge_down_ = refuses_next_sign_in_ = false;
  full_disk_.reset();
  silent_keychain_.reset();
  for (Call& call : std::exchange(to_repeat_, {})) device_->calls.push_back(std::move(call));
  co_await write_profile();
  device_->output->settings.refresh_mdm();
}

Task<> World::expect_agreement() {
  requests_.clear();
  // Private use, begun while the profile was away, ends when that is back.
  const auto active = device_->active();
  const bool shall_connect =
      edge_accepts() && active->config.organization() == settings::Organization{organization()};
  co_await async::sleep(30s);
  EXPECT_TRUE(is_connected_ || !shall_connect) << story_;
  // The longest pause is that after futile enrolments.
  for (int i = 0; i < 13 * 60 && !is_connected_; ++i) {
    if (is_attended_ && !device_->active()) ask_for_enrolment();
    co_await async::sleep(1min);
  }
  EXPECT_TRUE(is_connected_) << story_;
  co_await async::sleep(2min);
  // The device may be reconnecting in this very second, to follow a change of the protocol.
  for (int i = 0; i < 5 && !is_connected_; ++i) co_await async::sleep(1s);
  EXPECT_TRUE(is_connected_) << story_;
  std::map<std::string, int> known;
  for (const auto& [id, device] : devices_) {
    const auto its = device.registration.config.organization();
    if (device.is_known_to_mac) ++known[its ? its->name : "private"];
  }
  EXPECT_EQ(known[organization()], 1) << story_;
  EXPECT_EQ(known["private"], 0) << story_;
  for (const auto& [organization, count] : known) EXPECT_LE(count, 1) << organization << story_;
  // Each attempt to enrol may leave one behind, and the pauses between attempts grow.
  EXPECT_LE(std::erase_if(devices_, [](const auto& one) { return !one.second.is_known_to_mac; }),
            5u)
      << story_;
  for (std::size_t i = 12; i < requests_.size(); ++i)
    EXPECT_GT(requests_[i] - requests_[i - 12], 1min) << story_;
}

Task<> World::walk() {
  co_await start_daemon();
  co_await async::sleep(10s);
  for (int episode = 0; episode < 10 && !testing::Test::HasFailure(); ++episode) {
    story_ += "\n ";
    has_ended_registration_ = false;
    auto before = device_->active();
    // One that waits for its successor may go at any time.
    if (before &&
        before->invalidated_by_settings(*device_->output->settings.configuration().value()))
      before.reset();
    for (int i = one_of(4); i >= 0; --i) {
      const int event = one_of(events);
      story_ += " " + std::to_string(event);
      co_await begin(Event(event));
      co_await async::sleep(std::chrono::milliseconds(one_of(20'000)));
    }
    if (one_of(4) == 0) {
      story_ += " lasts";
      co_await expect_way_on();
    }
    co_await lift_faults();
    if (before && !has_ended_registration_) co_await expect_registration(before);
    co_await expect_agreement();
  }
  kill_daemon();
}

ASYNC_TEST(ServiceWalk, AlwaysEndsWithOneDeviceThatIsConnected) {
  unsigned first = 1, last = 16;
  if (const char* chosen = std::getenv("SEEDS")) std::sscanf(chosen, "%u..%u", &first, &last);
  for (unsigned seed = first; seed <= last; ++seed) {
    SCOPED_TRACE(seed);
    World world(seed);
    co_await world.walk();
    if (testing::Test::HasFailure()) co_return;
  }
}

}  // namespace
}  // namespace actor_configuration

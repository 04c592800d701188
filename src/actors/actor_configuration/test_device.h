// For tests: the configuration actor, with the test in the place of the device API.
//
// Tests use it for orders of events and failures that the test bed cannot bring about. The usual
// course of things is told in src/testing/scenarios.

#pragma once

#include <gmock/gmock.h>

#include <deque>

#include "actor_configuration/configuration_actor.h"
#include "actor_configuration/state.h"
#include "actor_configuration/test_keychain.h"
#include "api_client/testing.h"
#include "api_endpoints/new_registration.h"
#include "api_endpoints/registration_upkeep.h"
#include "async/testing.h"
#include "bus/send.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "registration/messages.h"
#include "settings/global_configuration.h"
#include "text/base64.h"
#include "text/bytes.h"
#include "vayl_db/migrations.h"

namespace actor_configuration {

using namespace std::chrono_literals;
using api_endpoints::VaylRegistrationResponse;
using Call = api_client::FakeApi::Call;
using Fetch = api_endpoints::GetRegistrationConfigRequest;

inline registration::Registration registration_with(std::string organization) {
  registration::Registration made;
  auto keys = made.config.tunnel_key_data.generate_keypair().value();
  identifiers::AccountId account{uuid::Uuid::random()};
  made.secrets = {.registration_id = identifiers::ConsumerRegistrationId{uuid::Uuid::random()},
                  .api_token = {uuid::Uuid::random()},
                  .secret_key = keys.secret_key,
                  .public_key = keys.public_key,
                  .account_id = account};
  made.config.account = registration::VaylAccount::Free{account};
  if (!organization.empty()) {
    made.secrets.registration_id = identifiers::GuildRegistrationId{uuid::Uuid::random()};
    made.secrets.override_codes.emplace();
    made.config.account = registration::VaylAccount::Team{account, {}, organization};
    made.config.policy.emplace().organization = settings::Organization{organization};
  }
  made.config.registration_id = made.secrets.registration_id;
  made.config.own_public_key = keys.public_key;
  return made;
}

// Enrolled without a user, by the service_token below.
inline registration::Registration registration_by_token(std::string organization) {
  auto made = registration_with(std::move(organization));
  made.secrets.stored_auth_method = registration::ServiceToken{"id", secret::Text("secret")};
  return made;
}

// The device API's answer for a registration that has not changed, without a token.
inline VaylRegistrationResponse response_for(const registration::Registration& known) {
  VaylRegistrationResponse response{
      .id = known.secrets.registration_id.to_text(),
      .key = known.secrets.public_key.to_text(),
      .account = known.config.account,
      .policy = known.config.policy,
      .physical_device_id = known.config.registration_id.format_uuid(),
      .tunnel_key_data = known.config.tunnel_key_data};
  response.config.peers.emplace_back();
  return response;
}

inline void answer(Call call, VaylRegistrationResponse response) {
  call.reply.send({.result = api_endpoints::AnyAnswer::of(std::move(response))});
}

// The clock jumps only when every task waits, so after this the actor has done all that it can.
inline async::Sleep settle() { return async::Sleep(async::after(1ms)); }

// ---- Managed policies ----

inline const std::string service_token =
    "<key>auth_client_id</key><string>id</string>"
    "<key>auth_client_secret</key><string>secret</string>";

inline std::string configuration(const std::string& name, const std::string& organization,
                                 std::string more = "") {
  return "<dict><key>display_name</key><string>" + name +
         "</string><key>organization</key><string>" + organization + "</string>" + more + "</dict>";
}

inline Task<> offer(std::string configurations) {
  EXPECT_TRUE(co_await fs::async_::write(paths::mdm_path_override(),
                                         "<array>" + configurations + "</array>"));
}

// A policy of one configuration, without a choice.
inline Task<> prescribe(std::string organization, std::string more = "") {
  EXPECT_TRUE(co_await fs::async_::write(
      paths::mdm_path_override(),
      "<dict><key>organization</key><string>" + organization + "</string>" + more + "</dict>"));
}

inline request::SetMDMConfiguration switch_to(std::string name) {
  return {settings::Config(settings::NamedConfig{std::move(name)})};
}

struct TestDevice {
  // The next daemon on a Mac is given the root of the one before.
  explicit TestDevice(std::shared_ptr<platform::TemporaryRoot> mac = nullptr) : root(mac) {
    if (!root) {
      root = std::make_shared<platform::TemporaryRoot>();
      EXPECT_TRUE(paths::create_data_dir());
      EXPECT_TRUE(vayl_db::run_migrations(paths::vayl_db_path()));
    }
    bus.fake(
        [this](api_client::ApiActorCommand command) { calls.push_back({std::move(command)}); });
  }

  Task<> start() {
    output = (co_await init(&bus.bus(), std::move(sessions.receiver))).value();
    bus.start();
    co_await settle();
  }
  // With that registration in the store, and its first fetch answered.
  Task<> start_with(registration::Registration stored) {
    EXPECT_TRUE(co_await storage.write_active(stored));
    co_await start();
    answer(take<Fetch>(), response_for(stored));
    co_await settle();
  }

  // The number of requests of this type that wait for the device API's answer.
  template <class R>
  std::size_t waiting() const {
    return std::ranges::count(calls, R::name, [](auto& call) { return call.request.name(); });
  }
  template <class R>
  Call take() {
    auto found = std::ranges::find(calls, R::name, [](auto& call) { return call.request.name(); });
    if (found == calls.end()) throw std::runtime_error("nobody has sent " + std::string(R::name));
    Call call = std::move(*found);
    calls.erase(found);
    return call;
  }

  // Sends a client's request. The handle gives the name of its status.
  template <class R>
  static async::TaskHandle<std::string> client_asks(R asked) {
    return async::spawn("client", status_of(std::move(asked)));
  }
  template <class R>
  static Task<std::string> status_of(R asked) {
    auto response = (co_await bus::ask(ConfigRequest<R>{std::move(asked)}, 1h)).value();
    co_return std::string(response.template get_if<IpcStatus>()->variant_name());
  }

  registration::RegistrationState state() const { return output->registration.value(); }
  SharedRegistration active() const { return state().get_registration(); }

  std::shared_ptr<platform::TemporaryRoot> root;
  vayl_storage::RegistrationStorage storage;
  async::UnboundedChannel<users::UserSessionEvent> sessions =
      async::unbounded_channel<users::UserSessionEvent>();
  std::deque<Call> calls;
  std::optional<ConfigurationActorInitOutput> output;
  bus::TestBus bus;
};

template <class Phase>
bool is(const TestDevice& device) {
  return std::holds_alternative<Phase>(device.state());
}

inline bool is_missing(const TestDevice& device, registration::RegistrationMissingReason reason) {
  return is<registration::Missing>(device) &&
         std::get<registration::Missing>(device.state()).reason == reason;
}

inline Task<> freeze(bool frozen) {
  using enum machine::PackageUpdateState;
  co_await bus::send_update(registration::PackageUpdateStateChanged{frozen ? InProgress : Idle});
  co_await settle();
}

// ---- Enrolling ----

inline std::string part_of_token(std::string_view text) {
  return text::to_base64(text::bytes_of(text), text::Base64::url);
}

// The request of somebody who has signed in to that organisation.
inline request::GuildRegistration signed_in_to(const std::string& team) {
  return {secret::Text(part_of_token(R"({"alg":"RS256"})") + "." +
                       part_of_token(R"({"exp":99999999999,"nbf":1,"aud":["x"],"iss":"https://)" +
                                     team +
                                     R"(.access.example.com","account_id":)"
                                     R"("8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"})") +
                       ".signature")};
}

inline void accept(Call call, const registration::Registration& as,
                   bool with_the_key_that_was_sent = true) {
  api_endpoints::Attempt attempt;
  call.request.prepare_request_attempt(attempt).value();
  auto response = response_for(as);
  if (with_the_key_that_was_sent)
    response.key = attempt.new_registration->keys.public_key.to_text();
  call.reply.send({.result = api_endpoints::AnyAnswer::of(response),
                   .context = {.attempt_context = attempt.new_registration}});
}

// Answers the first half of an unattended enrolment, and gives the second.
inline Task<Call> sign_in(TestDevice* device) {
  device->take<api_endpoints::ServiceTokenRegistrationRequest>().reply.send(
      {api_endpoints::AnyAnswer::of(api_endpoints::ServiceTokenRegistrationResponse())});
  co_await settle();
  co_return device->take<api_endpoints::NewRegistrationRequest>();
}

}  // namespace actor_configuration

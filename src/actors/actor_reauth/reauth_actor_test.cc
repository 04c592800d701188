#include "actor_reauth/reauth_actor.h"

#include <gmock/gmock.h>

#include "actor_configuration/test_device.h"
#include "api_client/testing.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "settings/global_configuration.h"
#include "vayl_ipc/broadcast.h"

namespace actor_reauth {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::ElementsAre;
using testing::IsEmpty;
using vayl_ipc::IpcStatus;

registration::RegistrationState enrolled(bool has_entra) {
  auto made = actor_configuration::registration_with("acme");
  if (has_entra) made.config.entra_properties.emplace();
  return registration::Registered{std::make_shared<registration::Registration>(std::move(made))};
}

struct Daemon {
  explicit Daemon(bool has_entra = true) : registration(enrolled(has_entra)) {
    configuration.organization = settings::Organization{"acme"};
    configuration.enable_device_credential_authentication = true;
    bus.fake([this](vayl_ipc::BroadcastTransientUpdate message) {
      using vayl_ipc::update::RequestSsoToken;
      if (auto* asked = std::get_if<RequestSsoToken>(&message.update)) request_id = asked->id;
      broadcasts.push_back(message.update.to_text());
    });
    bus.fake(
        [this](api_client::ApiActorCommand command) { calls.push_back({std::move(command)}); });
    bus.fake([this](registration::ForceFetchRegistrationImmediate) { ++fetches; });
  }

  void start() {
    bus.add<ReauthActor>(async::watch(registration).receiver, async::watch(shared()).receiver);
    bus.start();
  }
  settings::SharedConfiguration shared() const {
    return std::make_shared<settings::GlobalConfiguration>(configuration);
  }

  Task<> authenticate(std::optional<std::string> team = "ACME", bool silently = true) {
    co_await bus::send_update(notifications::ReauthGFNotification{{team, "rule", silently}});
    co_await async::sleep(1ms);
  }
  Task<std::string> report(vayl_ipc::SsoTokenOutcome result) {
    auto id = uuid::Uuid::from_text(request_id).value();
    auto answer = co_await bus::ask(ReportSsoToken{{{id, std::move(result)}}});
    co_await async::sleep(1ms);
    co_return std::string(answer.value().get_if<IpcStatus>()->variant_name());
  }
  std::vector<std::string> take() { return std::exchange(broadcasts, {}); }

  settings::GlobalConfiguration configuration;
  registration::RegistrationState registration;
  std::string request_id;
  std::vector<std::string> broadcasts;
  std::deque<api_client::FakeApi::Call> calls;
  int fetches = 0;
  bus::TestBus bus;
};

constexpr const char* prompt = "Re-authentication required";
vayl_ipc::SsoTokens tokens() { return {secret::Text("id"), secret::Text("access")}; }

ASYNC_TEST(Reauth, IsForTheOwnOrganisationOnly) {
  Daemon daemon(false);
  daemon.start();
  co_await daemon.authenticate("globex");
  co_await daemon.authenticate(std::nullopt);
  EXPECT_THAT(daemon.take(), IsEmpty());
  co_await daemon.authenticate();
  EXPECT_THAT(daemon.take(), ElementsAre(prompt));  // there is no identity provider
}

ASYNC_TEST(Reauth, PrefersTheServiceToken) {
  Daemon daemon;
  daemon.configuration.auth_client_id = "client";
  daemon.configuration.auth_client_secret = secret::Text("secret");
  daemon.start();
  co_await daemon.authenticate("acme", false);
  CO_ASSERT(daemon.calls.size() == 1);
  EXPECT_TRUE(daemon.calls[0].request.as<api_endpoints::ExecuteAccessReauthRequest>());
  daemon.calls[0].fail(api_request::Timeout{});
  co_await async::sleep(2min);
  EXPECT_THAT(daemon.take(), IsEmpty());

  // Nobody else would try again, and the service asks only once.
  for (std::size_t attempts = 2; attempts < 10; ++attempts) {
    CO_ASSERT(daemon.calls.size() == attempts);
    daemon.calls.back().fail(api_request::Timeout{});
    co_await async::sleep(2h);
  }
  daemon.calls.back().answer("null");
  co_await async::sleep(24h);
  EXPECT_EQ(daemon.calls.size(), 10u);
}

ASYNC_TEST(Reauth, SubmitsTheTokensThatTheGuiGets) {
  Daemon daemon;
  daemon.start();
  co_await daemon.authenticate();
  co_await daemon.authenticate();  // one at a time
  EXPECT_THAT(daemon.take(), testing::SizeIs(1));
  EXPECT_EQ(co_await daemon.report(tokens()), "Success");
  EXPECT_EQ(co_await daemon.report(tokens()), "NotFound");
  CO_ASSERT(daemon.calls.size() == 1);
  daemon.calls[0].answer("null");
  co_await async::sleep(1ms);
  EXPECT_EQ(daemon.fetches, 1);
  EXPECT_THAT(daemon.take(), IsEmpty());

  // Whatever goes wrong after the GUI was asked ends with the user.
  co_await daemon.authenticate();
  EXPECT_EQ(co_await daemon.report(tokens()), "Success");
  daemon.calls.at(1).fail(api_request::Timeout{});
  co_await async::sleep(1ms);
  EXPECT_EQ(daemon.take().back(), prompt);
  co_await daemon.authenticate();
  EXPECT_EQ(co_await daemon.report(vayl_ipc::SsoTokenFailure{}), "Success");
  EXPECT_EQ(daemon.take().back(), prompt);
  co_await daemon.authenticate();
  EXPECT_THAT(daemon.take(), testing::SizeIs(1));
  co_await async::sleep(90s);
  EXPECT_THAT(daemon.take(), ElementsAre(prompt));
  EXPECT_EQ(co_await daemon.report(tokens()), "NotFound");
  co_await daemon.authenticate();
  co_await daemon.authenticate("acme", false);
  EXPECT_THAT(daemon.take(), ElementsAre(testing::_, prompt));
}

ASYNC_TEST(Reauth, NoLongerAsksTheUserWhenTheDeviceHasSignedInByItself) {
  Daemon daemon;
  daemon.start();
  co_await daemon.authenticate();
  EXPECT_EQ(co_await daemon.report(vayl_ipc::SsoTokenFailure{}), "Success");
  EXPECT_EQ(daemon.take().back(), prompt);
  co_await daemon.authenticate();
  EXPECT_EQ(co_await daemon.report(tokens()), "Success");
  daemon.take();
  CO_ASSERT(daemon.calls.size() == 1);
  daemon.calls[0].answer("null");
  co_await async::sleep(1ms);
  EXPECT_THAT(
      daemon.take(),
      ElementsAre(vayl_ipc::TransientUpdate(vayl_ipc::update::GuildReauthComplete()).to_text()));
}

ASYNC_TEST(Reauth, IsForgottenWhenThePolicyNoLongerAllowsIt) {
  Daemon daemon;
  daemon.start();
  co_await daemon.authenticate();
  daemon.configuration.enable_device_credential_authentication = false;
  co_await bus::send_update(settings_manager::SettingsChanged{daemon.shared()});
  EXPECT_EQ(co_await daemon.report(tokens()), "NotFound");
  co_await async::sleep(2min);
  EXPECT_THAT(daemon.take(), testing::SizeIs(1));
  auto started = co_await bus::ask(StartSsoToken{});
  EXPECT_EQ(started.value().get_if<IpcStatus>()->variant_name(), "SsoNotConfigured");
}

ASYNC_TEST(Reauth, CallsNoDeviceUnregisteredWhoseRegistrationIsLoading) {
  Daemon daemon;
  daemon.registration = registration::Missing{registration::DaemonStartup(), true};
  daemon.start();
  auto started = co_await bus::ask(StartSsoToken{});
  EXPECT_EQ(started.value().get_if<IpcStatus>()->variant_name(), "StorageError");
}

}  // namespace
}  // namespace actor_reauth

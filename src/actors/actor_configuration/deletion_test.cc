#include "actor_configuration/deletion.h"

#include "actor_configuration/test_device.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;
using Reason = RegistrationInvalidatedReason;

ASYNC_TEST(Enrolment, CannotBeLeftWhereThePolicyForbidsIt) {
  TestDevice device;
  auto stored = registration_with("acme");
  stored.config.policy->allowed_to_leave = false;
  co_await device.start_with(stored);
  EXPECT_EQ(co_await device.status_of(request::DeleteRegistration{}), "NotAuthorized");
  EXPECT_EQ(co_await device.status_of(request::DeleteAllRegistrations{}), "NotAuthorized");
  EXPECT_EQ(co_await device.status_of(request::ResetSettings{}), "NotAuthorized");
  EXPECT_TRUE(device.active());

  // Root may, also when the service is silent.
  auto began = async::now();
  auto deleted = co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h);
  EXPECT_TRUE(deleted.value().is_success());
  EXPECT_EQ(async::now() - began, 5s);
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::ManualDeletion}));
}

// The device would stay with its organisation when the client has gone.
ASYNC_TEST(Enrolment, DoesNotFollowTheDeletionByWhoeverRemovesTheClient) {
  for (bool is_removed : {false, true}) {
    TestDevice device;
    co_await prescribe("acme", service_token);
    co_await device.start_with(registration_by_token("acme"));
    if (is_removed) {
      EXPECT_TRUE(co_await bus::ask(ConfigRequest<request::RetireDevice>{{}, false}, 1h));
    } else {
      EXPECT_TRUE(co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h));
    }
    co_await async::sleep(1min);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), is_removed ? 0u : 1u);
  }
}

// The API actor refuses all requests while an update is being installed.
ASYNC_TEST(Enrolment, IsDeletedAtTheServiceAlsoWhenTheRemovalMeetsAnUpdate) {
  TestDevice device;
  auto told = device.bus.listen<PackageUpdateStateChanged>();
  co_await device.start_with(registration_with("acme"));
  co_await freeze(true);
  EXPECT_EQ((co_await told.receive())->state, machine::PackageUpdateState::InProgress);
  EXPECT_TRUE(co_await bus::ask(ConfigRequest<request::RetireDevice>{{}, false}, 1h));
  EXPECT_EQ((co_await told.receive())->state, machine::PackageUpdateState::Idle);
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
}

// Whoever removes the client is told that the device stays with its organisation.
ASYNC_TEST(Enrolment, IsKnownToStayWhenTheServiceDoesNotHearOfTheRemoval) {
  for (bool is_heard : {true, false}) {
    TestDevice device;
    co_await device.start_with(registration_with("acme"));
    auto removal = device.client_asks(request::RetireDevice{});
    co_await settle();
    auto deletion = device.take<DeleteRegistrationRequest>();
    if (is_heard) deletion.answer("null");
    EXPECT_EQ(co_await removal.wait(), is_heard ? "Success" : "Timeout");
  }
}

// The request of the first deletion goes on, but would end with the daemon.
ASYNC_TEST(Enrolment, ThatWasDeletedWithoutANetworkIsToldOfWhenTheClientIsRemoved) {
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  EXPECT_EQ(co_await device.client_asks(request::DeleteRegistration{}).wait(), "Success");
  device.calls.clear();
  auto removal = device.client_asks(request::RetireDevice{});
  co_await settle();
  device.take<DeleteRegistrationRequest>().answer("null");
  EXPECT_EQ(co_await removal.wait(), "Success");
}

// The service would count a device for ever that its user has deleted without a network.
ASYNC_TEST(StartUp, RepeatsADeletionUntilTheServiceHasAnswered) {
  std::shared_ptr<platform::TemporaryRoot> mac;
  const auto stored = registration_with("acme");
  {
    TestDevice device;
    mac = device.root;
    co_await device.start_with(stored);
    auto deleted = device.client_asks(request::DeleteRegistration{});
    EXPECT_EQ(co_await deleted.wait(), "Success");
  }
  for (const std::size_t expected : {1, 0}) {
    TestDevice device(mac);
    co_await device.start();
    CO_ASSERT(device.waiting<DeleteRegistrationRequest>() == expected);
    if (expected == 0) co_return;
    // Nobody has logged in, so the request lacks its hardware key.
    device.take<DeleteRegistrationRequest>().fail(api_request::ApiClientError{"corrupt key"});
    co_await async::sleep(20min);
    // A proxy that blocks the service.
    device.take<DeleteRegistrationRequest>().fail(api_request::ApiError{403, {}});
    co_await async::sleep(20min);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
    co_await async::sleep(20min);
    auto repeated = device.take<DeleteRegistrationRequest>();
    EXPECT_EQ(std::get<api_session::AnySessionContext>(repeated.request.session_ctx()).api_token,
              stored.secrets.api_token);
    repeated.reply.send({AnyAnswer::of(Done())});
    co_await settle();
  }
}

// The daemon may end at any moment, and its successor finds only what is stored.
ASYNC_TEST(Deletion, IsNotedBeforeTheRegistrationIsGone) {
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  auto state = device.output->registration;
  std::ignore = state.latest();
  auto deleted = device.client_asks(request::DeleteRegistration{});
  CO_ASSERT(co_await state.changed());
  EXPECT_TRUE(is<Missing>(device));
  EXPECT_EQ((co_await device.storage.list_deletions()).size(), 1u);
  EXPECT_EQ(co_await deleted.wait(), "Success");
}

}  // namespace
}  // namespace actor_configuration

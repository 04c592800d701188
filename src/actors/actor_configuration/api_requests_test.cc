/*
 * Checks that answers which arrive after the service has revoked their registration change
 * nothing: the device stays without a registration, and the posture rules in the late answer are
 * not taken up.
 */
#include "actor_configuration/api_requests.h"

#include "actor_configuration/test_device.h"
#include "api_endpoints/posture.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;
using Reason = RegistrationInvalidatedReason;

// Handlers of answers rely on a registration, so none may run once that has gone.
ASYNC_TEST(Answers, ThatOutliveTheirRegistrationReachNoHandler) {
  TestDevice device;
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  co_await bus::send(
      DetectedInvalidatedRegistration{stored.config.registration_id, Reason::Revoked});
  // Lets the revocation run its course first, so that both answers below come too late.
  co_await settle();
  answer(device.take<PatchRegistrationRequest>(), response_for(stored));
  device.take<GetPostureRulesRequest>().reply.send({AnyAnswer::of(
      GetPostureRulesRequest::Answer{{.ty = device_posture::rule::DomainJoined{}}})});
  co_await settle();
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::Revoked}));
  auto posture =
      co_await bus::ask(ConfigRequest<request::GetDevicePosture>{{vayl_ipc::OutputFormat::Json}});
  // The late answer named one rule, so an empty list shows that its handler never ran.
  EXPECT_EQ(*posture.value().get_if<std::string>(), "[]");
}

}  // namespace
}  // namespace actor_configuration

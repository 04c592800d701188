// Devices that the service has still to delete when this Mac has given up their registrations.

#include "actor_configuration/test_device.h"

namespace actor_configuration {
namespace {

using api_endpoints::DeleteRegistrationRequest;

// The client says "Success", so nobody would look after the device again.
ASYNC_TEST(DeviceDeletions, ByAUserAreRequestedUntilTheServiceAnswers) {
  // Deleting one registration and deleting all of them must keep asking in the same way, so both
  // go through the same steps.
  for (bool all : {false, true}) {
    TestDevice device;
    co_await device.start_with(registration_with("acme"));
    auto deleted = all ? device.client_asks(request::DeleteAllRegistrations{})
                       : device.client_asks(request::DeleteRegistration{});
    co_await settle();
    device.take<DeleteRegistrationRequest>().fail(api_request::ApiError{403, {}});  // of a proxy
    EXPECT_EQ(co_await deleted.wait(), "Success");
    // Nothing prompts the repetition; the pause after the first failure has to run out within
    // these 20 minutes. The pause after the second failure may be longer, hence 40 minutes below.
    co_await async::sleep(20min);
    device.take<DeleteRegistrationRequest>().fail(api_request::ApiClientError{"corrupt key"});
    co_await async::sleep(40min);
    device.take<DeleteRegistrationRequest>().answer("null");
    // Two days far exceed both waits above, so a deletion that was still pending would have been
    // requested again by then.
    co_await async::sleep(48h);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
  }
}

ASYNC_TEST(DeviceDeletions, EndWithAnAnswerForWhichTheClientDidNotWait) {
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  EXPECT_EQ(co_await device.client_asks(request::DeleteRegistration{}).wait(), "Success");
  EXPECT_EQ((co_await device.storage.list_deletions()).size(), 1u);
  device.take<DeleteRegistrationRequest>().answer("null");
  // The note goes once the answer has been handled, not when it arrives, so the handler must run
  // before the list is read.
  co_await settle();
  EXPECT_TRUE((co_await device.storage.list_deletions()).empty());
}

ASYNC_TEST(DeviceDeletions, OfAConnectorAreNotedBeforeTheirDelay) {
  TestDevice device;
  auto stored = registration_with("acme");
  stored.config.connector_config.emplace();
  CO_ASSERT(co_await device.storage.write_active(stored));
  co_await device.start();
  const auto began = async::now();
  auto deleted = device.client_asks(request::DeleteRegistration{});
  co_await async::sleep(5s);
  EXPECT_EQ((co_await device.storage.list_deletions()).size(), 1u);
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
  // Seven seconds have passed now, so the request went out between the fifth and the seventh. It
  // stays unanswered, and the client still gets its "Success" at 11 s.
  co_await async::sleep(2s);
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
  EXPECT_EQ(co_await deleted.wait(), "Success");
  EXPECT_EQ(async::now() - began, 11s);
}

}  // namespace
}  // namespace actor_configuration

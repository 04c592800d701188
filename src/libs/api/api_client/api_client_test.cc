/*
 * Checks the client against a fake API actor on a test bus: answers that arrive out of order, a
 * timeout, and a missing bus.
 */
#include "api_client/api_client.h"

#include "api_client/testing.h"
#include "api_endpoints/hostnames.h"
#include "async/testing.h"

namespace api_client {
namespace {

using namespace std::chrono_literals;
using api_endpoints::CreateDeviceHostnameRequest;
using Created = ApiClientResponse<CreateDeviceHostnameRequest>;

constexpr auto created =
    R"({"id": "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77", "hostname": "b.mesh", "canonical": true})";

ASYNC_TEST(ApiClient, SendsInOrderAndCallsHandlersAsAnswersCome) {
  bus::TestBus bus;
  FakeApi api(bus);
  bus.start();

  ApiClient client;
  std::vector<std::string> handled;
  for (std::string name : {"a", "b"}) {
    client.spawn(CreateDeviceHostnameRequest{.hostname = name}, [&](Created response) {
      handled.push_back(
          response.request->hostname + ": " +
          (response.result ? response.result->hostname : response.result.error().to_text()));
    });
  }
  // Held in an optional so that the test can drop it later. Meanwhile "b" is answered, so its
  // handler runs first although "a" was sent first.
  std::optional first = co_await api.next();
  (co_await api.next()).answer(created);
  co_await async::select(client.next());
  // Drops the unanswered reply, which ends the wait for "a" with a closed channel.
  first.reset();
  co_await async::select(client.next());

  EXPECT_EQ(handled, (std::vector<std::string>{"b: b.mesh",
                                               "a: API response receiver error: channel closed"}));
  EXPECT_TRUE(client.empty());
}

ASYNC_TEST(ApiClient, StopsWaitingWhenItsTimeIsUp) {
  bus::TestBus bus;
  FakeApi api(bus);
  bus.start();
  // The fake actor never takes this command, so only the timeout can end the wait.
  auto response = co_await spawn_and_wait(CreateDeviceHostnameRequest(), 7s);
  EXPECT_EQ(response.result.error(), api_request::ApiRequestError(api_request::ChannelTimeout{7s}));
}

ASYNC_TEST(ApiClient, FailsAtOnceWithoutABus) {
  // No timeout is given: the dropped reply alone has to end the wait.
  auto response = co_await spawn_and_wait(CreateDeviceHostnameRequest());
  EXPECT_EQ(response.result.error(), api_request::ApiRequestError(api_request::ChannelClosed()));
}

}  // namespace
}  // namespace api_client

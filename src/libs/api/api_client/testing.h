// A stand-in for the API actor, in tests of those who make requests.
//
//   api_client::FakeApi api(bus);   // before bus.start()
//   ...
//   auto call = co_await api.next();
//   EXPECT_EQ(call.request.as<SetVirtualNetworksRequest>()->vnet_id, office);
//   call.answer("{}");

#pragma once

#include "api_client/messages.h"
#include "bus/testing.h"

namespace api_client {

class FakeApi {
 public:
  // Dropping it unanswered closes the channel.
  struct Call : ApiActorCommand {
    // `result` is JSON as the API would send it, and must fit the kind.
    void answer(std::string_view result) {
      api_endpoints::Attempt attempt;
      request.prepare_request_attempt(attempt).value();
      reply.send({.result = request.read_answer(json::Value::parse(result).value()).value(),
                  .context = {.request_id = uuid::Uuid::random(),
                              .session_ctx = request.session_ctx(),
                              .attempt_context = attempt.new_registration}});
    }
    void fail(api_request::ApiRequestError error) {
      reply.send({.result = std::unexpected(std::move(error)),
                  .context = {.session_ctx = request.session_ctx()}});
    }
  };

  explicit FakeApi(bus::TestBus& bus) : commands_(bus.listen<ApiActorCommand>()) {}

  async::Task<Call> next() { co_return Call{(co_await commands_.receive()).value()}; }

 private:
  async::Receiver<ApiActorCommand> commands_;
};

}  // namespace api_client

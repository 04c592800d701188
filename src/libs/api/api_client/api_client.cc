/*
 * Carries requests to the API actor over the bus and brings each answer back through a one-shot
 * channel. `ApiClient` has one waiting task per request and finds the handler by the id of that
 * task once it ends.
 */
#include "api_client/api_client.h"

#include "bus/send.h"
#include "events/log.h"

namespace api_client {
namespace {

using api_endpoints::ApiRequest;

async::Task<ApiActorResponse> wait_for(async::OneshotReceiver<ApiActorResponse> answer,
                                       async::Duration timeout) {
  auto response = co_await async::timeout(timeout, answer.receive());
  // The outer level is empty when time ran out, the inner one when the reply was dropped.
  if (!response) co_return ApiActorResponse{std::unexpected(api_request::ChannelTimeout{timeout})};
  if (!*response) co_return ApiActorResponse{std::unexpected(api_request::ChannelClosed())};
  co_return std::move(**response);
}

async::Task<ApiActorResponse> send_and_wait(ApiRequest request, async::Duration timeout) {
  auto [reply, answer] = async::oneshot<ApiActorResponse>();
  // A command that the bus does not take is dropped with its reply, which ends the wait.
  co_await bus::send(ApiActorCommand{std::move(request), std::move(reply)});
  co_return co_await wait_for(std::move(answer), timeout);
}

}  // namespace

async::Task<ApiActorResponse> detail::exchange(ApiRequest request, async::Duration timeout) {
  auto [reply, answer] = async::oneshot<ApiActorResponse>();
  // Not a coroutine, so the attempt happens during the call itself. The command gets a copy,
  // because a full bus means sending the request again with a new channel.
  if (bus::try_send(ApiActorCommand{request, std::move(reply)}) == async::TrySend::full)
    return send_and_wait(std::move(request), timeout);
  return wait_for(std::move(answer), timeout);
}

void ApiClient::add(ApiRequest request, Handler handler) {
  auto wait = detail::exchange(std::move(request), async::Duration::max());
  handlers_.emplace(waits_.spawn("wait for the device API", std::move(wait)), std::move(handler));
}

async::Task<> ApiClient::dispatch(Ended ended) {
  // Taken out before the call, so the handler may spawn further requests, and `empty()` no longer
  // counts this one.
  Handler handler = std::move(handlers_.extract(ended.id).mapped());
  if (!ended.outcome) {
    LOG_ERROR("API task failed to complete").with("e", ended.outcome.error());
    ended.outcome = ApiActorResponse{std::unexpected(api_request::TaskFailed())};
  }
  if (auto rest = handler(std::move(*ended.outcome))) co_await std::move(*rest);
}

}  // namespace api_client

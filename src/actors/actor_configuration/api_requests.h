#pragma once

#include "actor_configuration/state_request.h"
#include "api_client/api_client.h"

namespace actor_configuration {

template <class R>
using Answered = api_client::ApiClientResponse<R>;

// The actor's requests to the device API. The answer to one, or its failure, goes to a handler on
// the actor's task, unless it is about a registration that is no longer in force. What the handler
// returns is for the client that waits, if one does.
//
//   api_.spawn(request, [this](auto answered) { return on_fetched(std::move(answered)); });
//
// A handler that takes the Responder too answers the client itself, perhaps later.
class ApiRequests {
 public:
  explicit ApiRequests(const State& state) : state_(state) {}

  // Sends a request on behalf of a client, who is told the outcome.
  template <class R, class F>
  StateRequestOutcome call(R request, F handler) {
    return StateRequestOutcome([this, request = std::move(request),
                                handler = std::move(handler)](Responder respond) mutable {
      add(std::move(request), std::move(handler), std::move(respond));
    });
  }

  template <class R, class F>
  void spawn(R request, F handler) {
    add(std::move(request), std::move(handler), nullptr);
  }

  // Sends a request whose outcome changes nothing.
  template <class R>
  void spawn(R request) {
    spawn(std::move(request), [](const Answered<R>&) { return ready(IpcStatus::Success); });
  }

  // Requests wait for this. The API actor withholds the answers for a registration that it has not
  // heard of, so the loop calls it only when it has published all changes.
  void send_all();

  auto next() { return client_.next(); }

 private:
  template <class R, class F>
  void add(R request, F handler, Responder respond) {
    auto on_answer = [this, handler = std::move(handler),
                      respond = std::move(respond)](Answered<R> answered) mutable {
      const auto* failure = answered.result ? nullptr : &answered.result.error();
      auto refusal = screen(R::name, answered.request->traits(), answered.request_id, failure);
      if constexpr (std::is_invocable_v<F&, Answered<R>, Responder>) {
        return refusal ? finish(ready(*refusal), std::move(respond))
                       : handler(std::move(answered), std::move(respond));
      } else {
        return finish(refusal ? ready(*refusal) : handler(std::move(answered)), std::move(respond));
      }
    };
    unsent_.emplace_back(
        [this, request = std::move(request), on_answer = std::move(on_answer)]() mutable {
          client_.spawn(std::move(request), std::move(on_answer));
        });
  }

  // The client's answer when the handler does not get the response.
  std::optional<IpcStatus> screen(std::string_view name, const api_endpoints::RequestTraits& traits,
                                  const uuid::Uuid& request_id,
                                  const api_request::ApiRequestError* failure) const;
  static Task<IpcResponse> ready(IpcResponse response);
  static Task<> finish(Task<IpcResponse> handling, Responder respond);

  const State& state_;
  std::vector<std::move_only_function<void()>> unsent_;
  api_client::ApiClient client_;
};

// Whether a newer request of its kind replaced this one, or all were aborted for an update.
bool is_cancelled(const api_request::ApiRequestError& error);
// Why the service no longer accepts the registration, if that is the failure.
std::optional<registration::RegistrationInvalidatedReason> invalidation_in(
    const api_request::ApiRequestError& error);

}  // namespace actor_configuration

// How actors make requests to the device API. The API actor sends and repeats them; a request that
// it has cannot be withdrawn.

#pragma once

#include <functional>
#include <map>

#include "api_client/messages.h"
#include "async/select.h"
#include "async/task_set.h"
#include "async/time.h"

namespace api_client {

template <class R>
struct ApiClientResponse : ResponseContext {
  std::shared_ptr<const R> request;
  std::expected<typename R::Answer, api_request::ApiRequestError> result;
};

namespace detail {

// Hands the request to the bus at once if that has room, so that requests keep their order.
async::Task<ApiActorResponse> exchange(api_endpoints::ApiRequest request, async::Duration timeout);

template <class R>
ApiClientResponse<R> typed(const api_endpoints::ApiRequest& request, ApiActorResponse response) {
  ApiClientResponse<R> answered{std::move(response.context), request.as<R>(),
                                std::unexpected(api_request::InfallibleError())};
  if (!response.result) {
    answered.result = std::unexpected(std::move(response.result.error()));
  } else if (auto* answer = response.result->template as<typename R::Answer>()) {
    answered.result = std::move(*answer);
  }
  return answered;
}

}  // namespace detail

// Sends a request and waits for its answer.
//
//   auto response = co_await spawn_and_wait(GetAccessTokenRequest{Standard(), session}, 10s);
//   auto token = CO_TRY(std::move(response.result)).token;
template <api_endpoints::RequestKind R>
async::Task<ApiClientResponse<R>> spawn_and_wait(R request,
                                                 async::Duration timeout = async::Duration::max()) {
  const api_endpoints::ApiRequest shared(std::move(request));
  co_return detail::typed<R>(shared, co_await detail::exchange(shared, timeout));
}

// The running requests of one actor, whose loop does not wait for them. Each has a handler, which
// that loop calls once, and which may hold the reply to whoever asked the actor:
//
//   api_.spawn(RotateKeysRequest{...}, [this, reply = std::move(reply)](auto response) mutable {
//     return on_keys_rotated(std::move(response), std::move(reply));   // void, or a Task<>
//   });
//
//   co_await select(inbox.next(), api_.next());
//
// Handlers that still wait are dropped with this.
class ApiClient {
 public:
  template <api_endpoints::RequestKind R, class F>
  void spawn(R request, F handler) {
    const api_endpoints::ApiRequest shared(std::move(request));
    add(shared, [shared, handler = std::move(handler)](ApiActorResponse response) mutable -> Rest {
      auto answered = detail::typed<R>(shared, std::move(response));
      if constexpr (std::is_void_v<std::invoke_result_t<F&, ApiClientResponse<R>>>) {
        handler(std::move(answered));
        return std::nullopt;
      } else {
        return handler(std::move(answered));
      }
    });
  }

  // The arm of a select that takes the next answer, in the order in which they come, and calls its
  // handler.
  auto next() {
    return async::on(waits_.next(), [this](Ended ended) { return dispatch(std::move(ended)); });
  }

  bool empty() const { return handlers_.empty(); }

 private:
  using Rest = std::optional<async::Task<>>;
  using Handler = std::move_only_function<Rest(ApiActorResponse)>;
  using Ended = async::TaskSet<ApiActorResponse>::Ended;

  void add(api_endpoints::ApiRequest request, Handler handler);
  async::Task<> dispatch(Ended ended);

  std::map<std::uint64_t, Handler> handlers_;  // by the id of the task that waits for the answer
  async::TaskSet<ApiActorResponse> waits_;
};

}  // namespace api_client

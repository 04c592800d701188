// Sending over the bus of this process, from any task.
//
//   co_await bus::send_update(NetworkInfoChanged{info});
//   co_await bus::send(ForceFetchRegistration{});
//   auto info = co_await bus::ask(GetNetworkInfo{});   // std::expected<NetworkInfo, RequestError>
//
// Messages of one task arrive in the order of sending. A sender waits while the bus holds 1000 of
// the same sort; what is sent before the bus runs is kept until it does. A message that no actor
// handles is dropped. Where there is no bus, or none any more, nothing is sent.

#pragma once

#include <expected>
#include <string>

#include "async/channel.h"
#include "bus/message.h"

namespace bus {

struct RequestError {
  enum class Kind {
    RequestTimedOut,  // no answer in time, or there will be none: no actor, or it dropped the reply
    RecvChannelClosed,  // there is no bus
    Other,              // the actor answered with `failure`
  };
  Kind kind;
  std::optional<error::Error> failure = std::nullopt;

  std::string to_text() const;
  const error::Error* cause() const { return failure ? &*failure : nullptr; }
};

template <Request M>
using Answered = std::expected<typename M::Answer, RequestError>;

inline constexpr async::Duration default_timeout = std::chrono::seconds(1);
inline constexpr async::Duration no_timeout = async::Duration::max();

namespace detail {
async::Task<bool> send(Message message);
async::TrySend try_send(Message message);
async::Task<std::expected<std::shared_ptr<void>, RequestError>> ask(Message message,
                                                                    async::Duration timeout);
}  // namespace detail

// Completes when the bus has the message; with false when there is no bus.
template <Update M>
async::Task<bool> send_update(M update) {
  return detail::send(detail::wrap(std::move(update)));
}
template <Command M>
async::Task<bool> send(M command) {
  return detail::send(detail::wrap(std::move(command)));
}

// For those who cannot wait.
template <Command M>
async::TrySend try_send(M command) {
  return detail::try_send(detail::wrap(std::move(command)));
}

// The time counts from when the bus has the request. The actor handles it also when nobody waits
// for the answer any more.
template <Request M>
async::Task<Answered<M>> ask(M request, async::Duration timeout = default_timeout) {
  auto answer = co_await detail::ask(detail::wrap(std::move(request)), timeout);
  if (!answer) co_return std::unexpected(std::move(answer.error()));
  if constexpr (std::is_void_v<typename M::Answer>) {
    co_return Answered<M>();
  } else {
    co_return Answered<M>(std::move(*static_cast<typename M::Answer*>(answer->get())));
  }
}

}  // namespace bus

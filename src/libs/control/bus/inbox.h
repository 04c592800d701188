#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "async/channel.h"
#include "async/select.h"
#include "bus/message.h"
#include "bus/reply.h"

namespace bus {

namespace detail {

// The task that a handler has returned, if the loop must wait for one.
using Rest = std::optional<async::Task<>>;

template <class R>
concept IsTask = async::detail::Awaited<R>::is_task;

template <class R, class First, class... Others>
std::remove_cvref_t<First> first_parameter(std::function<R(First, Others...)>);

// The message that a function handles.
template <class F>
using Handled = decltype(first_parameter(std::function(std::declval<F>())));

template <class F, class... Arguments>
Rest call(F& function, Arguments&&... arguments) {
  if constexpr (IsTask<std::invoke_result_t<F&, Arguments...>>) {
    return function(std::forward<Arguments>(arguments)...);
  } else {
    static_assert(std::is_void_v<std::invoke_result_t<F&, Arguments...>>,
                  "nobody would get what this handler returns");
    function(std::forward<Arguments>(arguments)...);
    return std::nullopt;
  }
}

template <Request M, class F>
Rest answer(F& function, M request, Reply<M> reply) {
  if constexpr (std::invocable<F&, M, Reply<M>>) {
    return call(function, std::move(request), std::move(reply));
  } else if constexpr (IsTask<std::invoke_result_t<F&, M>>) {
    return std::move(reply).send_result_of(function(std::move(request)));
  } else if constexpr (std::is_void_v<std::invoke_result_t<F&, M>>) {
    static_assert(std::is_void_v<typename M::Answer>, "this handler does not answer");
    function(std::move(request));
    reply.send({});
    return std::nullopt;
  } else {
    reply.send(function(std::move(request)));
    return std::nullopt;
  }
}

}  // namespace detail

// An actor's queue, and the table of its handlers. The first parameter of a handler says which
// message it takes, by value or by constant reference:
//
//   void on_settings_changed(const SettingsChanged& update);        // an update or a command
//   NetworkInfo on_get_network_info(GetNetworkInfo);                // a request, answered at once;
//   error::Result<NetworkInfo> on_get_network_info(GetNetworkInfo); //   with a failure, perhaps
//   void on_rotate_keys(RotateKeys, bus::Reply<RotateKeys> reply);  //   or later
//
// Each may return a Task of the same instead; the loop then takes nothing else until that has
// ended. The queue has no limit, so a slow actor holds up nobody but those who ask it.
class Inbox {
 public:
  Inbox() : Inbox(async::unbounded_channel<detail::Message>()) {}
  Inbox(const Inbox&) = delete;
  ~Inbox();

  // Only while the actor is constructed: then the bus reads which updates it wants. An update may
  // have several handlers, which are called in the order in which they were added.
  template <class F>
  void handle(F function) {
    using M = detail::Handled<F>;
    add(M::kind, typeid(M), [function = std::move(function)](detail::Message& message) mutable {
      M& payload = *static_cast<M*>(message.payload.get());
      if constexpr (Update<M>) {
        return detail::call(function, std::as_const(payload));
      } else if constexpr (Command<M>) {
        return detail::call(function, std::move(payload));
      } else {
        return detail::answer(function, std::move(payload), Reply<M>(std::move(*message.reply)));
      }
    });
  }
  template <class Object, class Method, class R, class... Parameters>
  void handle(Object* object, R (Method::*method)(Parameters...)) {
    handle([=](Parameters... arguments) -> R {
      return (object->*method)(std::forward<Parameters>(arguments)...);
    });
  }
  template <class Object, class Method, class R, class... Parameters>
  void handle(Object* object, R (Method::*method)(Parameters...) const) {
    handle([=](Parameters... arguments) -> R {
      return (object->*method)(std::forward<Parameters>(arguments)...);
    });
  }

  // The arm of a select that takes the next message and calls its handlers.
  auto next() {
    return async::on(queue_.receive(), [this](std::optional<detail::Message> message) {
      return dispatch(std::move(message));
    });
  }

  // False when the actor shall end: the bus shuts down, and next() has taken all that came before.
  bool is_open() const { return is_open_; }

 private:
  friend class Actor;
  friend class Bus;

  struct Handler {
    detail::Kind kind;
    const std::type_info* type;
    std::function<detail::Rest(detail::Message&)> call;
  };

  explicit Inbox(async::UnboundedChannel<detail::Message> channel);
  void add(detail::Kind kind, const std::type_info& type, decltype(Handler::call) call);
  async::Task<> dispatch(std::optional<detail::Message> message);

  std::vector<Handler> handlers_;
  bool is_open_ = true;
  async::UnboundedSender<detail::Message> front_;  // until the bus takes it
  async::Receiver<detail::Message> queue_;
};

}  // namespace bus

// The app, as the library sees it.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "api_wire/app_bridge.h"
#include "app_bridge/message.h"
#include "async/channel.h"
#include "async/oneshot.h"
#include "async/spawn.h"
#include "async/time.h"
#include "events/log.h"

namespace app_bridge {

// Between app_bridge_connect() and app_bridge_disconnect().
void connect(AppBridgePost post, void* context);
void disconnect();

// Posts a message to a port of the app. If nobody takes it, drops it and returns false.
bool post(std::int64_t port, Message message);

// Runs on the library's threads until it ends, or the app disconnects.
void start(std::string name, async::Task<> task);

// ---- Functions of the app ----

using CallbackOutcome = std::expected<void, std::string>;

// A call that the app has been told of. It may answer when nobody waits any more.
class PendingCall {
 public:
  PendingCall();
  PendingCall(const PendingCall&) = delete;
  ~PendingCall();

  std::int32_t id() const { return id_; }
  auto outcome() { return outcome_.receive(); }

 private:
  explicit PendingCall(async::OneshotChannel<CallbackOutcome> channel);

  std::int32_t id_ = 0;
  async::OneshotReceiver<CallbackOutcome> outcome_;
};
void deliver_output(std::int32_t call, api_wire::Decoder outcome);

// A port of the app that takes calls with a T. The app is told when the last copy has gone.
template <class T>
class Callback {
 public:
  static Callback read_from(api_wire::Decoder& decoder) {
    return Callback(decoder.read<std::int64_t>());
  }

  // Tells the app at once: it gets the calls in their order, also while earlier ones are running.
  bool begin(const PendingCall& call, const T& argument) const {
    auto message = success(call.id());
    message.write(argument);
    return post(port_->number, std::move(message));
  }

 private:
  struct Port {
    std::int64_t number;
    ~Port() { post(number, Message(api_wire::Outcome::closed)); }
  };
  explicit Callback(std::int64_t port) : port_(std::make_shared<Port>(port)) {}

  std::shared_ptr<const Port> port_;
};

// Hands one value after the other to the app, until no sender is left. One that the app keeps for
// more than five seconds does not hold up the next.
template <class T>
async::Task<> forward_to_gui(const char* stream, async::Receiver<T> values, Callback<T> callback) {
  constexpr auto patience = std::chrono::seconds(5);
  while (auto value = co_await values.receive()) {
    PendingCall call;
    if (!callback.begin(call, *value)) continue;
    auto outcome = co_await async::timeout(patience, call.outcome());
    if (!outcome) {
      LOG_WARN("Gui callback did not complete in time; continuing with the next update")
          .with("stream", stream)
          .with("timeout", patience);
    } else if (*outcome && !**outcome) {
      LOG_ERROR("Gui callback failed").with("stream", stream).with("err", (*outcome)->error());
    }
  }
}

}  // namespace app_bridge

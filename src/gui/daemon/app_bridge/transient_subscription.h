// Passes on the updates that a daemon publishes in files, as if they were broadcasts on a socket.
// Only mobile platforms have such a daemon. The app of this system never subscribes: its daemon has
// a socket.

#pragma once

#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "app_bridge/app.h"
#include "app_bridge/transient_update_reader.h"
#include "async/channel.h"
#include "async/locks.h"
#include "async/spawn.h"
#include "daemon_status/daemon_status.h"

namespace app_bridge {

// The daemon's status, if there is one in the container, or why it cannot be read.
using StatusSnapshot = std::expected<std::optional<daemon_status::DaemonStatus>, std::string>;
using StatusSource = std::function<async::Task<StatusSnapshot>(std::string shared_container)>;

// Senders wait while the app is slow.
template <class T>
struct ForwardedQueue {
  static constexpr std::size_t length = 256;

  ForwardedQueue(const char* stream, Callback<T> callback)
      : ForwardedQueue(stream, std::move(callback), async::channel<T>(length)) {}

  async::Sender<T> sender;
  async::TaskHandle<> forwarder;

 private:
  ForwardedQueue(const char* stream, Callback<T> callback, async::Channel<T> channel)
      : sender(std::move(channel.sender)),
        forwarder(async::spawn(
            stream, forward_to_gui(stream, std::move(channel.receiver), std::move(callback)))) {}
};

}  // namespace app_bridge

namespace api_wire {

struct MobileTransientSubscription {
  MobileTransientSubscription(std::string container, app_bridge::StatusSource source,
                              app_bridge::TransientUpdateReader updates_in_it,
                              app_bridge::Callback<daemon_status::DaemonStatus> status_callback,
                              app_bridge::Callback<vayl_ipc::TransientUpdate> update_callback)
      : shared_container(std::move(container)),
        status_source(std::move(source)),
        reader(std::move(updates_in_it)),
        updates("transient update", std::move(update_callback)),
        statuses("daemon status", std::move(status_callback)) {}

  const std::string shared_container;
  const app_bridge::StatusSource status_source;
  async::Mutex<app_bridge::TransientUpdateReader> reader;
  async::Mutex<std::optional<daemon_status::DaemonStatus>> last_status;
  app_bridge::ForwardedQueue<vayl_ipc::TransientUpdate> updates;
  app_bridge::ForwardedQueue<daemon_status::DaemonStatus> statuses;
};

}  // namespace api_wire

namespace app_bridge {

// Hands on all that was published since the last time. A slow app slows it down.
async::Task<> drain(std::shared_ptr<api_wire::MobileTransientSubscription> subscription);

}  // namespace app_bridge

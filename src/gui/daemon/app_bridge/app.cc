/*
 * Holds the single connected app and the table of calls that still wait for its answers. Messages
 * go out through the app's post function, and tasks run on its runtime. An answer comes back by
 * number and is handed to whoever waits for it. The app and the table have separate locks, so an
 * answer can be delivered whether or not an app is connected.
 */
#include "app_bridge/app.h"

#include <map>
#include <mutex>
#include <shared_mutex>

#include "app_bridge/ipc_client.h"
#include "app_bridge/transient_subscription.h"
#include "async/runtime.h"

namespace app_bridge {
namespace {

struct App {
  AppBridgePost post;
  void* context;
  async::Runtime runtime{{.threads = 2}};  // goes first, and with it all who post
};

std::shared_mutex app_mutex;  // shared by those who use the app
std::unique_ptr<App>& app() {
  static auto& app = *new std::unique_ptr<App>;  // null while none is connected
  return app;
}

struct Calls {
  std::mutex mutex;
  std::int32_t last_id = 0;
  std::map<std::int32_t, async::OneshotSender<CallbackOutcome>> pending;
};

Calls& calls() {
  static auto& calls = *new Calls;
  return calls;
}

CallbackOutcome outcome_from(api_wire::Decoder& message) {
  try {
    auto outcome = message.read<std::uint8_t>();
    CallbackOutcome result;
    if (outcome != 0) result = std::unexpected(message.read<std::string>());
    message.end();
    return result;
  } catch (const api_wire::DecodeError& error) {
    return std::unexpected(std::string("its outcome does not read: ") + error.what());
  }
}

}  // namespace

void connect(AppBridgePost post, void* context) {
  std::lock_guard lock(app_mutex);
  // A second connect while an app is there changes nothing: the first post function and context
  // stay.
  if (!app()) app() = std::make_unique<App>(post, context);
}

void disconnect() {
  std::unique_lock lock(app_mutex);
  // Destroyed only at the end, after the pools are cleared and without the lock, which tasks still
  // need to finish a post().
  auto leaving = std::move(app());
  lock.unlock();  // its tasks find no app, and end
  // Clients and subscriptions wait through the app's runtime, so they are destroyed before it.
  HandlePool<api_wire::AsyncIpcClient>::get().clear();
  HandlePool<api_wire::MobileTransientSubscription>::get().clear();
}

bool post(std::int64_t port, Message message) {
  // Held during the app's function, so disconnect() waits for running posts.
  std::shared_lock lock(app_mutex);
  if (!app()) return false;
  auto bytes = message.bytes();
  if (app()->post(app()->context, port, bytes.data(), static_cast<std::int32_t>(bytes.size()))) {
    message.delivered();
    return true;
  }
  LOG_WARN("A message was not posted: nobody waits for it").with("port", port);
  return false;
}

void start(std::string name, async::Task<> task) {
  std::shared_lock lock(app_mutex);
  if (!app()) throw std::logic_error("no app is connected");
  app()->runtime.spawner().spawn(std::move(name), std::move(task)).detach();
}

PendingCall::PendingCall() : PendingCall(async::oneshot<CallbackOutcome>()) {}

PendingCall::PendingCall(async::OneshotChannel<CallbackOutcome> channel)
    : outcome_(std::move(channel.receiver)) {
  std::lock_guard lock(calls().mutex);
  // A number still in use is skipped. try_emplace() leaves the sender alone when it fails, so it
  // can be tried again.
  do {
    id_ = ++calls().last_id;
  } while (!calls().pending.try_emplace(id_, std::move(channel.sender)).second);
}

PendingCall::~PendingCall() {
  std::lock_guard lock(calls().mutex);
  calls().pending.erase(id_);
}

void deliver_output(std::int32_t call, api_wire::Decoder outcome) {
  std::unique_lock lock(calls().mutex);
  auto pending = calls().pending.extract(call);
  // Whatever the send wakes may destroy its PendingCall, which takes this mutex.
  lock.unlock();
  if (pending) pending.mapped().send(outcome_from(outcome));
}

}  // namespace app_bridge

/*
 * Keeps one shared Session to the daemon and sends the app's requests through it. A request asks
 * session() for the connection; while there is none, callers share one run of connect(), which
 * opens the channel, pings, stores session_, starts listen() and has synchronize() fetch what was
 * missed. Whoever finds a loss clears session_, after which either the next call connects again or
 * reconnect(), started by on_lost(), does. The session can be replaced while a coroutine waits, so
 * those that go on compare their own pointer with session_ before they clear it or report a
 * problem.
 */
#include "ipc_manager/ipc_manager.h"

#include "async/join.h"
#include "async/select.h"
#include "backoff/backoff.h"
#include "events/log.h"
#include "record/describe.h"

namespace ipc_manager {

using async::Task;
using daemon_status::DaemonStatus;
using vayl_ipc::IpcError;
using vayl_ipc::IpcResult;
using vayl_ipc::TransientUpdate;
namespace update = vayl_ipc::update;

namespace {

constexpr auto patience = std::chrono::seconds(5);  // with a request that changes nothing
// A daemon that has told nothing for that long is asked whether it still answers.
constexpr auto usual_silence = std::chrono::seconds(20);
// Together with usual_silence this bounds how long a hang goes unseen by listen(): 20 + 10 = 30
// seconds after the last message.
constexpr auto patience_with_silent_daemon = std::chrono::seconds(10);
constexpr int connect_attempts = 5;
constexpr auto pause_between_attempts = std::chrono::seconds(1);

// Decides for reads whether to repeat on a new connection. change() is stricter and takes a
// ChannelError alone as a loss.
bool is_connection_broken(const IpcError& error) {
  return std::holds_alternative<vayl_ipc::ChannelError>(error) ||
         std::holds_alternative<vayl_ipc::CriticalError>(error);
}

// Only running out of time counts as silence: a refusal is an answer too, since it takes a living
// daemon to refuse.
async::Task<bool> still_answers(std::shared_ptr<Session> session) {
  const auto answer =
      co_await async::timeout(patience_with_silent_daemon, session->calls.get_app_settings());
  co_return answer.has_value();
}

}  // namespace

DESCRIBE_ENUMERATION(DaemonConnectionProblem) {
  enumeration.value<DaemonConnectionProblem::connection_lost>("connectionLost");
  enumeration.value<DaemonConnectionProblem::not_running>("notRunning");
  enumeration.value<DaemonConnectionProblem::connection_refused>("connectionRefused");
  enumeration.value<DaemonConnectionProblem::not_responding>("notResponding");
}

IpcManager::IpcManager(DaemonLink& link)
    : link_(link), status_(daemon_status::Disconnected{daemon_status::Manual()}) {
// calls.inc sorts the requests into these two kinds. One listed under READS may be sent up to four
// times for a single call, so it must have no effect that adds up.
#define READS(name) calls_.name = with_rules<false>(&DaemonCalls::name);
#define CHANGES(name) calls_.name = with_rules<true>(&DaemonCalls::name);
#include "ipc_manager/calls.inc"
}

// The result can be dropped: when connect() fails, it has already called on_lost(), which keeps
// trying.
Task<> IpcManager::initialize() { std::ignore = co_await session(); }

// ---- Requests ----

template <bool is_change, class Result, class... Parameters>
std::function<Task<Result>(Parameters...)> IpcManager::with_rules(
    std::function<Task<Result>(Parameters...)> DaemonCalls::* call) {
  // The wrapper holds a pointer to the member, not the function itself, so each attempt picks the
  // call from the session of that moment. It also holds this, so a copy of it must not be used
  // after the manager is gone.
  return [this, call](Parameters... parameters) {
    // The parameters are copied into the request, because read() may send it again after the first
    // attempt has ended.
    Request<Result> request = [=](const DaemonCalls& calls) {
      return (calls.*call)(parameters...);
    };
    if constexpr (is_change) {
      return change(std::move(request));
    } else {
      return read(std::move(request));
    }
  };
}

template <class Result>
Task<Result> IpcManager::read(Request<Result> request) {
  // Silences and errors are counted apart. With a daemon that stays silent: 5 seconds, the same
  // connection again for 5, then a new connection for the last 5, and the caller gets a Timeout.
  bool is_repeated = false;
  for (int silences = 0; true;) {
    auto session = co_await this->session();
    if (!session) co_return std::unexpected(std::move(session.error()));
    auto answer = co_await async::timeout(patience, request((*session)->calls));
    if (!answer) {
      if (++silences == 2) give_up(*session);
      if (silences == 3) co_return std::unexpected(vayl_ipc::Timeout());
      continue;
    }
    // An error with a status is the daemon's own decision, so asking again would not help. Other
    // errors get one repeat.
    if (*answer || answer->error().status() || is_repeated) co_return std::move(*answer);
    is_repeated = true;
    // A ParsingError, for example, is repeated on the same connection. After give_up() the next
    // round of the loop connects by itself, and on_lost() is called from connect() if that fails.
    if (is_connection_broken(answer->error())) give_up(*session);
  }
}

template <class Result>
Task<Result> IpcManager::change(Request<Result> request) {
  auto session = co_await this->session();
  if (!session) co_return std::unexpected(std::move(session.error()));
  // Sent once and without a time limit: after a timeout nobody could tell whether the change was
  // made, and a repeat might make it twice.
  Result answer = co_await request((*session)->calls);
  // A CriticalError is an answer, as when the service has sent nonsense.
  const bool is_lost = !answer && std::holds_alternative<vayl_ipc::ChannelError>(answer.error());
  // If session_ is another one by now, the loss has been dealt with already, and on_lost() would
  // report a problem with a healthy connection.
  if (is_lost && session_ == *session) {
    give_up(*session);
    on_lost();
  }
  co_return answer;
}

Task<> IpcManager::sync_daemon_status() {
  // Taken before the wait, so that on_status_answer() can see whether a status was told in the
  // meantime.
  const auto told_before = statuses_told_;
  if (auto status = co_await calls_.wait_for_daemon_status()) {
    on_status_answer(*std::move(status), told_before);
  } else {
    LOG_ERROR("syncDaemonStatus: failed to sync daemon status: {}", status.error());
  }
}

Task<> IpcManager::set_suppress_broadcast(bool suppress) {
  // The copy keeps the session alive during the call even if session_ is cleared. No connection is
  // made just for this.
  auto session = session_;
  if (!session) {
    LOG_INFO("setSuppressBroadcast: no IPC client available");
    co_return;
  }
  LOG_INFO("setSuppressBroadcast: setting suppress=SuppressBroadcastMode.onDemand(suppress: {})",
           suppress);
  co_await session->suppress_broadcast(vayl_ipc::OnDemand{.suppress = suppress});
}

Task<> IpcManager::catch_up() {
  if (auto session = session_) {
    co_await synchronize(std::move(session));
  } else {
    // Nothing more to do here, as connect() ends with synchronize() itself.
    std::ignore = co_await this->session();
  }
}

// ---- Connecting ----

Task<IpcResult<IpcManager::SharedSession>> IpcManager::session() {
  // A loop, because success of connect() does not promise a session: it waits in synchronize()
  // after storing session_, and listen() may clear it again during that time.
  while (!session_) {
    auto connected =
        co_await connecting_.join("connecting to the daemon", [this] { return connect(); });
    if (!connected) co_return std::unexpected(std::move(connected.error()));
  }
  co_return session_;
}

Task<IpcResult<>> IpcManager::connect() {
  auto opened = co_await open_session();
  if (!opened) {
    on_lost();
    co_return std::unexpected(std::move(opened.error()));
  }
  auto session = std::make_shared<Session>(*std::move(opened));
  // The session is not stored until it has answered, so no request is handed to a daemon that
  // accepts connections but hangs.
  if (auto answered = co_await ping(session); !answered) {
    on_lost();
    co_return answered;
  }
  // Must come before listen() and synchronize(), since both drop their results when session_ is
  // not the session they were given.
  session_ = session;
  if (reconnecting_) LOG_INFO("Daemon connected, stop reconnection polling");
  reconnecting_ = {};  // an attempt that still waits would hide that this connection is lost too
  listening_ = async::spawn_local("listening to the daemon", listen(session));
  co_await synchronize(session);
  co_return {};
}

Task<IpcResult<Session>> IpcManager::open_session() {
  // Repeats only while the daemon runs but refuses. Each failure is followed by the pause, the
  // fifth too, so quick refusals end in connection_refused after about 5 seconds; a daemon that is
  // not running ends the loop at once.
  for (int attempt = 1; true; ++attempt) {
    LOG_INFO("Creating IPC client with callbacks...");
    // Reports not_responding if connecting takes longer than 5 seconds, while the attempt itself
    // goes on. Resetting the handle stops the watch, so that a quick connection leaves no late
    // report behind.
    auto noticing = async::spawn_local("a slow connection", notice_slow_connection());
    auto opened = co_await link_.connect();
    noticing = {};
    if (opened) {
      LOG_INFO("IPC client created with callbacks");
      co_return std::move(*opened);
    }
    LOG_ERROR("Error creating IPC client (attempt {}/{}): {}", attempt, connect_attempts,
              opened.error());
    if (!co_await link_.is_daemon_running()) {
      problem_.set(DaemonConnectionProblem::not_running);
      co_return std::unexpected(vayl_ipc::DaemonUnavailable{std::move(opened.error())});
    }
    co_await async::sleep(pause_between_attempts);
    if (attempt < connect_attempts) continue;
    problem_.set(DaemonConnectionProblem::connection_refused);
    co_return std::unexpected(vayl_ipc::DaemonUnavailable{std::move(opened.error())});
  }
}

// A daemon that hangs takes a new connection, and leaves its first request unanswered for long.
Task<> IpcManager::notice_slow_connection() {
  co_await async::sleep(patience);
  problem_.set(DaemonConnectionProblem::not_responding);
}

Task<IpcResult<>> IpcManager::ping(SharedSession session) {
  auto answer = co_await async::timeout(patience, session->calls.get_app_settings());
  if (!answer) {
    problem_.set(DaemonConnectionProblem::not_responding);
    co_return std::unexpected(vayl_ipc::Timeout());
  }
  // A daemon of another version may give an answer that cannot be read. It is there all the same,
  // and shell::Renewal awaits the connection to it.
  const bool has_answered = *answer || answer->error().status() ||
                            std::holds_alternative<vayl_ipc::ParsingError>(answer->error());
  // No problem is set for a broken channel here; on_lost() fills in connection_lost if none is
  // known yet.
  if (!has_answered) co_return std::unexpected(answer->error());
  co_return {};
}

// Tells the app what it has missed. The last status that it knows may no longer be true: when the
// daemon is slow to give the present one, that is a problem, which ends when the status comes.
Task<> IpcManager::synchronize(SharedSession session) {
  const auto told_before = statuses_told_;
  // Both are asked side by side, so this takes 5 seconds at most and not 10.
  const auto [status, is_updating] = co_await async::join(
      async::timeout(patience, session->calls.wait_for_daemon_status()),
      async::timeout(patience, session->calls.get_package_update_in_progress()));
  if (session_ != session) co_return;  // lost meanwhile
  if (status && *status) on_status_answer(**status, told_before);
  if (is_updating && *is_updating) on_update(update::PackageUpdateStateChanged{**is_updating});

  // Any reply in time counts, an error included, and so does a status that listen() received
  // meanwhile. Only silence leaves not_responding standing, and the connection is kept even then.
  const bool is_status_known = status || statuses_told_ != told_before;
  if (!is_status_known) LOG_WARN("The daemon does not give its status");
  problem_.set(is_status_known ? std::nullopt
                               : std::optional(DaemonConnectionProblem::not_responding));
  for (TransientUpdate changed :
       {TransientUpdate(update::SettingsUpdated()), TransientUpdate(update::ConfigurationUpdated()),
        TransientUpdate(update::LocalPolicyConfigurationsUpdated()),
        TransientUpdate(update::UninstallProtectionStatusChanged())})
    updates_.tell(std::move(changed));
}

// ---- Losing the daemon ----

// Others may have found the same, and connected again since.
void IpcManager::give_up(const SharedSession& session) {
  if (session_ == session) session_.reset();
}

void IpcManager::on_lost() {
  // Failed attempts of reconnect() come back here through connect(). Without this check each would
  // start another loop and tell the followers of the same loss again.
  if (reconnecting_ && !reconnecting_.ended()) return;
  // A more exact reason, such as not_running from open_session(), is kept.
  if (!problem_.value()) problem_.set(DaemonConnectionProblem::connection_lost);
  LOG_INFO("Start polling in background for daemon reconnection");
  reconnecting_ = async::spawn_local("reconnecting to the daemon", reconnect());
  updates_.tell(update::IpcError());
}

Task<> IpcManager::reconnect() {
  backoff::Delays pauses(backoff::Exponential{.max_delay = std::chrono::seconds(16)});
  while (true) {
    // When attempts fail at once, they fall 1, 3, 7, 15 and 31 seconds after the loss, then every
    // 16 seconds.
    const async::Duration pause = *pauses.next();
    LOG_INFO("Scheduling next daemon reconnect attempt in {}s",
             std::chrono::duration_cast<std::chrono::seconds>(pause).count());
    co_await async::sleep(pause);
    LOG_INFO("Background reconnect: attempting to create the New IPC client.");
    // Goes through session(), so it joins an attempt that a request has begun, or ends if one has
    // already connected.
    if (co_await session()) co_return;
    LOG_ERROR("Background reconnect: daemon still not available, retry connecting to the daemon");
  }
}

// ---- What the daemon tells ----

// A daemon that hangs keeps its connections: without a question the app would go on showing its
// last status.
Task<> IpcManager::listen(SharedSession session) {
  bool is_lost = false;
  while (!is_lost) {
    bool is_silent = false;
    // The sleep starts anew in each round, so any message from the daemon puts off the question by
    // another 20 seconds.
    co_await async::select(on(session->statuses.receive(),
                              [&](std::optional<DaemonStatus> status) {
                                // Counted before on_status() can drop it as another user's, so
                                // that an older answer still under way does not take its place.
                                ++statuses_told_;
                                is_lost = !status;
                                if (status) on_status(*std::move(status));
                              }),
                           on(session->updates.receive(),
                              [&](std::optional<TransientUpdate> told) {
                                is_lost = !told || std::holds_alternative<update::IpcError>(*told);
                                if (!is_lost) on_update(*std::move(told));
                              }),
                           on(async::sleep(usual_silence), [&] { is_silent = true; }));
    if (!is_silent || co_await still_answers(session)) continue;
    if (session_ == session) problem_.set(DaemonConnectionProblem::not_responding);
    is_lost = true;
  }
  // Someone else has given this session up, and either has connected again or is about to; a
  // report now would be about the wrong connection.
  if (session_ != session) co_return;
  if (*problem_ != DaemonConnectionProblem::not_responding)
    LOG_INFO(
        "Received IpcError from daemon callback, nulling client and starting background reconnect");
  session_.reset();
  on_lost();
}

// The daemon answers and tells side by side, so a status that it has told since may be newer.
void IpcManager::on_status_answer(DaemonStatus status, std::uint64_t told_before) {
  // With a count of 3 before the question and 4 now, a status was told in between, and the answer
  // is dropped.
  if (statuses_told_ == told_before) on_status(std::move(status));
}

void IpcManager::on_status(DaemonStatus status) {
  // Stands before the check for the user, because a status meant for somebody else also shows that
  // the daemon responds. Problems other than not_responding are left alone.
  if (session_ && *problem_ == DaemonConnectionProblem::not_responding) problem_.set(std::nullopt);
  if (!is_for_this_user()) return;
  LOG_INFO("IPCManager: received status update from daemon: {}", status.to_text());
  // Set first, so that a follower of statuses() who reads status() finds the same value.
  status_.set(status);
  statuses_.tell(std::move(status));
}

void IpcManager::on_update(TransientUpdate update) {
  // A SessionChange passes whoever is in front, as it is what opens and closes the filter: {501,
  // true} holds back what follows, {501, false} lets it through again.
  if (const auto* change = std::get_if<update::SessionChange>(&update)) {
    session_in_front_.reset();
    if (change->multi_user_enabled) session_in_front_ = change->session_id;
  } else if (!is_for_this_user()) {
    return;
  }
  updates_.tell(std::move(update));
}

// The app does not know the number of its own session on this system, so it listens only while
// there is a single one.
bool IpcManager::is_for_this_user() const { return !session_in_front_; }

}  // namespace ipc_manager

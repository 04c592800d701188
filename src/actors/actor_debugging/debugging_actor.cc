/*
 * Serves requests for the log's filter, for packet captures and for sessions of extra logging,
 * which use both and run probes besides. The session works on the same filter_ and captures_ as
 * the direct requests, through pointers. run() waits for the next message or for the end of the
 * session, whichever comes first, and on its way out stops what is still active.
 */
#include "actor_debugging/debugging_actor.h"

#include "connection_requests/requests.h"
#include "events/log.h"
#include "registration/registration.h"
#include "stats/recorder.h"

namespace actor_debugging {

using async::Task;
using vayl_ipc::IpcStatus;

namespace {

enum class DebuggingStats { extra_logging_enabled, extra_logging_reconnect };
// Whatever is not the first value gets the second one's name, so a further statistic needs a
// branch of its own here.
std::string_view to_text(DebuggingStats statistic) {
  using enum DebuggingStats;
  return statistic == extra_logging_enabled ? "extra_logging_enabled" : "extra_logging_reconnect";
}

void count(DebuggingStats statistic) {
  stats::StatisticsRecorder::counter(statistic, "debugging").increment();
}

template <class Order>
Task<bool> order_connection(Order order) {
  auto answer = co_await bus::ask(order, bus::no_timeout);
  // A request that got no answer and one answered with another status both count as failed; the
  // log tells them apart.
  if (answer && *answer == IpcStatus::Success) co_return true;
  LOG_WARN("Reconnect request failed during extra logging")
      .with("err", answer ? answer->to_text() : answer.error().to_text());
  co_return false;
}

}  // namespace

DebuggingActor::DebuggingActor(DebuggingActorArgs args)
    : Actor(bus::ActorName::Debugging),
      settings_(std::move(args.settings)),
      registration_(std::move(args.registration)),
      probes_(std::move(args.probes)),
      filter_(std::move(args.log_filters)) {
  inbox.handle(this, &DebuggingActor::set_filter);
  inbox.handle(this, &DebuggingActor::start_extra_logging);
  inbox.handle(this, &DebuggingActor::stop_extra_logging);
  inbox.handle(this, &DebuggingActor::reconnect);
  inbox.handle([this](debugging::StartPacketCapture request) {
    return captures_.start(std::move(request.options), request.user);
  });
  inbox.handle([this](debugging::StopPacketCapture request) {
    // A default UserId equals root's, so root ends everybody's captures and others just their own.
    return request.user == users::UserId() ? captures_.stop_all() : captures_.stop(request.user);
  });
}

Task<> DebuggingActor::run() {
  co_await filter_.set("");  // what an actor that has failed had set
  while (inbox.is_open()) {
    // The end is worked out anew on each turn, since the message just handled may have begun or
    // ended a session.
    co_await async::select(inbox.next(),
                           async::on(async::sleep_until(session_ ? session_->end() : async::never),
                                     [this] { return on_session_over(); }));
  }
  // The session goes first and undoes its own changes; stop_all() then ends the captures that
  // clients started themselves. Nobody is left to tell of a failure.
  if (session_) std::ignore = co_await session_->stop();
  std::ignore = co_await captures_.stop_all();
}

Task<IpcStatus> DebuggingActor::set_filter(debugging::SetDynamicLogFilter request) {
  // An empty filter needs no rights.
  if (!request.filter.empty() && !may_set_filter(request.user)) co_return IpcStatus::NotAuthorized;
  bool is_sent = co_await filter_.set(std::move(request.filter));
  co_return is_sent ? IpcStatus::Success : IpcStatus::FailedToSendLogFilterUpdate;
}

Task<IpcStatus> DebuggingActor::start_extra_logging(debugging::StartExtraLogging request) {
  if (session_) co_return IpcStatus::ExtraLoggingAlreadyInProgress;
  count(DebuggingStats::extra_logging_enabled);
  // Stays set even if start() only partly succeeds, so that what did start can be stopped later.
  session_.emplace(settings_, &filter_, &captures_);
  bool all_work = co_await session_->start(
      request.user, may_set_filter(request.user),
      probes_(settings_.configuration().value(), registration_.value(), request.user));
  co_return all_work ? IpcStatus::Success : IpcStatus::ExtraLoggingPartiallyStarted;
}

Task<IpcStatus> DebuggingActor::stop_extra_logging(debugging::StopExtraLogging request) {
  if (!session_) co_return IpcStatus::ExtraLoggingHasNotStarted;
  // Checked before anything is stopped: ending such a session changes the filter as well. One that
  // left the filter alone may be ended by other users too.
  if (session_->changes_filter() && !may_set_filter(request.user))
    co_return IpcStatus::NotAuthorized;
  bool all_work = co_await session_->stop();
  // Dropped even after a partial stop, or no new session could begin.
  session_.reset();
  co_return all_work ? IpcStatus::Success : IpcStatus::ExtraLoggingPartiallyStopped;
}

Task<IpcStatus> DebuggingActor::reconnect(debugging::ReconnectExtraLogging request) {
  if (!session_ && !request.force) co_return IpcStatus::ExtraLoggingHasNotStarted;
  count(DebuggingStats::extra_logging_reconnect);
  bool works = request.keep_state
                   ? co_await order_connection(connection_requests::Reconnect{})
                   : co_await order_connection(connection_requests::ReconnectFreshMetal{});
  co_return works ? IpcStatus::Success : IpcStatus::ReconnectFailed;
}

Task<> DebuggingActor::on_session_over() {
  // session_ is set here, because without one run() waits for a time that never comes.
  if (!co_await session_->stop()) LOG_WARN("Couldn't disable extra logging");
  session_.reset();
}

bool DebuggingActor::may_set_filter(users::UserId user) const {
  auto registration = registration_.value().get_registration();
  // With a team's registration, user 1 may not and user 0 may; without a registration, or with one
  // that is not a team's, both may.
  return user.value == 0 || !registration || !registration->secrets.registration_id.is_team();
}

}  // namespace actor_debugging

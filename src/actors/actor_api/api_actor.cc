/*
 * Passes bus messages, ended requests and timer events to one ApiHandler from a single loop. The
 * actor itself adds the cancellation that precedes an update: an accepted one is answered at once
 * when nothing is in flight, otherwise when the last request ends or the grace period expires,
 * whichever is first. The pending reply and its deadline are set and cleared together, so a
 * deadline stands only while a reply is owed.
 */
#include "actor_api/api_actor.h"

#include "actor_api/stored_registrations.h"
#include "events/log.h"
#include "network_info/messages.h"

namespace actor_api {

using namespace std::chrono_literals;
using api_session::MaybeSessionContext;
using async::on;
using async::Task;

ApiActor::ApiActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                   api_transport::ApiClientFactory clients)
    : Actor(bus::ActorName::Api),
      handler_(std::move(clients)),
      replay_timer_(async::after(15s), 300s, async::MissedTicks::delay) {
  LOG_DEBUG("Initializing API actor");
  // A constructor cannot await the stored ids, so the handler starts without them;
  // on_registration_changed reads them at each later change.
  handler_.set_registration(MaybeSessionContext::from(registration.value()).reg_id(), {});

  // The reply moves into the handler along with the request, so the inbox is free again before the
  // answer is there.
  inbox.handle([this](api_client::ApiActorCommand command) {
    handler_.spawn_request(
        {uuid::Uuid::random(), std::move(command.request), std::move(command.reply)});
  });
  inbox.handle([this](api_client::GetInFlightRequests) { return handler_.in_flight_requests(); });
  inbox.handle(this, &ApiActor::on_cancel);
  inbox.handle(this, &ApiActor::on_registration_changed);
  inbox.handle(this, &ApiActor::on_status_changed);
  inbox.handle([this](const network_info::NetworkInfoChanged&) { handler_.forget_connections(); });
  inbox.handle([this](network_info::PowerStatusChanged update) {
    handler_.set_power_status(update.status);
  });
  inbox.handle([this](registration::PackageUpdateStateChanged update) {
    handler_.set_package_update(update.state);
  });
}

Task<> ApiActor::run() {
  LOG_INFO("API actor handler starting");
  while (inbox.is_open()) {
    co_await async::select_fair(
        on(handler_.next_ended(),
           [this](auto ended) { return on_request_ended(std::move(ended)); }),
        on(async::sleep_until(cancel_deadline_), [this] { on_grace_expired(); }),
        on(replay_timer_.tick(), [this](async::Instant) { handler_.replay(); }), inbox.next());
  }
  LOG_DEBUG("API handler received shutdown command")
      .with("in_flight_requests", handler_.in_flight_requests());
}

Task<> ApiActor::on_registration_changed(registration::RegistrationChanged update) {
  // The ids are read first, so the handler gets the new registration and the matching list in one
  // call.
  auto stored = co_await get_all_cached_registration_ids();
  handler_.set_registration(MaybeSessionContext::from(update.state).reg_id(), std::move(stored));
}

void ApiActor::on_status_changed(const daemon_status::StatusChanged& update) {
  // Only entering or leaving Connected counts. A change between two other states, or a repeated
  // Connected, keeps the connections.
  bool was_connected =
      std::exchange(is_connected_, std::holds_alternative<daemon_status::Connected>(update.status));
  if (is_connected_ != was_connected) handler_.forget_connections();
}

Task<> ApiActor::on_request_ended(ApiHandler::Ended ended) {
  co_await handler_.on_ended(std::move(ended));
  // Checked after the handler has dealt with the end, so the last request to finish answers a
  // pending cancellation without waiting for the deadline.
  if (pending_cancel_ && handler_.num_in_flight() == 0) {
    LOG_INFO("All in-flight API requests drained naturally before grace period expired");
    complete_cancel(0);
  }
}

// ---- Before an update is installed ----

void ApiActor::on_cancel(Cancel request, bus::Reply<Cancel> reply) {
  // There is room for one pending reply. A second request is refused, and the first keeps its
  // deadline.
  if (pending_cancel_) {
    constexpr auto refusal = "another cancel-in-flight-requests is already in progress";
    LOG_WARN("{}", refusal);
    reply.send(std::unexpected(refusal));
  } else if (handler_.num_in_flight() == 0) {
    LOG_INFO("No in-flight API requests to cancel; replying immediately");
    reply.send(0);
  } else {
    LOG_INFO("In-flight requests will be cancelled in {}", request.grace)
        .with("num_inflight", handler_.num_in_flight());
    // Keeping the reply lets this handler return, so the loop goes on serving the requests that
    // are to drain.
    pending_cancel_ = std::move(reply);
    cancel_deadline_ = async::after(request.grace);
  }
}

void ApiActor::on_grace_expired() {
  // Counted before the abort, since the reply reports how many requests were cut off.
  const std::size_t count = handler_.num_in_flight();
  LOG_WARN("Cancel-in-flight grace period expired; aborting in-flight API requests")
      .with("cancelled_count", count);
  handler_.abort_all();
  // This empties pending_cancel_, so an aborted request whose end still reaches the loop cannot
  // cause a second reply.
  complete_cancel(count);
}

// Needs a pending reply. on_request_ended checks for one, and the deadline that leads to
// on_grace_expired is set only together with one.
void ApiActor::complete_cancel(std::size_t cancelled) {
  std::exchange(pending_cancel_, std::nullopt)->send(cancelled);
  // The passed deadline would otherwise fire again, with no reply left to send.
  cancel_deadline_ = async::never;
}

}  // namespace actor_api

#include "actor_structured_log/structured_log_actor.h"

#include "api_uploads/reports.h"
#include "events/log.h"

namespace actor_structured_log {

using namespace std::chrono_literals;
using api_session::GuildSessionContext;
using api_session::MaybeSessionContext;
using api_uploads::StructuredLogsRequest;

namespace {

constexpr auto longest_wait = 10s;  // of a batch's first record
constexpr std::size_t largest_batch = 100;

}  // namespace

StructuredLogActor::StructuredLogActor(
    const async::WatchReceiver<registration::RegistrationState>& registration,
    async::Receiver<json::Value> records)
    : Actor(bus::ActorName::StructuredLog),
      records_(std::move(records)),
      session_(MaybeSessionContext::from(registration.value())) {
  inbox.handle(this, &StructuredLogActor::on_registration_changed);
  inbox.handle(this, &StructuredLogActor::on_flush);
}

async::Task<> StructuredLogActor::run() {
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(), api_.next(),
        async::on(records_.receive(), [this](auto record) { on_record(std::move(record)); }),
        async::on(async::sleep_until(upload_at_), [this] { upload(); }));
    answer_flushes();
  }
}

void StructuredLogActor::on_record(std::optional<json::Value> record) {
  if (!record) return stop({bus::ActorRunResult::Kind::RunLoopExhausted});
  if (!GuildSessionContext::try_from(session_)) return;
  if (batch_.empty()) upload_at_ = async::after(longest_wait);
  batch_.push_back(*std::move(record));
  if (batch_.size() == largest_batch) upload();
}

void StructuredLogActor::on_registration_changed(const registration::RegistrationChanged& update) {
  auto now = MaybeSessionContext::from(update.state);
  if (now.reg_id() != session_.reg_id()) {
    take_waiting_records();
    upload();
  }
  session_ = std::move(now);
}

void StructuredLogActor::on_flush(FlushStructuredLogs, bus::Reply<FlushStructuredLogs> reply) {
  take_waiting_records();
  upload();
  flushes_.push_back(std::move(reply));
}

void StructuredLogActor::take_waiting_records() {
  while (auto record = records_.try_receive()) on_record(std::move(record));
}

void StructuredLogActor::upload() {
  upload_at_ = async::never;
  if (batch_.empty()) return;
  api_.spawn(
      StructuredLogsRequest{.session_ctx = GuildSessionContext::try_from(session_).value(),
                            .logs = std::exchange(batch_, {})},
      [](const api_client::ApiClientResponse<StructuredLogsRequest>& response) {
        if (!response.result)
          LOG_WARN("Failed to upload structured logs").with("error", response.result.error());
      });
}

void StructuredLogActor::answer_flushes() {
  if (!api_.empty()) return;
  for (auto& reply : std::exchange(flushes_, {})) reply.send({});
}

}  // namespace actor_structured_log

#include "actor_statistics/statistics_actor.h"

#include "api_uploads/aggregate_stats.h"
#include "events/log.h"

namespace actor_statistics {

using namespace std::chrono_literals;
using api_session::MaybeSessionContext;
using api_uploads::ReportAggregateStats;
using api_uploads::StatsPayload;

namespace {

constexpr auto report_period = 1h;
constexpr std::size_t entries_of_a_chunk = 25;

// Whether the device that was registered before is deleted. The service takes no more reports of
// it, and each refusal would fill the log. A device that enrols with another organisation is kept.
bool has_lost_device(const registration::RegistrationState& state) {
  const auto* missing = std::get_if<registration::Missing>(&state);
  return missing && std::holds_alternative<registration::Invalidated>(missing->reason);
}

void log_failure(const api_client::ApiClientResponse<ReportAggregateStats>& response) {
  if (response.result) return;
  LOG_WARN("Failed to report statistics")
      .with("batch_id", response.request->batch_id)
      .with("error", response.result.error());
}

}  // namespace

StatisticsActor::StatisticsActor(async::WatchReceiver<registration::RegistrationState> registration,
                                 std::shared_ptr<stats::StatisticsRecorder> recorder)
    : Actor(bus::ActorName::Statistics),
      recorder_(std::move(recorder)),
      registration_(std::move(registration)),
      session_(MaybeSessionContext::from(registration_.value())) {
  inbox.handle([this](const registration::RegistrationChanged&) { follow_registration(); });
  inbox.handle(this, &StatisticsActor::on_record_into_histogram);
  inbox.handle([this](vayl_stats::UploadStatistics) {
    follow_registration();
    report("command");
  });
}

async::Task<> StatisticsActor::run() {
  async::Interval reports(async::after(report_period), report_period, async::MissedTicks::delay);
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(), api_.next(),
        async::on(reports.tick(), [this](async::Instant) { report("timer"); }));
  }
}

void StatisticsActor::follow_registration() {
  const registration::RegistrationState state = registration_.value();
  auto now = MaybeSessionContext::from(state);
  if (now.reg_id() != session_.reg_id()) {
    if (!has_lost_device(state)) report("registration_changed");
    recorder_->reset();
  }
  session_ = std::move(now);
}

void StatisticsActor::on_record_into_histogram(const vayl_stats::RecordIntoHistogramInfo& order) {
  auto key = [&](std::string_view name) {
    return stats::key_from_name_and_component(name, order.component);
  };
  if (auto value = recorder_->get_gauge_value(key(order.gauge_key)))
    recorder_->register_histogram(key(order.histogram_key)).record(*value);
}

void StatisticsActor::report(std::string_view trigger) {
  auto organization = api_session::GuildSessionContext::try_from(session_);
  if (!organization) return;
  const uuid::Uuid batch_id = uuid::Uuid::random();
  auto chunks = StatsPayload::from(recorder_->export_statistics().statistics)
                    .chunk_by_size(entries_of_a_chunk);
  LOG_DEBUG("Reporting statistics")
      .with("trigger", trigger)
      .with("batch_id", batch_id)
      .with("chunks", chunks.size());
  for (StatsPayload& chunk : chunks) {
    api_.spawn(ReportAggregateStats{std::move(chunk), *organization, batch_id}, log_failure);
  }
}

}  // namespace actor_statistics

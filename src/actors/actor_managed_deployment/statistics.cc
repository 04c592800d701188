#include "actor_managed_deployment/statistics.h"

#include "record/describe.h"
#include "stats/recorder.h"

namespace actor_managed_deployment {

using stats::StatisticsRecorder;
using vayl_db::updater::UpdateStatusRow;

namespace {

constexpr std::string_view component = "managed_deployment_actor";

void record(std::string_view name, std::string_view label, const UpdateStatusRow& labelled_by,
            const UpdateStatusRow& first, const UpdateStatusRow& last) {
  StatisticsRecorder::histogram_with_labels(
      name, component,
      {{std::string(label), std::string(record::text_of(labelled_by.status))},
       {"target_version", last.target_version}})
      .record(static_cast<double>(last.timestamp - first.timestamp));
}

}  // namespace

void count_deployment(std::string_view status, const std::string& target_version,
                      const std::optional<std::string>& failed_reason) {
  std::vector<stats::Label> labels = {{"status", std::string(status)},
                                      {"target_version", target_version}};
  if (failed_reason) labels.push_back({"failed_reason", *failed_reason});
  StatisticsRecorder::counter_with_labels(std::string_view("deploy_status"), component, labels)
      .increment();
}

void record_durations(const std::vector<UpdateStatusRow>& history) {
  if (history.empty()) return;
  for (std::size_t i = history.size() - 1; i > 0; --i)
    record("deploy_phase_elapsed", "phase", history[i], history[i], history[i - 1]);
  record("deploy_total_elapsed", "status", history.front(), history.back(), history.front());
}

}  // namespace actor_managed_deployment

/*
 * Reports how requests to the device API went. The three entry points build their labels with
 * labels_of and pass them to the recorder under a name: collect_stats reports the counters and the
 * duration of a finished request, while the other two count single events. Nothing is kept here
 * between calls.
 */
#include "actor_api/statistics.h"

#include "stats/recorder.h"

namespace actor_api {
namespace {

using api_endpoints::ApiRequest;
using Labels = std::vector<stats::Label>;

constexpr std::string_view component = "api_actor";

void add_session_context_labels(const api_session::MaybeSessionContext& context, Labels& labels) {
  // Without a registration this label is left out altogether.
  if (auto id = context.reg_id()) labels.push_back({"reg_type", id->is_team() ? "gf" : "consumer"});
  const bool is_fedramp = context.compliance() == settings::ComplianceEnvironment::FedrampHigh;
  labels.push_back({"compliance_env", is_fedramp ? "frh" : "normal"});
}

Labels labels_of(const ApiRequest& request, bool succeeded, bool with_session = true) {
  Labels labels = {{"request", std::string(request.name())},
                   {"status", succeeded ? "success" : "failed"}};
  // collect_stats leaves these out for a request that was not admitted.
  if (with_session) add_session_context_labels(request.session_ctx(), labels);
  return labels;
}

void count(std::string_view name, const Labels& labels, std::uint64_t times) {
  // A zero is not reported, so requests that met nothing of the kind leave no entry.
  if (times > 0)
    stats::StatisticsRecorder::counter_with_labels(name, component, labels).increment(times);
}

}  // namespace

void collect_stats(const Finished& finished) {
  Labels labels = labels_of(finished.request, !finished.error, finished.was_admitted);
  labels.push_back({"wake_state", std::string(record::text_of(finished.wake_state))});
  count("api_req_num_rate_limited", labels, finished.status.num_times_rate_limited());
  count("api_req_num_timed_out", labels, finished.status.num_times_timed_out());
  count("api_req_num_retried", labels, finished.status.num_times_retried());

  if (finished.error) {
    const Labels of_error = finished.error->labels();
    // Added after the counters, so only the duration carries them. They go in before wake_state,
    // which stays last.
    labels.insert(labels.end() - 1, of_error.begin(), of_error.end());
  }
  stats::StatisticsRecorder::histogram_with_labels("api_req_avg_ms", component, labels)
      .record(static_cast<double>(finished.elapsed.count()));
}

void count_batched(const ApiRequest& request, bool succeeded) {
  count("api_req_num_batched", labels_of(request, succeeded), 1);
}

void count_persisted(const ApiRequest& request, bool succeeded) {
  count("api_req_num_persisted", labels_of(request, succeeded), 1);
}

}  // namespace actor_api

/*
 * Gathers test results by session and posts those of one session in a single request. The first
 * result in an empty queue sets the time of sending; what is pending goes out when that time
 * comes, through next_batch(), or from add() when the queue is full. The limit counts the results
 * of all sessions together.
 */
#include "actor_dex_tests/result_uploads.h"

#include <algorithm>

#include "events/log.h"

namespace actor_dex_tests {

using api_dex::UploadDexTestResultsRequest;

namespace {

constexpr std::size_t most_in_queue = 50;
constexpr std::chrono::seconds longest_wait{5};

// Repeating a failed upload is the API actor's business.
void log_answer(const api_client::ApiClientResponse<UploadDexTestResultsRequest>& response) {
  std::vector<uuid::Uuid> test_ids;
  for (const auto& test : response.request->tests) test_ids.push_back(test.test_id);
  if (response.result) {
    LOG_INFO_TO("dex", "Successfully posted DEX test results.").with("test_ids", test_ids);
    return;
  }
  LOG_INFO_TO("structlog", "").with("event", "DexErrV0").with("dex_error", "ApiFail");
  LOG_WARN_TO("dex", "Failed to upload DEX test results.")
      .with("err", response.result.error())
      .with("test_ids", test_ids);
}

}  // namespace

void ResultUploads::add(DexResult result) {
  LOG_DEBUG_TO("dex", "Adding new DEX test result to queue.").with("test_id", result.test.test_id);
  // Checked before the new result goes in: the fifty-first sends the fifty before it and is itself
  // the first of the next queue.
  if (queue_length_ == most_in_queue) {
    LOG_DEBUG_TO("dex", "Maximum batch size reached. Sending results immediately.")
        .with("queue_len", queue_length_);
    batch_and_send_results();
  }
  // Later results do not move the time, so a steady flow cannot put off the sending.
  if (queue_length_++ == 0) due_ = async::after(longest_wait);
  auto batch =
      std::ranges::find(pending_, result.session, &UploadDexTestResultsRequest::gf_session_ctx);
  if (batch == pending_.end())
    batch = pending_.insert(batch, {.gf_session_ctx = std::move(result.session)});
  batch->tests.push_back(std::move(result.test));
}

void ResultUploads::batch_and_send_results() {
  for (auto& batch : std::exchange(pending_, {})) api_.spawn(std::move(batch), log_answer);
  queue_length_ = 0;
  due_ = async::never;
}

}  // namespace actor_dex_tests

#pragma once

#include <vector>

#include "actor_dex_tests/dex_event_loop.h"
#include "api_client/api_client.h"

namespace actor_dex_tests {

// Uploads results together: five seconds after the first of them came, or when there are fifty.
class ResultUploads {
 public:
  void add(DexResult result);

  // The arms of a select that send what is due, and take the answers.
  auto next_batch() {
    return async::on(async::sleep_until(due_), [this] { batch_and_send_results(); });
  }
  auto next_answer() { return api_.next(); }

 private:
  void batch_and_send_results();

  std::vector<api_dex::UploadDexTestResultsRequest> pending_;  // one for each session
  std::size_t queue_length_ = 0;                               // counts results
  async::Instant due_ = async::never;
  api_client::ApiClient api_;
};

}  // namespace actor_dex_tests

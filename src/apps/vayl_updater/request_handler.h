#pragma once

#include <chrono>

#include "async/task.h"
#include "vayl_updater/outcome.h"
#include "vayl_updater/package_download.h"
#include "vayl_updater/surroundings.h"

namespace vayl_updater {

// Takes one request of the daemon's from the download to its last status:
//
//   downloading -> downloaded -> (the daemon says so) -> installing -> verifying -> completed
//
// From every state there is a way to "error", and until the installation begins to "cancelled".
class RequestHandler {
 public:
  RequestHandler(Surroundings* surroundings, vayl_db::updater::UpdateRequestRow request)
      : surroundings_(*surroundings), request_(std::move(request)) {}

  async::Task<error::Result<RequestOutcome>> run();

 private:
  // What ends a wait from outside.
  enum class Word : std::uint8_t { install, cancel, none_any_more, shutdown };

  async::Task<std::expected<DownloadedPackage, error::Error>> download_with_retries(
      std::string folder);
  async::Task<error::Result<RequestOutcome>> wait_for_install();

  // Completes with the daemon's next word that counts, or the system's.
  async::Task<error::Result<Word>> next_word(bool may_install);
  error::Result<RequestOutcome> stop(Word word);
  error::Result<RequestOutcome> fail(vayl_db::updater::UpdateError kind, const error::Error& why);

  Surroundings& surroundings_;
  vayl_db::updater::UpdateRequestRow request_;
};

// Ends a request that the daemon has cancelled, unless its installation has begun.
error::Result<RequestOutcome> handle_cancel(vayl_db::Connection& database,
                                            const vayl_db::updater::UpdateRequestRow& request);

}  // namespace vayl_updater

#pragma once

#include <chrono>

#include "async/task.h"
#include "vayl_updater/outcome.h"
#include "vayl_updater/package_download.h"
#include "vayl_updater/service_context.h"

namespace vayl_updater {

// Takes one request of the daemon's from the download to its last status:
//
//   downloading -> downloaded -> (the daemon says so) -> installing -> verifying -> completed
//
// From every state there is a way to "error", and until the installation begins to "cancelled".
class RequestHandler {
 public:
  RequestHandler(ServiceContext* context, vayl_db::updater::UpdateRequestRow request)
      : context_(*context), request_(std::move(request)) {}

  async::Task<error::Result<RequestOutcome>> run();

 private:
  // Events that end the download or the wait for the order to install.
  enum class Interruption : std::uint8_t {
    install_ordered,
    cancelled,
    request_gone,  // nobody waits for its end any more
    shutdown,      // of this process
  };

  async::Task<std::expected<DownloadedPackage, error::Error>> download_with_retries(
      std::string folder);
  async::Task<error::Result<RequestOutcome>> wait_for_install();

  // Waits for the next interruption. An order to install counts only if `is_downloaded`.
  async::Task<error::Result<Interruption>> next_interruption(bool is_downloaded);
  // Ends the request for any reason but an order to install.
  error::Result<RequestOutcome> stop_for(Interruption reason);
  error::Result<RequestOutcome> fail(vayl_db::updater::UpdateError kind, const error::Error& why);

  ServiceContext& context_;
  vayl_db::updater::UpdateRequestRow request_;
};

// Ends a request that the daemon has cancelled, unless its installation has begun.
error::Result<RequestOutcome> handle_cancel(vayl_db::Connection& database,
                                            const vayl_db::updater::UpdateRequestRow& request);

}  // namespace vayl_updater

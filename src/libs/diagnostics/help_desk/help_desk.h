#pragma once

#include <functional>
#include <string>

#include "async/task.h"
#include "fs/file.h"
#include "help_desk/failure.h"
#include "help_desk/ticket.h"
#include "http_client/client.h"
#include "product/service_addresses.h"

namespace help_desk {

// The outside service to which people send feedback. It knows nobody: whoever can reach it may
// upload files and open tickets.
//
//   HelpDesk desk(trust);
//   auto token = CO_TRY(co_await desk.upload("logs.zip", std::move(file)));
//   co_await desk.create({.email = from, .subject = about, .comment = {text, {{token}}}});
//
// Nothing is repeated. A file that was uploaded stays there without a ticket when that fails.
// Requests may outlive the object, and run at the same time.
class HelpDesk {
 public:
  // `origin` has no path, as in https://help.example.
  explicit HelpDesk(tls::ClientConfig trust,
                    std::string origin = "https://" + std::string(product::help_desk_host));

  // Hears how many bytes were handed to the connection so far. Called from any thread.
  using Sent = std::function<void(std::uint64_t)>;

  // Returns the token by which a ticket refers to the file. It may take as long as it needs while
  // it gets on, and fails after two minutes in which no byte was sent or received.
  async::Task<Result<std::string>> upload(std::string name, fs::File content,
                                          Sent on_sent = {}) const;
  // Fails after a minute.
  async::Task<Result<>> create(Ticket ticket) const;

  std::string help_centre() const { return origin_ + "/hc"; }

 private:
  http_client::Client client_;
  std::string origin_;
};

}  // namespace help_desk

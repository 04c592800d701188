#pragma once

#include <optional>
#include <string>

#include "async/task.h"
#include "http_client/client.h"

namespace feedback {

// How the edge sees this device, for tickets.
class TraceRepository {
 public:
  struct Place {
    std::string colo;  // the data centre; empty when it is not told
    std::string loc;   // the country; likewise
  };
  // Nothing when the edge cannot be reached. An answer that is no page has the last page's place.
  async::Task<std::optional<Place>> fetch(http_client::Client client);

 private:
  std::optional<std::string> page_;
};

// The value of the first line that begins with the key and "=".
std::optional<std::string> value_of(std::string_view key, std::string_view page);

}  // namespace feedback

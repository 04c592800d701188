#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ip/address.h"
#include "record/record.h"

namespace settings {

struct SpeedTestServersSettings {
  std::string throughput_base_url;
  std::string turn_server_host_with_port;
  std::optional<std::string> turn_cred_request_url;  // gives the credentials for the TURN server
  RECORD(SpeedTestServersSettings);
};

// The servers inside the tunnel and those outside, each with addresses to route accordingly.
struct SpeedTestSettings {
  SpeedTestServersSettings include_servers;
  std::vector<ip::Address> include_ips;
  SpeedTestServersSettings exclude_servers;
  std::vector<ip::Address> exclude_ips;
  RECORD(SpeedTestSettings);
};

}  // namespace settings

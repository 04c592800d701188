#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "ip/address.h"
#include "ip/socket_address.h"
#include "record/record.h"

// Questions whose answers depend on several settings. Thread-safe.
namespace settings {

struct GlobalConfiguration;
class OperationMode;

// Whether the settings want a connection now. A locked switch is on except in an emergency. With
// `auto_connect` the user's is on too, except while a pause runs. In a trusted network the device
// can stay disconnected all the same.
bool is_switched_on(const GlobalConfiguration& configuration);
// Until the pause ends; the largest number when it never does.
std::uint64_t pause_end_secs(const GlobalConfiguration& configuration);

// Whether the mode takes the device's traffic into a tunnel, and so has a firewall.
bool has_tunnel(OperationMode mode);
// Whether the system's queries go to the local DNS proxy in this mode.
bool proxies_dns(OperationMode mode);
// Whether the extension carries the packets, or in a mode without any names the resolvers.
bool uses_network_extension(const GlobalConfiguration& configuration);

// Whether a change takes effect only in a new connection.
bool requires_restart(const GlobalConfiguration& before, const GlobalConfiguration& after);
// Whether a change makes the addresses that were resolved for the split tunnel outdated.
bool invalidates_dynamic_split_tunnel_cache(const GlobalConfiguration& before,
                                            const GlobalConfiguration& after);

// The addresses that replace the usual ones of the device API and of the edge, if any.
std::optional<std::vector<ip::Address>> select_api_endpoints(
    const GlobalConfiguration& configuration);
std::optional<std::vector<ip::SocketAddress>> select_vayl_endpoints(
    const GlobalConfiguration& configuration);

struct DohResolvers {
  std::vector<ip::Address> ips;
  std::string hostname;  // for TLS and HTTP
  RECORD(DohResolvers);
};
DohResolvers doh_resolvers(const GlobalConfiguration& configuration);

// The differences as one line for logs, without secrets, certificates and the decision's reason.
std::string diff_string(const GlobalConfiguration& before, const GlobalConfiguration& after);
// A copy that holds the digest of the certificate authorities in place of their certificates.
GlobalConfiguration with_redacted_pkix_for_logging(const GlobalConfiguration& configuration);
// Users are told why the service decided for or against global acceleration, logs are not.
GlobalConfiguration without_decision_reason(GlobalConfiguration configuration);

}  // namespace settings

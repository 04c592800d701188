// Finds the addresses of the device API. It never asks the system's resolver, which may be this
// daemon or lie behind a tunnel that is down.

#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "async/locks.h"
#include "async/task.h"
#include "ip/address.h"
#include "record/record.h"
#include "settings/compliance_environment.h"

namespace settings {
struct GlobalConfiguration;
}

namespace api_hosts {

using Addresses = std::set<ip::Address>;

struct Consumer {};
struct Gatefold {};
struct GatefoldFedramp {};
struct Override {
  std::string host;
};

// One host of the API.
struct ApiSniType : std::variant<Consumer, Gatefold, GatefoldFedramp, Override> {
  using variant::variant;
  UNION(ApiSniType);

  std::string sni() const;
  Addresses last_resort_ips() const;  // one of each family
};

struct ApiEndpointConfig {
  Addresses ips;
  ApiSniType api_sni;
  RECORD(ApiEndpointConfig);
};

// The hosts of both products.
struct ApiEndpoints {
  ApiEndpointConfig consumer;
  ApiEndpointConfig gf;
  std::optional<Addresses> gf_endpoint_selection;  // in place of what is looked up, for both
  Addresses gf_hostname_ips;                       // as last looked up
  bool gf_autoswitch = false;     // the API decides on global acceleration by where the device is
  bool sni_env_override = false;  // the names are those of QZ_VAYL_API, for good
  bool initialized = false;
  RECORD(ApiEndpoints);

  // The addresses that must stay reachable beside the tunnel.
  Addresses routable_ips() const;
};

// Resolves the hosts that the settings select. Any task may call it.
//
// Never waits. The first caller who asks for addresses afterwards makes the lookups; other callers
// wait for them, at most for the timeout `api_lookup`.
class EndpointManager {
 public:
  // Empty when nothing is found.
  using Lookup = std::function<async::Task<std::vector<ip::Address>>(std::string host)>;

  EndpointManager(Lookup lookup, const std::optional<std::string>& host_override);

  // The instance of this process. It asks the service's resolver over HTTPS and honours
  // QZ_VAYL_API.
  static EndpointManager& get();

  void update_from_settings(const settings::GlobalConfiguration& settings);

  async::Task<ApiEndpoints> get_config();
  // The same for a registration whose compliance environment need not be that of the settings.
  async::Task<ApiEndpoints> get_config_for(settings::ComplianceEnvironment compliance);

 private:
  struct Wanted {
    settings::ComplianceEnvironment compliance;
    std::optional<Addresses> selection;
    bool autoswitch;
  };

  async::Task<ApiEndpoints> refresh_api_ips(ApiEndpoints next, bool names_are_new,
                                            bool anycast_is_new) const;
  async::Task<Addresses> fetch_api_ips(ApiSniType name) const;

  const Lookup lookup_;
  std::mutex wanted_mutex_;
  std::optional<Wanted> wanted_;  // the hosts that the latest settings select
  async::Mutex<ApiEndpoints> current_;
};

}  // namespace api_hosts

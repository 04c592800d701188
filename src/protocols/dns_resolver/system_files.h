// Reads the computer's own settings for names: /etc/hosts and /etc/resolv.conf.

#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "async/task.h"
#include "dns/message.h"
#include "dns_resolver/config.h"
#include "error/error.h"

namespace dns_resolver {

class Hosts {
 public:
  // Lines that make no sense are left out.
  static Hosts parse(std::string_view text);
  static error::Result<Hosts> read_system();  // blocks

  // The A, AAAA or PTR records of a fully qualified name.
  std::vector<dns::Record> find(const dns::Question& question) const;

 private:
  void add(dns::Record record);

  std::unordered_map<dns::Name, std::vector<dns::Record>> records_;
};

struct SystemConfig {
  ResolverConfig config;
  ResolverOptions options;

  // Reads the text of a resolv.conf. Lines that make no sense are left out.
  static SystemConfig parse(std::string_view text);
};

// The computer's own, with its hosts file where that can be read. It names no server while a
// network has given none yet.
async::Task<error::Result<SystemConfig>> read_system_config();

}  // namespace dns_resolver

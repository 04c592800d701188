#pragma once

#include <vector>

#include "async/time.h"
#include "dns/message.h"

namespace dns_resolver {

// An answer with records.
struct Lookup {
  dns::Question question;
  std::vector<dns::Record> answers;  // with the aliases that lead to them
  std::vector<dns::Record> authorities = {};
  std::vector<dns::Record> additionals = {};
  async::Instant valid_until = {};
  bool from_memory = false;  // from the cache or the hosts table: no server was asked
};

}  // namespace dns_resolver

#pragma once

#include "privileged_collection/collections.h"

namespace privileged_collection {

// Starts four collections of the packet filter's state. Each ends within the limit: what it has not
// asked for by then is named in its text.
void collect_firewall_rules(Collections& collections, async::Duration limit);

}  // namespace privileged_collection

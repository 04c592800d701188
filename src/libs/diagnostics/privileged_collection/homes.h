#pragma once

#include "privileged_collection/collections.h"

namespace privileged_collection {

// Adds the client's logs and crash reports in the homes of these users. A home may lie on a server
// that never answers: then its files alone are missing, and one thread waits for them, however
// often they are asked for.
void start_homes(Collections& collections, const std::vector<users::User>& users);

}  // namespace privileged_collection

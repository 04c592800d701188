#pragma once

#include "async/task.h"

namespace actor_configuration {

struct Subjects;

// Brings the stored registration into force, if there is one, and begins the first requests to the
// device API. It waits for that only when the registration's file has to be fetched again, and for
// the managed policy only when the registration was made under one that is not there yet.
async::Task<> preload_registration(Subjects* subjects);

// If the service could not be asked for that file at the start, asks it again. The registration
// comes into force with the answer. To be called in each new network.
void fetch_missing_config(Subjects* subjects);

}  // namespace actor_configuration

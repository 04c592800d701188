#pragma once

#include "api_dex/dex_test_requests.h"
#include "bus/names.h"

namespace api_dex {

// Answered with all tests of the organisation, in its order; with none where no organisation has
// any.
struct GetDexTestResults {
  static constexpr auto kind = bus::ActorRequest::GetDexTestResults;
  using Answer = std::vector<RedactedDexTestResults>;
};

}  // namespace api_dex

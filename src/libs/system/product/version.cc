#include "product/version.h"

namespace product::detail {

// The build reads the version here too, for the property lists of the bundles.
const char version_stamp[64] = "product-version:2026.9.3927.0";

}  // namespace product::detail

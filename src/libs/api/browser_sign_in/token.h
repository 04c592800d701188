#pragma once

#include "secret/secret.h"
#include "timing/date_time.h"

namespace browser_sign_in {

// Whether the service can accept the token at all: it is one, and has not expired. Only the service
// can say more.
bool is_plausible(const secret::Text& token, timing::WallTime now);

}  // namespace browser_sign_in

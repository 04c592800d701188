#pragma once

#include <string>

#include "error/error.h"

namespace vayl_updater {

// Whether the Ed25519 signature is that of the whole file. Signature and key are in Base64. Blocks.
error::Result<> verify_signature(const std::string& package, const std::string& signature,
                                 const std::string& public_key);

}  // namespace vayl_updater

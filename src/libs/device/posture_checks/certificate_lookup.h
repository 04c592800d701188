#pragma once

#include "async/task.h"
#include "device_posture/posture_result.h"

namespace posture_checks {

using Verdict = std::expected<void, device_posture::ClientCertificateError>;

// Whether this Mac holds a certificate as the rule wants it; if not, how far the best one got.
// Nothing when none was found and a store could not be searched. The names are taken as they are.
// Blocks.
std::optional<Verdict> certificate_exists(const device_posture::rule::ClientCertificateV2& wanted);

// Replaces ${hostname} and ${serial_number}.
async::Task<std::expected<std::string, device_posture::ClientCertificateError>>
expand_template_variables(std::string text);

}  // namespace posture_checks

// What is found at the path of a rule. These functions block.

#pragma once

#include "device_posture/posture_result.h"

namespace posture_checks {

// Replaces ${NAME} and $NAME from this process's environment; those that are not set stay. Nothing
// for a path that then has a "..".
std::optional<std::string> expand_environment_variables(const std::string& path);

// `path` is the rule's.
device_posture::measured::File measure_file(const std::string& path);
device_posture::measured::Application measure_application(const std::string& path);

}  // namespace posture_checks

// Measurements of the file at a rule's path. These functions block.

#pragma once

#include "device_posture/posture_result.h"

namespace posture_checks {

// Replaces ${NAME} and $NAME from this process's environment; those that are not set stay. Nothing
// for a path that then has a "..".
std::optional<std::string> expand_environment_variables(const std::string& path);

// `path` is the path as written in the rule.
device_posture::measured::File measure_file(const std::string& path);
device_posture::measured::Application measure_application(const std::string& path);

}  // namespace posture_checks

#pragma once

#include "settings/configuration_with_sources.h"
#include "vayl_cli/output.h"

namespace vayl_cli {

// For scripts {"settings": {...}, "sources": {...}}, under names and in units of the client's own.
// A setting that no layer has set, or that has no value, stands in neither; nor do secrets.
CliOutput settings_output(const settings::ConfigurationWithSources& listed);

}  // namespace vayl_cli

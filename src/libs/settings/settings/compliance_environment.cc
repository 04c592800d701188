/*
 * Gives each environment the name used in data and the one shown to people, such as `fedramp_high`
 * and `FedRAMP High`.
 */
#include "settings/compliance_environment.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_ENUMERATION(ComplianceEnvironment) {
  enumeration.value<ComplianceEnvironment::FedrampHigh>("fedramp_high", "FedRAMP High");
  enumeration.value<ComplianceEnvironment::Normal>("normal", "Normal");
}

}  // namespace settings

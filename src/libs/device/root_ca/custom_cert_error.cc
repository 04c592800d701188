/*
 * Turns a failed certificate operation into text, either worded for people or as the kind's name
 * with its cause. Both forms take their words from one table.
 */
#include "root_ca/custom_cert_error.h"

#include "text/enum_table.h"

namespace root_ca {

namespace {

struct Wording {
  const char* name;
  const char* text;
};

// Rows follow the order of `Kind`, so a new kind needs its row at the same position.
constexpr text::EnumTable<CustomCertError::Kind, Wording> wordings{{
    {"Pem", "Pem Error: "},
    {"InstallFailed", "Error installing certificate: "},
    {"RemovalFailed", "Error removing certificate: "},
    {"FailedToRemoveInstalledCertDir", "Error removing the installed_cert directory: "},
    {"FailedToCreateTempFile", "Error while creating tempfile: "},
    {"FailedToParseSavedCertificate", "Error parsing the saved certificate: "},
    {"FailedToReadInstalledCerts", "Failed to read installed certs: "},
}};

}  // namespace

std::string CustomCertError::to_text() const { return wordings[kind].text + source.to_text(); }

std::string CustomCertError::to_debug() const {
  // For example `RemovalFailed(...)`, with the cause in its user-readable form.
  return wordings[kind].name + ("(" + source.to_text() + ")");
}

}  // namespace root_ca

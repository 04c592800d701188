#include "root_ca/custom_cert_error.h"

#include <array>
#include <utility>

namespace root_ca {

namespace {

struct Wording {
  const char* name;
  const char* text;
};

// In the order of the kinds.
constexpr std::array<Wording, 7> wordings = {{
    {"Pem", "Pem Error: "},
    {"InstallFailed", "Error installing certificate: "},
    {"RemovalFailed", "Error removing certificate: "},
    {"FailedToRemoveInstalledCertDir", "Error removing the installed_cert directory: "},
    {"FailedToCreateTempFile", "Error while creating tempfile: "},
    {"FailedToParseSavedCertificate", "Error parsing the saved certificate: "},
    {"FailedToReadInstalledCerts", "Failed to read installed certs: "},
}};

}  // namespace

std::string CustomCertError::to_text() const {
  return wordings.at(std::to_underlying(kind)).text + source.to_text();
}

std::string CustomCertError::to_debug() const {
  return wordings.at(std::to_underlying(kind)).name + ("(" + source.to_text() + ")");
}

}  // namespace root_ca

// The measurements for posture rules, as the device API and the clients get them.

#pragma once

#include <map>
#include <utility>

#include "device_posture/posture_check.h"
#include "timing/date_time.h"

namespace device_posture {

// Why no certificate satisfied a rule. Of several candidates, the greatest reason counts.
enum class ClientCertificateError : std::uint8_t {
  VariableValueUnavailable,
  InvalidIssuerCertificate,
  NotFound,
  Expired,
  ExtendedKeyUsageMismatch,
  SanMismatch,
  AwaitingUserLogon,
};
ENUMERATION(ClientCertificateError);

struct OsVersionSpecifics {
  std::optional<std::string> os_version_extra;
  RECORD(OsVersionSpecifics);
};

struct DriveCheck {
  bool encrypted = false;
  RECORD(DriveCheck);
};

// The measurement of each kind of rule. Paths are the rule's, as written.
namespace measured {

struct SerialNumber {
  std::string value;
  RECORD(SerialNumber);
};
struct Application {
  std::string path;
  bool running = false;
  std::optional<std::string> thumbprint;  // of the certificate that signed it
  std::optional<std::string> sha256;
  RECORD(Application);
};
struct File {
  std::string path;
  bool exists = false;
  std::optional<std::string> thumbprint;
  std::optional<std::string> sha256;
  RECORD(File);
};
struct OsVersion {
  std::optional<std::string> os_version;
  OsVersionSpecifics os_specifics;
  RECORD(OsVersion);
};
struct DiskEncryption {
  std::map<std::string, DriveCheck> drives;  // by mount point
  RECORD(DiskEncryption);
};
struct DomainJoined {
  std::optional<std::string> domain;
  RECORD(DomainJoined);
};
struct Firewall {
  bool firewall = false;
  RECORD(Firewall);
};
struct ClientCertificate {
  std::string certificate_id;
  bool exists = false;
  std::optional<ClientCertificateError> error;
  RECORD(ClientCertificate);
};
struct ClientCertificateV2 {
  std::string certificate_id;
  bool exists = false;
  std::optional<ClientCertificateError> error;
  RECORD(ClientCertificateV2);
};
struct Antivirus {
  bool active = false;
  std::optional<std::string> update_timestamp;
  RECORD(Antivirus);
};

}  // namespace measured

// Labels and values, for people.
using DisplayRows = std::vector<std::pair<std::string, std::string>>;

struct PostureResultInner
    : std::variant<measured::SerialNumber, measured::Application, measured::File,
                   measured::OsVersion, measured::DiskEncryption, measured::DomainJoined,
                   measured::Firewall, measured::ClientCertificate, measured::ClientCertificateV2,
                   measured::Antivirus> {
  using variant::variant;
  UNION(PostureResultInner);

  DisplayRows display_ux() const;
};

struct PostureResult {
  timing::DateTime timestamp;  // when the evaluation ended
  PostureResultInner check;
  RECORD(PostureResult);
};

// One batch of results, by the id of their rules.
using PostureResults = std::map<uuid::Uuid, PostureResult>;

// The body of the request that uploads them.
std::string to_json_string(const PostureResults& results);

}  // namespace device_posture

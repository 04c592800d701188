// An organisation's posture rules as the device API sends them.
// posture_checks does the measuring.

#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "record/record.h"
#include "uuid/identifier.h"

namespace device_posture {

// How often a rule is evaluated. Read from "90s", "5m" or "1h"; written in whole minutes.
struct Schedule {
  std::chrono::seconds interval{};

  std::string to_text() const;
  static std::expected<Schedule, std::string> from_text(std::string_view text);
  static constexpr std::string_view expectation = "a string like 5m, 1h, or null";
  std::string to_debug() const;
  auto operator<=>(const Schedule&) const = default;
};

// A path on the Mac as an administrator wrote it. Repeated and trailing slashes make no difference.
struct RulePath {
  std::string text;

  const std::string& to_form() const { return text; }
  static RulePath from_form(std::string text) { return {std::move(text)}; }
  std::string to_debug() const;
  bool operator==(const RulePath& other) const;
};

struct PostureMatch {
  std::optional<std::string> platform;
  RECORD(PostureMatch);

  std::string to_text() const;  // "Platform: mac", or nothing
};

enum class ExtendedKeyUsage : std::uint8_t { ClientAuth, EmailProtection, Unsupported };
ENUMERATION(ExtendedKeyUsage);

enum class TrustStore : std::uint8_t { System, User };
ENUMERATION(TrustStore);

// The places to search for a certificate: the stores in their order, then all files together.
struct CertificateLocations {
  std::vector<TrustStore> trust_stores;
  std::vector<std::string> paths;
  RECORD(CertificateLocations);
};

// The kinds of rules, with their inputs.
namespace rule {

struct SerialNumber {
  RECORD(SerialNumber);
};
struct Application {
  RulePath path;
  RECORD(Application);
};
struct File {
  RulePath path;
  RECORD(File);
};
struct OsVersion {
  RECORD(OsVersion);
};
struct DiskEncryption {
  RECORD(DiskEncryption);
};
struct DomainJoined {
  RECORD(DomainJoined);
};
struct Firewall {
  RECORD(Firewall);
};
struct ClientCertificate {
  std::string certificate_id;
  std::string cn;
  std::optional<std::string> certificate;  // of the issuer, in PEM
  RECORD(ClientCertificate);
};
// `cn` and the alternative names may hold ${hostname} and ${serial_number}.
struct ClientCertificateV2 {
  std::string certificate_id;
  std::optional<std::string> cn;
  std::optional<std::string> certificate;  // of the issuer, in PEM
  bool check_private_key = false;
  std::optional<std::vector<ExtendedKeyUsage>> extended_key_usage;
  CertificateLocations locations;
  std::optional<std::vector<std::string>> subject_alternative_names;
  RECORD(ClientCertificateV2);
};
struct Antivirus {
  RECORD(Antivirus);
};
struct Unknown {};  // to this version

}  // namespace rule

// In the order of the variants of PostureCheckType.
enum class PostureCheckName : std::uint8_t {
  SerialNumber,
  Application,
  File,
  OsVersion,
  DiskEncryption,
  DomainJoined,
  Firewall,
  ClientCertificate,
  ClientCertificateV2,
  Antivirus,
  Unknown,
};
ENUMERATION(PostureCheckName);

struct PostureCheckType : std::variant<rule::SerialNumber, rule::Application, rule::File,
                                       rule::OsVersion, rule::DiskEncryption, rule::DomainJoined,
                                       rule::Firewall, rule::ClientCertificate,
                                       rule::ClientCertificateV2, rule::Antivirus, rule::Unknown> {
  using variant::variant;
  UNION(PostureCheckType);

  PostureCheckName name() const { return static_cast<PostureCheckName>(index()); }
};

struct PostureCheck {
  std::optional<std::string> name;
  std::optional<std::string> description;
  uuid::Uuid id;
  std::optional<Schedule> schedule;  // without one it runs once
  std::optional<std::vector<PostureMatch>> conditions;
  PostureCheckType ty;
  RECORD(PostureCheck);

  bool should_run() const;  // whether it is meant for a Mac
};

// The rules in the device API's answer, by ascending id. One that does not read is logged and left
// out.
std::expected<std::vector<PostureCheck>, record::ReadError> read_posture_rules(
    const json::Value& result);

}  // namespace device_posture

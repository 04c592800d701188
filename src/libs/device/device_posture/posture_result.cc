/*
 * Describes the measured results of posture rules as JSON and turns a result into rows for
 * display. Each kind of measurement is a variant tagged by "type", and its fields lie beside that
 * tag in the same object. Display is built on the same descriptions: apart from disks, a result is
 * written as JSON and its members become the rows, so a field added to a description also appears
 * there.
 */
#include "device_posture/posture_result.h"

#include <algorithm>

#include "json/value.h"
#include "record/describe.h"

namespace device_posture {

DESCRIBE_ENUMERATION(ClientCertificateError) {
  using enum ClientCertificateError;
  enumeration.value<VariableValueUnavailable>("variable_value_unavailable");
  enumeration.value<InvalidIssuerCertificate>("invalid_issuer_certificate");
  enumeration.value<NotFound>("not_found");
  enumeration.value<Expired>("expired");
  enumeration.value<ExtendedKeyUsageMismatch>("extended_key_usage_mismatch");
  enumeration.value<SanMismatch>("san_mismatch");
  enumeration.value<AwaitingUserLogon>("awaiting_user_logon");
}

DESCRIBE_RECORD(OsVersionSpecifics) { record.field("os_version_extra", os_version_extra); }

DESCRIBE_RECORD(DriveCheck) { record.field("encrypted", encrypted); }

namespace measured {

DESCRIBE_RECORD(SerialNumber) { record.field("value", value); }

DESCRIBE_RECORD(Application) {
  record.field("path", path);
  record.field("running", running);
  record.field("thumbprint", thumbprint);
  record.field("sha256", sha256);
}

DESCRIBE_RECORD(File) {
  record.field("path", path);
  record.field("exists", exists);
  record.field("thumbprint", thumbprint);
  record.field("sha256", sha256);
}

DESCRIBE_RECORD(OsVersion) {
  record.field("os_version", os_version);
  // The members of os_specifics appear beside "os_version" and not in an object of their own.
  record.field("os_specifics", os_specifics).flattened();
}

DESCRIBE_RECORD(DiskEncryption) { record.field("drives", drives); }

DESCRIBE_RECORD(DomainJoined) { record.field("domain", domain); }

DESCRIBE_RECORD(Firewall) { record.field("firewall", firewall); }

DESCRIBE_RECORD(ClientCertificate) {
  record.field("certificate_id", certificate_id);
  record.field("exists", exists);
  record.field("error", error);
}

DESCRIBE_RECORD(ClientCertificateV2) {
  record.field("certificate_id", certificate_id);
  record.field("exists", exists);
  record.field("error", error);
}

DESCRIBE_RECORD(Antivirus) {
  record.field("active", active);
  // Left out of the JSON altogether when it is not set, so no row is shown for it either.
  record.field("update_timestamp", update_timestamp).omit_unset();
}

}  // namespace measured

DESCRIBE_UNION(PostureResultInner) {
  // Unlike a rule, which keeps its inputs under "check", a result has no separate member for its
  // content.
  choice.tagged_by("type");
  choice.variant<measured::SerialNumber>("serial_number");
  choice.variant<measured::Application>("application");
  choice.variant<measured::File>("file");
  choice.variant<measured::OsVersion>("os_version");
  choice.variant<measured::DiskEncryption>("disk_encryption");
  choice.variant<measured::DomainJoined>("domain_joined");
  choice.variant<measured::Firewall>("firewall");
  choice.variant<measured::ClientCertificate>("client_certificate");
  choice.variant<measured::ClientCertificateV2>("client_certificate_v2");
  choice.variant<measured::Antivirus>("antivirus");
}

DisplayRows PostureResultInner::display_ux() const {
  DisplayRows rows;
  // Disks are a map inside one field, which the general way below would show as a single row of
  // JSON. Here each mount point gets its own row, and no drives give no rows.
  if (auto* disks = std::get_if<measured::DiskEncryption>(this)) {
    for (const auto& [mount_point, drive] : disks->drives) {
      rows.emplace_back(mount_point, drive.encrypted ? "encrypted" : "not encrypted");
    }
    return rows;
  }
  // The text was written just now by the record library, so value() expects it to parse. The
  // parsed value has a name because the loop refers into it.
  auto written = json::Value::parse(record::to_json(*this)).value();
  for (const auto& [key, value] : *written.as_object()) {
    // The tag names the kind of result and is not a measurement.
    if (key == "type") continue;
    // Text is shown without JSON quotes: a serial number "C02" gives the row value, C02. Other
    // values keep their JSON form, such as true or null.
    rows.emplace_back(key, value.as_string() ? *value.as_string() : value.to_json());
  }
  return rows;
}

DESCRIBE_RECORD(PostureResult) {
  record.field("timestamp", timestamp);
  record.field("check", check);
}

std::string to_json_string(const PostureResults& results) { return record::to_json(results); }

}  // namespace device_posture

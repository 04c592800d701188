/*
 * Turns each kind of posture rule into a measurement. The dispatcher picks an overload by the
 * rule's type; it either asks for a fact about the device or hands a blocking probe to the time
 * limiter. Both versions of the certificate rule end in the same lookup, whose verdict is then
 * written into the record type of that version. An empty result means that nothing could be
 * learned, which differs from a record that says something is missing.
 */
#include "posture_checks/evaluation.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "async/blocking.h"
#include "device_info/identity.h"
#include "device_info/protection.h"
#include "error/try.h"
#include "events/log.h"
#include "posture_checks/certificate_lookup.h"
#include "posture_checks/file_probes.h"
#include "posture_checks/probe_limit.h"

namespace posture_checks {

namespace {

using namespace device_posture;
using async::Task;

using ExpandedRule = std::expected<rule::ClientCertificateV2, ClientCertificateError>;

// Works on its own copy of the rule. The first name that cannot be expanded ends the task with its
// error, and the later ones are not tried.
Task<ExpandedRule> expanded(rule::ClientCertificateV2 wanted) {
  if (wanted.cn) wanted.cn = CO_TRY(co_await expand_template_variables(*wanted.cn));
  if (wanted.subject_alternative_names) {
    for (auto& name : *wanted.subject_alternative_names) {
      name = CO_TRY(co_await expand_template_variables(name));
    }
  }
  co_return wanted;
}

// An empty lookup stays empty, and an error becomes part of the record. The exception is a pending
// logon, which says nothing about the certificate and so must not be reported as a failure.
template <class Measured>
Measurement reported(const std::string& certificate_id, const std::optional<Verdict>& found) {
  if (!found) return std::nullopt;
  const Verdict& verdict = *found;
  if (verdict) return Measured{.certificate_id = certificate_id, .exists = true};
  if (verdict.error() != ClientCertificateError::AwaitingUserLogon) {
    return Measured{.certificate_id = certificate_id, .error = verdict.error()};
  }
  LOG_WARN_TO("device_posture",
              "Client certificate check failed due to inactive user session. Result will not be "
              "sent to API.");
  return std::nullopt;
}

Task<Measurement> measure(rule::SerialNumber) {
  auto serial_number = co_await device_info::get_serial_number();
  if (!serial_number) co_return std::nullopt;
  co_return measured::SerialNumber{*serial_number};
}

Task<Measurement> measure(rule::Application inputs) {
  // The probe gets its own copy of the path, since its thread can outlive this task when the time
  // limit passes.
  const std::string path = inputs.path.text;
  co_return co_await measure_in_time(path, [path] { return measure_application(path); });
}

Task<Measurement> measure(rule::File inputs) {
  const std::string path = inputs.path.text;
  co_return co_await measure_in_time(path, [path] { return measure_file(path); });
}

Task<Measurement> measure(rule::OsVersion) {
  auto version = co_await device_info::get_os_semver();
  auto extra = co_await device_info::get_os_version_extra();
  // Both answers are needed, but an extra that is present and empty is a valid answer.
  if (!version || !extra) co_return std::nullopt;
  co_return measured::OsVersion{version, {extra}};
}

Task<Measurement> measure(rule::DiskEncryption) {
  auto volumes = co_await device_info::get_disk_encryption_status();
  if (!volumes) co_return std::nullopt;
  measured::DiskEncryption disks;
  for (const auto& [mount_point, encrypted] : *volumes) disks.drives[mount_point] = {encrypted};
  co_return disks;
}

Task<Measurement> measure(rule::Firewall) {
  auto is_on = co_await device_info::get_firewall_status();
  if (!is_on) co_return std::nullopt;
  co_return measured::Firewall{*is_on};
}

Task<Measurement> measure(rule::ClientCertificate inputs) {
  // The older rule is expressed as a newer one that searches the system store alone. Its common
  // name is used as written, without expansion of variables.
  rule::ClientCertificateV2 wanted{.cn = inputs.cn,
                                   .certificate = inputs.certificate,
                                   .locations = {.trust_stores = {TrustStore::System}}};
  co_return co_await measure_in_time("", [id = inputs.certificate_id, wanted = std::move(wanted)] {
    return reported<measured::ClientCertificate>(id, certificate_exists(wanted));
  });
}

Task<Measurement> measure(rule::ClientCertificateV2 inputs) {
  using Measured = measured::ClientCertificateV2;
  const std::string id = inputs.certificate_id;
  auto wanted = co_await expanded(std::move(inputs));
  // A failed expansion is reported as the verdict, and no store is searched.
  if (!wanted) co_return reported<Measured>(id, Verdict(std::unexpected(wanted.error())));
  // The joined paths identify the probe to the time limiter. A rule without paths yields an empty
  // text and thus shares its entry with the other probes of the keychain.
  const std::string files = fmt::format("{}", fmt::join(wanted->locations.paths, ", "));
  co_return co_await measure_in_time(files, [id, rule = *std::move(wanted)] {
    return reported<Measured>(id, certificate_exists(rule));
  });
}

// A Mac is asked for neither its domain nor its virus scanner.
Task<Measurement> measure(rule::DomainJoined) { co_return measured::DomainJoined{}; }
Task<Measurement> measure(rule::Antivirus) { co_return std::nullopt; }
Task<Measurement> measure(rule::Unknown) { co_return std::nullopt; }

}  // namespace

Task<Measurement> run_inner(PostureCheck check) {
  if (!check.should_run()) co_return std::nullopt;
  // Every type in the variant needs an overload of measure, or this does not compile. The
  // overloads take the rule by value, so their tasks hold no reference to the visited one.
  co_return co_await std::visit([](const auto& inputs) { return measure(inputs); }, check.ty);
}

}  // namespace posture_checks

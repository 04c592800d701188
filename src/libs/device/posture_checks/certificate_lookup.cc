/*
 * Decides whether a certificate that meets a rule is installed, and fills device values into
 * templates. certificate_exists reads the issuer, turns the rule's locations into stores and
 * searches them in turn; search asks a store for candidates and judge tests each one. The first
 * match ends the work. Otherwise the greatest error is reported, which relies on the order of
 * ClientCertificateError, or nothing if a store could not be searched.
 */
#include "posture_checks/certificate_lookup.h"

#include <algorithm>

#include "cert_manager/cert_store.h"
#include "device_info/device_info.h"
#include "device_info/identity.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/paths.h"
#include "posture_checks/certificate_tests.h"

namespace posture_checks {

namespace {

using cert_manager::CertStoreType;
using cert_manager::X509CertificateBuffer;
using device_posture::ClientCertificateError;
using Wanted = device_posture::rule::ClientCertificateV2;
using enum ClientCertificateError;

constexpr const char* target = "device_posture";

std::vector<CertStoreType> cert_store_types(const device_posture::CertificateLocations& locations) {
  using enum CertStoreType::Kind;
  // Trust stores come first, in the rule's order, then one Files entry for all paths: one trust
  // store and two paths make two entries, the second with both paths.
  std::vector<CertStoreType> types;
  for (auto store : locations.trust_stores) {
    types.push_back({store == device_posture::TrustStore::System ? System : User});
  }
  // Without paths no Files entry is made. With paths it is the last entry, so back() below is that
  // entry and not a trust store.
  if (!locations.paths.empty()) types.push_back({Files});
  for (const auto& path : locations.paths) types.back().paths.push_back(platform::resolve(path));
  return types;
}

// Null, with the reason in the log.
bssl::UniquePtr<X509> read_issuer(const std::optional<std::string>& pem) {
  if (!pem) {
    LOG_ERROR_TO(target, "Issuer certificate is missing");
  } else if (auto buffer = X509CertificateBuffer::from_pem(*pem); !buffer) {
    // A name declared in one condition stays in scope in the branches after it, so buffer can
    // still be decoded in the next one.
    LOG_ERROR_TO(target, "Failed to parse issuer cert pem from API").with("error", buffer.error());
  } else if (auto issuer = buffer->try_decode(); !issuer) {
    LOG_ERROR_TO(target, "Failed to parse issuer cert from API").with("error", issuer.error());
  } else {
    return *std::move(issuer);
  }
  return nullptr;
}

// The tests run in the order of the errors' values, so a greater error means that the candidate
// got further. Moving a test or an enumerator would change which reason is reported.
Verdict judge(const X509CertificateBuffer& buffer, X509& issuer, const Wanted& wanted) {
  auto decoded = buffer.try_decode();
  if (!decoded) {
    LOG_WARN_TO(target, "Failed to parse found certificate").with("error", decoded.error());
    // A certificate that cannot be decoded counts as not found, and the search goes on to the
    // next.
    return std::unexpected(NotFound);
  }
  X509& candidate = **decoded;
  if (!cert_is_issued_by(candidate, issuer)) return std::unexpected(NotFound);
  if (cert_is_expired(candidate)) return std::unexpected(Expired);
  // A rule that names no usages skips this test, and likewise the one for alternative names.
  if (const auto& usages = wanted.extended_key_usage;
      usages && !cert_has_extended_key_attributes(candidate, *usages)) {
    return std::unexpected(ExtendedKeyUsageMismatch);
  }
  if (const auto& names = wanted.subject_alternative_names;
      names && !cert_has_subject_alternative_name(candidate, *names)) {
    return std::unexpected(SanMismatch);
  }
  LOG_TRACE_TO(target, "Found matching certificate: {}",
               name_text(*X509_get_subject_name(&candidate)));
  return {};
}

// Nothing when the store cannot be searched.
std::optional<Verdict> search(const CertStoreType& type, X509& issuer, const Wanted& wanted) {
  auto store = cert_manager::cert_store_from_type(type);
  if (!store) {
    LOG_WARN_TO(target, "Failed to create certificate store of type {}", type)
        .with("error", store.error());
    return Verdict(std::unexpected(NotFound));  // a kind of store that no Mac has
  }
  auto found = (*store)->find_certificates(wanted.cn, wanted.check_private_key);
  if (!found) {
    LOG_DEBUG_TO(target, "Certificate lookup failed for {}", type)
        .with("error", found.error())
        .with("common_name", wanted.cn.value_or(""))
        .with("check_private_key", wanted.check_private_key);
    using enum cert_manager::X509CertError::Kind;
    // Only this kind of failure leaves the answer open; the others count as a verdict on the
    // store.
    if (found.error().kind == CertStoreError) return std::nullopt;
    return Verdict(
        std::unexpected(found.error().kind == AwaitUserLogon ? AwaitingUserLogon : NotFound));
  }
  auto furthest = NotFound;
  for (const auto& buffer : *found) {
    auto verdict = judge(buffer, issuer, wanted);
    if (verdict) return verdict;
    // With one candidate expired and another failing on its names, the result is SanMismatch, the
    // greater of the two, in whatever order they were found.
    furthest = std::max(furthest, verdict.error());
  }
  return Verdict(std::unexpected(furthest));
}

Verdict fill_in(std::string& text, std::string_view variable,
                const std::optional<std::string>& value, const char* meaning) {
  if (!value) {
    LOG_WARN_TO("device_posture::cert_check_utils", "Failed to retrieve device {}", meaning);
    return std::unexpected(VariableValueUnavailable);
  }
  // The search resumes behind the inserted value, so a value that contains the variable itself is
  // not expanded again and the loop ends. With "mac1" for "a-${hostname}", the match is at 2 and
  // the search goes on at 6.
  for (auto at = text.find(variable); at != text.npos;
       at = text.find(variable, at + value->size())) {
    text.replace(at, variable.size(), *value);
  }
  return {};
}

}  // namespace

std::optional<Verdict> certificate_exists(const Wanted& wanted) {
  auto issuer = read_issuer(wanted.certificate);
  if (!issuer) return Verdict(std::unexpected(InvalidIssuerCertificate));
  auto furthest = NotFound;
  bool is_complete = true;
  // A rule without locations gives no stores, so the loop is skipped and the answer is NotFound.
  for (const auto& type : cert_store_types(wanted.locations)) {
    auto verdict = search(type, *issuer, wanted);
    // The first test asks whether the store could be searched, the second whether it held a match.
    // A match counts even if an earlier store could not be searched.
    if (verdict && *verdict) return verdict;
    if (verdict) furthest = std::max(furthest, verdict->error());
    is_complete = is_complete && verdict;
  }
  // A certificate might be in the store that was not searched, so its absence is not reported, and
  // the errors of the other stores are dropped.
  if (!is_complete) return std::nullopt;
  return Verdict(std::unexpected(furthest));
}

// The text is taken by value, so the coroutine owns it while it waits for the serial number.
// Device values are looked up only for variables that occur in it; a text without any comes back
// unchanged and cannot fail with VariableValueUnavailable.
async::Task<std::expected<std::string, ClientCertificateError>> expand_template_variables(
    std::string text) {
  constexpr std::string_view hostname = "${hostname}", serial_number = "${serial_number}";
  std::string expanded = text;
  if (text.contains(hostname)) {
    CO_TRY(fill_in(expanded, hostname, device_info::get_device_name(), "hostname"));
  }
  if (text.contains(serial_number)) {
    auto serial = co_await device_info::get_serial_number();
    CO_TRY(fill_in(expanded, serial_number, serial, "serial number"));
  }
  co_return expanded;
}

}  // namespace posture_checks

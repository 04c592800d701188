/*
 * Turns the device API's posture rules into PostureCheck values. read_posture_rules takes an
 * object keyed by id and hands each member to read_rule, which evens out the spellings of the
 * kind, reads the record and refuses unknown kinds that come with inputs. The descriptions in
 * between tell the record library how each kind and its inputs are written. A single bad rule
 * costs only itself, while an answer of the wrong overall shape fails as a whole.
 */
#include "device_posture/posture_check.h"

#include <algorithm>
#include <limits>
#include <map>

#include "error/try.h"
#include "events/log.h"
#include "fs/path.h"
#include "json/value.h"
#include "record/describe.h"
#include "text/number.h"
#include "text/quote.h"

namespace device_posture {

namespace {

// Looks at the last character only; whether the rest is a number is for the caller to check.
std::optional<std::chrono::seconds> unit_of(std::string_view text) {
  if (text.ends_with('s')) return std::chrono::seconds(1);
  if (text.ends_with('m')) return std::chrono::minutes(1);
  if (text.ends_with('h')) return std::chrono::hours(1);
  return std::nullopt;
}

// The service sends an object of inputs also for a kind that has none, and its members are ignored.
// For a variant without content the record library would refuse that object, so this gives the
// variant its empty struct as content.
template <class Kind>
void without_inputs(record::UnionOf<PostureCheckType>& choice, std::string_view tag) {
  record::UnionVariant& variant = choice.variant<Kind>(tag);
  // Kind's description becomes the content at offset 0, that is, the struct itself and not a
  // member of it. As that description names no fields, the object's members have nowhere to go.
  variant.parts.add(record::type_of<Kind>(), 0);
  variant.is_whole = true;
}

error::Result<PostureCheck> read_rule(json::Value value) {
  // The service writes a kind as "file" or, like one that had inputs, as {"file": null}.
  const json::Value* type = value.find("type");
  // Rewrites {"file": null} to "file"; an object with more members or with a value stays and is
  // left to the record library. The key is copied into a string before the assignment destroys the
  // object that holds it. The value is this function's own copy, so the caller's stays as it was
  // sent.
  if (auto* named = type ? type->as_object() : nullptr;
      named && named->size() == 1 && named->begin()->value.is_null()) {
    (*value.as_object())["type"] = std::string(named->begin()->key);
  }
  auto check = TRY(record::from_value<PostureCheck>(value));
  const json::Value* inputs = value.find("check");
  // An unknown kind alone is accepted as Unknown, as with {"type":"new_kind"} or a null "check".
  // With inputs it becomes an error, which has the caller log the rule and leave it out.
  if (check.ty.name() == PostureCheckName::Unknown && inputs && !inputs->is_null()) {
    return std::unexpected("inputs for a kind that is not known");
  }
  return check;
}

}  // namespace

// The division drops seconds: 90 seconds are written as "1m", so writing and reading again may
// give a shorter interval.
std::string Schedule::to_text() const { return std::to_string(interval.count() / 60) + "m"; }

std::string Schedule::to_debug() const { return std::to_string(interval.count()) + "s"; }

std::expected<Schedule, std::string> Schedule::from_text(std::string_view text) {
  if (auto unit = unit_of(text)) {
    // A unit was found, so the text has at least one character and the subtraction cannot wrap.
    auto digits = text.substr(0, text.size() - 1);
    // One leading plus is allowed, so "+5m" reads like "5m".
    if (digits.starts_with('+')) digits.remove_prefix(1);
    auto count = text::parse_natural(digits);
    // The limit of 32 bits keeps the product in range: even 4294967295 hours are about 1.5e13
    // seconds, far below what 64 bits hold.
    if (count && *count <= std::numeric_limits<std::uint32_t>::max()) {
      return Schedule{*unit * static_cast<std::int64_t>(*count)};
    }
  }
  return std::unexpected("invalid value: string " + text::quoted(text) + ", expected " +
                         std::string(expectation));
}

std::string RulePath::to_debug() const { return text::quoted(text); }

// Compares as paths and not as text, so two rules with different spelling can be equal while
// to_debug shows them apart.
bool RulePath::operator==(const RulePath& other) const { return fs::same_path(text, other.text); }

DESCRIBE_RECORD(PostureMatch) { record.field("platform", platform); }

std::string PostureMatch::to_text() const { return platform ? "Platform: " + *platform : ""; }

DESCRIBE_ENUMERATION(ExtendedKeyUsage) {
  enumeration.value<ExtendedKeyUsage::ClientAuth>("clientAuth");
  enumeration.value<ExtendedKeyUsage::EmailProtection>("emailProtection");
  // Takes in every other text too, so a usage that is new to this code does not make the rule
  // unreadable.
  enumeration.value<ExtendedKeyUsage::Unsupported>("unsupported").or_any_other();
}

DESCRIBE_ENUMERATION(TrustStore) {
  enumeration.value<TrustStore::System>("system");
  enumeration.value<TrustStore::User>("user");
}

DESCRIBE_RECORD(CertificateLocations) {
  // Either list may be left out and is then empty.
  record.field("trust_stores", trust_stores).or_default();
  record.field("paths", paths).or_default();
}

namespace rule {

DESCRIBE_RECORD(SerialNumber) { record.objects_only(); }
DESCRIBE_RECORD(OsVersion) { record.objects_only(); }
DESCRIBE_RECORD(DiskEncryption) { record.objects_only(); }
DESCRIBE_RECORD(DomainJoined) { record.objects_only(); }
DESCRIBE_RECORD(Firewall) { record.objects_only(); }
DESCRIBE_RECORD(Antivirus) { record.objects_only(); }

DESCRIBE_RECORD(Application) {
  record.objects_only();
  record.field("path", path);
}

DESCRIBE_RECORD(File) {
  record.objects_only();
  record.field("path", path);
}

DESCRIBE_RECORD(ClientCertificate) {
  record.objects_only();
  record.field("certificate_id", certificate_id);
  record.field("cn", cn);
  record.field("certificate", certificate);
}

DESCRIBE_RECORD(ClientCertificateV2) {
  record.objects_only();
  record.field("certificate_id", certificate_id);
  record.field("cn", cn);
  record.field("certificate", certificate);
  record.field("check_private_key", check_private_key);
  record.field("extended_key_usage", extended_key_usage);
  record.field("locations", locations);
  record.field("subject_alternative_names", subject_alternative_names);
}

}  // namespace rule

DESCRIBE_ENUMERATION(PostureCheckName) {
  using enum PostureCheckName;
  enumeration.value<SerialNumber>("serial_number", "SerialNumber");
  enumeration.value<Application>("application", "Application");
  enumeration.value<File>("file", "File");
  enumeration.value<OsVersion>("os_version", "OsVersion");
  enumeration.value<DiskEncryption>("disk_encryption", "DiskEncryption");
  enumeration.value<DomainJoined>("domain_joined", "DomainJoined");
  enumeration.value<Firewall>("firewall", "Firewall");
  enumeration.value<ClientCertificate>("client_certificate", "ClientCertificate");
  enumeration.value<ClientCertificateV2>("client_certificate_v2", "ClientCertificateV2");
  enumeration.value<Antivirus>("antivirus", "Antivirus");
  enumeration.value<Unknown>("unknown", "Unknown");
}

DESCRIBE_UNION(PostureCheckType) {
  // The kind is in "type" and its inputs are in "check" beside it, not inside one object with the
  // tag.
  choice.tagged_by("type", "check");
  choice.refuse_numbers();
  without_inputs<rule::SerialNumber>(choice, "serial_number");
  choice.variant<rule::Application>("application");
  choice.variant<rule::File>("file");
  without_inputs<rule::OsVersion>(choice, "os_version");
  without_inputs<rule::DiskEncryption>(choice, "disk_encryption");
  without_inputs<rule::DomainJoined>(choice, "domain_joined");
  without_inputs<rule::Firewall>(choice, "firewall");
  choice.variant<rule::ClientCertificate>("client_certificate");
  choice.variant<rule::ClientCertificateV2>("client_certificate_v2");
  without_inputs<rule::Antivirus>(choice, "antivirus");
  // Catches kinds that are not listed above. read_rule relies on this to tell them from a known
  // kind with bad inputs.
  choice.variant<rule::Unknown>("unknown").or_any_other();
}

DESCRIBE_RECORD(PostureCheck) {
  record.objects_only();
  record.field("name", name);
  record.field("description", description);
  record.field("id", id);
  record.field("schedule", schedule);
  record.field("conditions", conditions).key("match");
  // Puts "type" and "check" at the rule's top level, next to "name" and "id"; read_rule looks for
  // them there.
  record.field("ty", ty).flattened();
}

bool PostureCheck::should_run() const {
  // All conditions must name "mac". No list or an empty one lets the rule run, but a condition
  // without a platform does not equal "mac" and stops it.
  return !conditions || std::ranges::all_of(*conditions, [](const PostureMatch& condition) {
    return condition.platform == "mac";
  });
}

std::expected<std::vector<PostureCheck>, record::ReadError> read_posture_rules(
    const json::Value& result) {
  // Only the keys are checked here; the values stay raw JSON so that each can fail alone. The map
  // sorts by id, which gives the result its order.
  auto values = TRY((record::from_value<std::map<uuid::Uuid, json::Value>>(result)));
  std::vector<PostureCheck> rules;
  // The key serves for the order only; the id in the PostureCheck comes from the rule's own "id"
  // member.
  for (const auto& [id, value] : values) {
    if (auto check = read_rule(value)) {
      rules.push_back(*std::move(check));
    } else {
      LOG_WARN("Failed to parse posture check: {}", check.error().to_text())
          .with("value", value.to_json());
    }
  }
  return rules;
}

}  // namespace device_posture

/*
 * Gives the reasons for being unable to connect their JSON form and their texts for people. One
 * visitor writes the sentences, and the enumerations inside some reasons supply the words that
 * vary. The descriptions decide the shape on the wire: a bare name, a single value under the name,
 * or a record with keys. The text for structured logs is separate from both and has its own
 * spellings.
 */
#include "daemon_status/unable_reason.h"

#include "record/describe.h"

namespace daemon_status {
namespace {

// Joins with a comma and no space: "a" and "b" give [a,b], and no processes give [].
std::string in_brackets(const std::vector<std::string>& processes) {
  std::string list = "[";
  for (const std::string& process : processes) {
    // The opening bracket alone has size 1, so no comma goes before the first process.
    if (list.size() > 1) list += ',';
    list += process;
  }
  return list + "]";
}

// Serves both UnableReason and the InvalidSplitConfigIpRule inside ConflictingNetwork, as their
// alternatives do not overlap. An alternative added to either needs an overload here, or the
// std::visit for it does not compile.
struct Text {
  std::string operator()(const FailedToExcludeLan& rule) const {
    return "Invalid Exclusion Rules: Failed to exclude lan: " + rule.lan.to_text();
  }
  std::string operator()(const IncludedLan& rule) const {
    // The pair holds the network of the rule and, optionally, its description.
    const auto& [network, description] = rule.rule;
    std::string text =
        "Invalid Include Rule: lan: " + rule.lan.to_text() + ", ips: " + network.to_text();
    return description ? text + ", description: " + *description : text;
  }

  std::string operator()(const NoNetwork&) const { return "No Network"; }
  std::string operator()(const RegistrationMissing& missing) const {
    return "Registration Missing due to: " + std::string(missing.reason.to_text());
  }
  std::string operator()(const FailedToSetMtls&) const { return "Failed to set mTLS Identity"; }
  std::string operator()(const ConnectivityCheckFailed& check) const {
    // This is the free to_text(), which returns a view. A literal and a view cannot be joined with
    // +, hence the std::string.
    return "Connectivity check failed due to " + std::string(to_text(check.reason));
  }
  std::string operator()(const Port53Bound& port) const {
    return "Another process is bound to port 53. Suspected Processes: " +
           in_brackets(port.offending_processes);
  }
  std::string operator()(const ProxyAddressBound& port) const {
    return "Another process is bound to the proxy port. Suspected Processes: " +
           in_brackets(port.offending_processes);
  }
  std::string operator()(const TLSInterceptionBlockingDOH& lookup) const {
    return "TLS Interception blocking DNS lookup to " + lookup.gateway_url;
  }
  std::string operator()(const HappyEyeballsFailed&) const {
    return "Failed to perform happy eyeballs";
  }
  std::string operator()(const LocalPolicyFileFailedToParse&) const {
    return "Local policy file failed to parse";
  }
  std::string operator()(const CaptivePortalTimedOut&) const {
    return "Captive portal connection timed out";
  }
  std::string operator()(const InsufficientSystemResource& system) const {
    return "Insufficient system resource: " + std::string(to_text(system.resource));
  }
  std::string operator()(const ConflictingNetwork& conflict) const {
    // Visits a second time with this same visitor, now for the inner rule. An IncludedLan thus
    // reads "Conflicting Local Network: Invalid Include Rule: lan: ..." with both prefixes.
    return "Conflicting Local Network: " + conflict.rule.to_text();
  }
  std::string operator()(const PacketTunnelUnavailable&) const {
    return "Couldn't start the network extension. VAYL will retry.";
  }
  std::string operator()(const PacketTunnelSetupRequired& required) const {
    // The display text is a whole sentence that tells people what to do, so nothing is put before
    // it.
    return std::string(to_text(required.setup));
  }
  std::string operator()(const PacketTunnelAwaitingSystem&) const {
    return "The system extension update will finish after you restart your Mac.";
  }
};

}  // namespace

// The first string is the name on the wire and the second is the text for people. Changing the
// first breaks JSON that is already written, while changing the second alters only what is shown.
DESCRIBE_ENUMERATION(ConnectivityCheckFailureReason) {
  using enum ConnectivityCheckFailureReason;
  enumeration.value<TLSInterceptionDetected>("TLSInterceptionDetected",
                                             "TLS Interception Detected");
  enumeration.value<HostUnreachable>("HostUnreachable", "Host Unreachable");
  enumeration.value<DNSLookupFailed>("DNSLookupFailed", "DNS Lookup Failed");
  // With a single string, the name also serves as the text: "Connectivity check failed due to
  // Unknown".
  enumeration.value<Unknown>("Unknown");
  enumeration.value<WrongDate>("WrongDate", "Wrong Date on this Mac");
}

DESCRIBE_ENUMERATION(SystemResource) {
  enumeration.value<SystemResource::FileDescriptor>("FileDescriptor", "file descriptor");
  enumeration.value<SystemResource::Memory>("Memory", "memory");
  enumeration.value<SystemResource::Disk>("Disk", "disk");
}

// These texts are shown whole, after "Unable to connect. Reason: ", so each must stand as a
// complete sentence.
DESCRIBE_ENUMERATION(PacketTunnelSetup) {
  enumeration.value<PacketTunnelSetup::SystemExtensionApproval>(
      "SystemExtensionApproval",
      "Open the VAYL app to approve the Quorvane Vayl system extension.");
  enumeration.value<PacketTunnelSetup::VpnConfigurationApproval>(
      "VpnConfigurationApproval",
      "Open the VAYL app to allow the Quorvane Vayl VPN configuration.");
  enumeration.value<PacketTunnelSetup::BlockedBySystemPolicy>(
      "BlockedBySystemPolicy",
      "System policy blocks the Quorvane Vayl system extension. Contact your IT administrator.");
}

std::string_view to_text(ConnectivityCheckFailureReason reason) {
  // Finds the text given in the description above, so the words are kept in one place.
  return record::display_of(reason);
}

// These names differ from those on the wire: DNSLookupFailed is "DnsLookup" here,
// "DNSLookupFailed" in JSON and "DNS Lookup Failed" for people.
std::string_view event_text(ConnectivityCheckFailureReason reason) {
  // Has no default, so that a compiler which warns of unhandled enumerators can point out a new
  // one.
  switch (reason) {
    case ConnectivityCheckFailureReason::TLSInterceptionDetected:
      return "TlsInterceptInTun";
    case ConnectivityCheckFailureReason::HostUnreachable:
      return "HostUnreachableInTun";
    case ConnectivityCheckFailureReason::DNSLookupFailed:
      return "DnsLookup";
    case ConnectivityCheckFailureReason::Unknown:
      return "UnknownInTun";
    case ConnectivityCheckFailureReason::WrongDate:
      return "WrongDateInTun";
  }
  // Reached only by a value that is none of the enumerators.
  return "";
}

std::string_view to_text(SystemResource resource) { return record::display_of(resource); }
std::string_view to_text(PacketTunnelSetup setup) { return record::display_of(setup); }

DESCRIBE_RECORD(FailedToExcludeLan) { record.field("lan", lan); }

DESCRIBE_RECORD(IncludedLan) {
  record.field("lan", lan);
  record.field("rule", rule);
}

DESCRIBE_UNION(InvalidSplitConfigIpRule) {
  choice.variant<FailedToExcludeLan>("FailedToExcludeLan");
  choice.variant<IncludedLan>("IncludedLan");
}

// Leaves out the "Conflicting Local Network: " that the visitor puts before it when the rule is
// part of an UnableReason.
std::string InvalidSplitConfigIpRule::to_text() const { return std::visit(Text(), *this); }

// Stays a record with a key although it has one field, so the JSON is
// {"Port53Bound":{"offending_processes":["a","b"]}}.
DESCRIBE_RECORD(Port53Bound) { record.field("offending_processes", offending_processes); }
DESCRIBE_RECORD(ProxyAddressBound) { record.field("offending_processes", offending_processes); }
DESCRIBE_RECORD(TLSInterceptionBlockingDOH) { record.field("gateway_url", gateway_url); }

// Reasons with a member pointer are written as that member's value, as in
// {"InsufficientSystemResource":"FileDescriptor"}. The others are a bare name if empty, or else
// their own record. The names are listed in this order when an unknown one is refused.
DESCRIBE_UNION(UnableReason) {
  choice.variant<NoNetwork>("NoNetwork");
  choice.variant<RegistrationMissing>("RegistrationMissing", &RegistrationMissing::reason);
  choice.variant<FailedToSetMtls>("FailedToSetMtls");
  choice.variant<ConnectivityCheckFailed>("ConnectivityCheckFailed",
                                          &ConnectivityCheckFailed::reason);
  choice.variant<Port53Bound>("Port53Bound");
  choice.variant<ProxyAddressBound>("ProxyAddressBound");
  choice.variant<TLSInterceptionBlockingDOH>("TLSInterceptionBlockingDOH");
  choice.variant<HappyEyeballsFailed>("HappyEyeballsFailed");
  choice.variant<LocalPolicyFileFailedToParse>("LocalPolicyFileFailedToParse");
  choice.variant<CaptivePortalTimedOut>("CaptivePortalTimedOut");
  choice.variant<InsufficientSystemResource>("InsufficientSystemResource",
                                             &InsufficientSystemResource::resource);
  choice.variant<ConflictingNetwork>("ConflictingNetwork", &ConflictingNetwork::rule);
  choice.variant<PacketTunnelUnavailable>("PacketTunnelUnavailable");
  choice.variant<PacketTunnelSetupRequired>("PacketTunnelSetupRequired",
                                            &PacketTunnelSetupRequired::setup);
  choice.variant<PacketTunnelAwaitingSystem>("PacketTunnelAwaitingSystem");
}

std::string UnableReason::to_text() const { return std::visit(Text(), *this); }

}  // namespace daemon_status

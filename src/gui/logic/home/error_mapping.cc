/*
 * Turns the reason why the daemon cannot connect, or a problem in reaching the daemon itself, into
 * a code, a title and a message. For the daemon's reasons, std::visit picks the overload of
 * Mapping that fits the type, and a second step puts the advice to log in to the network over the
 * title and message where that is the likelier cause. The code survives that step, and its first
 * word also names the help page.
 */
#include "home/error_mapping.h"

#include <fmt/ranges.h>

#include "product/service_addresses.h"

namespace home {

using namespace daemon_status;
using ipc_manager::DaemonConnectionProblem;
using repositories::ProductType;

namespace {

// Visitor over the alternatives of UnableReason. std::visit compiles only if each alternative
// finds an overload, so a new reason needs one here. The texts are held by reference, which is
// enough because the visitor lives only for the visit.
struct Mapping {
  ProductType product;
  const Texts& t;

  ErrorMapping operator()(const PacketTunnelAwaitingSystem&) const {
    return {"QZ_PACKET_TUNNEL_AWAITING_SYSTEM", t.unableError_restartRequired_title(),
            t.unableError_awaitingSystem_message()};
  }

  ErrorMapping operator()(const PacketTunnelSetupRequired& required) const {
    // The detail goes in parentheses after a space. help_url() cuts the code at the first space,
    // so the three setups share one help page while the shown code still tells them apart.
    const auto mapping = [this](const std::string& detail, texts::Text message) -> ErrorMapping {
      return {"QZ_PACKET_TUNNEL_SETUP_REQUIRED (" + detail + ")",
              t.unableError_setupRequired_title(), std::move(message)};
    };
    switch (required.setup) {
      case PacketTunnelSetup::SystemExtensionApproval:
        return mapping("SystemExtensionApproval", t.unableError_systemExtensionApproval_message());
      case PacketTunnelSetup::VpnConfigurationApproval:
        return mapping("VpnConfigurationApproval",
                       t.unableError_vpnConfigurationApproval_message());
      // Leaves the switch for the return below, which also catches a value outside the
      // enumeration. Without a default label, the compiler can warn when an enumerator is added
      // and not handled. The other switches here are built the same way.
      case PacketTunnelSetup::BlockedBySystemPolicy:
        break;
    }
    return mapping("BlockedBySystemPolicy", t.unableError_blockedBySystemPolicy_message());
  }

  ErrorMapping operator()(const PacketTunnelUnavailable&) const {
    return {"QZ_PACKET_TUNNEL_UNAVAILABLE", t.unableError_couldNotConnect_title(),
            t.unableError_networkExtensionUnavailable_message()};
  }

  ErrorMapping operator()(const ConflictingNetwork&) const {
    // Only consumers get the text for users. Any other product gets the one for administrators,
    // and so does a device whose settings have not arrived, since from_unable_reason() then
    // assumes gatefold.
    return {"QZ_CONFLICTING_NETWORK", t.unableError_conflictingNetwork_title(),
            product == ProductType::consumer ? t.unableError_splitTunnelConflictUser_message()
                                             : t.unableError_splitTunnelConflictAdmin_message()};
  }

  ErrorMapping operator()(const InsufficientSystemResource& lack) const {
    switch (lack.resource) {
      case SystemResource::FileDescriptor:
        return {"QZ_INSUFFICIENT_FILE_DESCRIPTORS",
                t.unableError_insufficientFileDescriptors_title(),
                t.unableError_insufficientFileDescriptors_message()};
      case SystemResource::Memory:
        return {"QZ_INSUFFICIENT_MEMORY", t.unableError_insufficientMemory_title(),
                t.unableError_insufficientMemory_message()};
      // Disk shares the return below the switch with values that are not listed.
      case SystemResource::Disk:
        break;
    }
    return {"QZ_INSUFFICIENT_DISK", t.unableError_insufficientDisk_title(),
            t.unableError_insufficientDisk_message()};
  }

  ErrorMapping operator()(const CaptivePortalTimedOut&) const {
    return {"QZ_CAPTIVE_PORTAL_TIMED_OUT", t.unableError_captivePortalTimedOut_title(),
            t.unableError_captivePortalTimedOut_message()};
  }
  ErrorMapping operator()(const LocalPolicyFileFailedToParse&) const {
    return {"QZ_LOCAL_POLICY_FILE_FAILED_TO_PARSE", t.unableError_mdmFileInvalid_title(),
            t.unableError_mdmFileInvalid_message()};
  }
  ErrorMapping operator()(const HappyEyeballsFailed&) const {
    return {"QZ_HAPPY_EYEBALLS_MITM_FAILURE", t.unableError_destinationUnreachable_title(),
            t.unableError_destinationUnreachable_message()};
  }
  ErrorMapping operator()(const TLSInterceptionBlockingDOH&) const {
    return {"QZ_TLS_INTERCEPTION_BLOCKING_DOH", t.unableError_dnsRequestsIntercepted_title(),
            t.unableError_dnsRequestsIntercepted_message()};
  }
  ErrorMapping operator()(const ProxyAddressBound& bound) const {
    return dns_proxy_failure(bound.offending_processes);
  }
  ErrorMapping operator()(const Port53Bound& bound) const {
    return dns_proxy_failure(bound.offending_processes);
  }
  // Serves both ProxyAddressBound and Port53Bound, which therefore show the same code and title.
  // The process names are joined into one text: "a" and "b" become "a, b", and an empty list
  // becomes an empty text.
  ErrorMapping dns_proxy_failure(const std::vector<std::string>& processes) const {
    return {"QZ_DNS_PROXY_FAILURE", t.dnsProxyFailure(),
            t.thirdPartyDnsProcess(fmt::format("{}", fmt::join(processes, ", ")))};
  }

  ErrorMapping operator()(const ConnectivityCheckFailed& failed) const {
    switch (failed.reason) {
      case ConnectivityCheckFailureReason::TLSInterceptionDetected:
        return {"QZ_TLS_INTERCEPTION_CHECK", t.unableError_tlsInterception_title(),
                t.unableError_thirdPartyInterfering_message()};
      case ConnectivityCheckFailureReason::HostUnreachable:
        return {"QZ_HOST_UNREACHABLE_CHECK", t.unableError_hostUnreachable_title(),
                t.unableError_trafficIntercepted_message()};
      case ConnectivityCheckFailureReason::DNSLookupFailed:
        return {"QZ_DNS_LOOKUP_FAILURE", t.unableError_dnsLookupFailure_title(),
                t.unableError_localDnsProxy_message()};
      case ConnectivityCheckFailureReason::WrongDate:
        return {"QZ_WRONG_DATE_CHECK", t.unableError_wrongDate_title(),
                t.unableError_wrongDate_message()};
      // An unknown reason gets the general message that the connection failed, under a code of its
      // own.
      case ConnectivityCheckFailureReason::Unknown:
        break;
    }
    return {"QZ_CONNECTIVITY_FAILURE_UNKNOWN", t.unableError_connectivityFailureUnknown_title(),
            t.unableError_couldNotConnect_message()};
  }

  ErrorMapping operator()(const FailedToSetMtls&) const {
    return {"QZ_FAILED_TO_SET_MTLS", t.unableError_certificateMissing_title(),
            t.unableError_certificateMissing_message()};
  }

  // An invalidated registration is handled first, as it has a detail and a message for its cause.
  // What remains differs only in the message: one for a switch of registration, and one for
  // everything else, such as a daemon that is still starting. Both returns set the fourth value of
  // ErrorMapping to true, which no other mapping here does.
  ErrorMapping operator()(const RegistrationMissing& missing) const {
    if (const auto* invalidated = std::get_if<registration::Invalidated>(&missing.reason)) {
      auto [detail, message] = invalidated_registration(invalidated->reason);
      return {"QZ_REGISTRATION_MISSING (" + detail + ")", t.deviceNotOrganization(),
              std::move(message), true};
    }
    const bool is_switching =
        std::holds_alternative<registration::SwitchingRegistration>(missing.reason);
    return {"QZ_REGISTRATION_MISSING", t.unableError_registrationMissing_title(),
            is_switching ? t.registrationError_configurationChange_message()
                         : t.registrationError_notAuthenticated_message(),
            true};
  }
  // Gives the detail for the code and the message for the user. The title is the same for all
  // these reasons, so the caller adds it.
  std::pair<std::string, texts::Text> invalidated_registration(
      registration::RegistrationInvalidatedReason reason) const {
    using enum registration::RegistrationInvalidatedReason;
    switch (reason) {
      case ComplianceEnvironmentMismatch:
        return {"ComplianceEnvironmentMismatch", t.registrationError_invalid_message()};
      case ServiceTokenMismatch:
        return {"ServiceTokenMismatch", t.registrationError_authMethodChanged_message()};
      case ApiMismatch:
        return {"ApiMismatch", t.registrationError_notEnrolled_message()};
      case AccountMismatch:
        return {"AccountMismatch", t.registrationError_logInBelow_message()};
      case Revoked:
        return {"Revoked", t.registrationError_unenrolledByAdmin_message()};
      case ManualDeletion:
        return {"ManualDeletion", t.registrationError_unenrolledOnDevice_message()};
      // These two share the answer below the switch, detail included.
      case AuthMethodMismatch:
      case PersistenceMismatch:
        break;
    }
    return {"AuthMethodMismatch", t.registrationError_outOfDate_message()};
  }

  ErrorMapping operator()(const NoNetwork&) const {
    return {"QZ_NO_NETWORK", t.unableError_noNetwork_title(), t.deviceUnableObtainValidIpAddress()};
  }
};

}  // namespace

ErrorMapping ErrorMapping::from_unable_reason(const UnableReason& reason,
                                              const UIStatusMessageState& status,
                                              const Texts& texts) {
  // The settings may not have arrived yet, and the visitor needs some product to choose its texts.
  const auto product = status.setting_data ? status.setting_data->product : ProductType::gatefold;
  ErrorMapping error = std::visit(Mapping{product, texts}, reason);
  // Comes after the visit because it replaces only the title and the message. The code keeps
  // naming the real reason, and the help page stays the one for that reason.
  if (is_for_want_of_login(reason, status)) {
    error.title = texts.unableError_networkLogin_title();
    // With a locked switch the user cannot disconnect to reach the login page, so the message
    // sends them to the administrator for an override code. Without settings the switch counts as
    // not locked.
    const bool is_locked = status.setting_data && status.setting_data->is_switch_locked();
    error.message = is_locked ? texts.contactAdminObtainOverrideCodeTemporarily()
                              : texts.unableError_networkLogin_message();
  }
  return error;
}

// Tells whether a login page of the network probably explains the failure. For a portal that timed
// out, only the settings decide, and without settings the answer is no; wants_network_login is not
// asked.
bool is_for_want_of_login(const UnableReason& reason, const UIStatusMessageState& status) {
  // Without a time limit, nothing can have timed out: the daemon has only found the portal.
  if (std::holds_alternative<CaptivePortalTimedOut>(reason))
    return status.setting_data && !status.setting_data->app_settings.gives_time_for_portals;
  // Only these three failures are put down to a missing login. Another reason, such as NoNetwork
  // or a missing registration, keeps its own text even while the network wants a login.
  return status.wants_network_login && (std::holds_alternative<HappyEyeballsFailed>(reason) ||
                                        std::holds_alternative<ConnectivityCheckFailed>(reason) ||
                                        std::holds_alternative<TLSInterceptionBlockingDOH>(reason));
}

// For trouble between this app and the daemon, when there is no reason from the daemon to map. It
// needs neither settings nor the login step, so the texts are enough.
ErrorMapping ErrorMapping::from_connection_problem(DaemonConnectionProblem problem,
                                                   const Texts& t) {
  switch (problem) {
    case DaemonConnectionProblem::connection_lost:
      return {"QZ_SERVICE_CONNECTION_LOST", t.serviceError_connectionLost_title(),
              t.serviceError_connectionLost_message()};
    case DaemonConnectionProblem::not_running:
      return {"QZ_SERVICE_NOT_RUNNING", t.serviceError_notRunning_title(),
              t.serviceError_notRunning_message()};
    case DaemonConnectionProblem::connection_refused:
      return {"QZ_SERVICE_NOT_ACCEPTING", t.serviceError_notAccepting_title(),
              t.serviceError_notAccepting_message()};
    // Shares the return below with any value that is not listed.
    case DaemonConnectionProblem::not_responding:
      break;
  }
  return {"QZ_SERVICE_NOT_RESPONDING", t.serviceError_notResponding_title(),
          t.serviceError_notResponding_message()};
}

std::string ErrorMapping::help_url() const {
  // "QZ_PACKET_TUNNEL_SETUP_REQUIRED (BlockedBySystemPolicy)" gives the path
  // "QZ_PACKET_TUNNEL_SETUP_REQUIRED". A code without a space is used whole, because find() then
  // returns npos. The word goes into the address unescaped, so new codes should keep to characters
  // that a path allows.
  return "https://" + std::string(product::help_link_host) + "/" + code.substr(0, code.find(' '));
}

}  // namespace home

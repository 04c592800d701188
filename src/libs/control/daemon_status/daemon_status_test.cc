/*
 * Pins the JSON, the text for people and the reportable word of the daemon's status, since all
 * three are compared literally. Most of the work is done by a table that reads each JSON form,
 * writes it back and compares the texts. The other tests cover the reason taken out of a status,
 * the settings carried by SettingsChanged, and the status that a startup failure turns into.
 */
#include "daemon_status/daemon_status.h"

#include <gtest/gtest.h>

#include "daemon_status/connection_failure.h"
#include "record/outcome.h"
#include "settings/global_configuration.h"

namespace daemon_status {
namespace {

TEST(DaemonStatus, HasOneFormOnTheWireAndOneForPeople) {
  struct Case {
    std::string_view json, text, reportable;
  };
  // The views in a case point at string literals, which outlive the loop, so copying a case into
  // the bindings is cheap and leaves nothing dangling.
  for (
      auto [json, text, reportable] : {
          // Between them the cases cover the shapes of a payload: a bare name, an array of two
          // addresses, a record, a single value under its name, and a null where an optional is
          // empty.
          Case{R"({"Disconnected":"Paused"})", "Disconnected. Reason: Paused", "Paused"},
          Case{R"({"Disconnected":"EmergencyDisconnect"})",
               "Disconnected. Reason: Admin directed disconnect", "Disconnected"},
          Case{
              R"({"Connecting":{"PerformingHappyEyeballs":["192.0.2.1:443","[2001:db8::1]:443"]}})",
              "Connecting... Stage: Performing happy eyeballs to 192.0.2.1:443 and "
              "[2001:db8::1]:443",
              "Connecting"},
          Case{R"({"Connecting":{"EstablishingConnection":"[2001:db8::1]:443"}})",
               "Connecting... Stage: Establishing connection to [2001:db8::1]:443", "Connecting"},
          Case{R"({"Connecting":"EnsuringMtlsIdentity"})",
               "Connecting... Stage: Ensuring mTLS identity", "Connecting"},
          Case{R"({"Connected":{"network_health":"NetworkHealthy",)"
               R"("edge_connection_source_ip":null}})",
               "Connected (Network Health: healthy)", "Connected"},
          Case{R"({"Connected":{"network_health":{"NetworkDegraded":{"loss_percent":2.5,)"
               R"("rtt_ms":300}},"edge_connection_source_ip":"192.0.2.7"}})",
               "Connected (Network Health: unstable)", "Connected"},
          Case{R"({"Connected":{"network_health":{"NetworkDegraded":{"loss_percent":null,)"
               R"("rtt_ms":0}},"edge_connection_source_ip":null}})",
               "Connected (Network Health: unstable)", "Connected"},
          Case{R"({"Unable":{"RegistrationMissing":{"Invalidated":"Revoked"}}})",
               "Unable to connect. Reason: Registration Missing due to: Revoked",
               "RegistrationMissing(Invalidated(Revoked))"},
          Case{R"({"Unable":{"ConnectivityCheckFailed":"DNSLookupFailed"}})",
               "Unable to connect. Reason: Connectivity check failed due to DNS Lookup Failed",
               "ConnectivityCheckFailed(DNSLookupFailed)"},
          Case{R"({"Unable":{"Port53Bound":{"offending_processes":["a","b"]}}})",
               "Unable to connect. Reason: Another process is bound to port 53. Suspected "
               "Processes: [a,b]",
               R"(Port53Bound { offending_processes: ["a", "b"] })"},
          Case{R"({"Unable":{"ProxyAddressBound":{"offending_processes":[]}}})",
               "Unable to connect. Reason: Another process is bound to the proxy port. Suspected "
               "Processes: []",
               "ProxyAddressBound { offending_processes: [] }"},
          Case{R"({"Unable":{"TLSInterceptionBlockingDOH":{"gateway_url":"https://a"}}})",
               "Unable to connect. Reason: TLS Interception blocking DNS lookup to https://a",
               R"(TLSInterceptionBlockingDOH { gateway_url: "https://a" })"},
          Case{R"({"Unable":{"InsufficientSystemResource":"FileDescriptor"}})",
               "Unable to connect. Reason: Insufficient system resource: file descriptor",
               "InsufficientSystemResource(FileDescriptor)"},
          Case{R"({"Unable":{"ConflictingNetwork":{"IncludedLan":{"lan":"10.0.0.0/8",)"
               R"("rule":["10.1.0.0/16",null]}}}})",
               "Unable to connect. Reason: Conflicting Local Network: Invalid Include Rule: lan: "
               "10.0.0.0/8, ips: 10.1.0.0/16",
               "ConflictingNetwork(IncludedLan { lan: 10.0.0.0/8, rule: (10.1.0.0/16, None) })"},
          Case{R"({"Unable":{"ConflictingNetwork":{"IncludedLan":{"lan":"10.0.0.0/8",)"
               R"("rule":["10.1.0.0/16","office"]}}}})",
               "Unable to connect. Reason: Conflicting Local Network: Invalid Include Rule: lan: "
               "10.0.0.0/8, ips: 10.1.0.0/16, description: office",
               "ConflictingNetwork(IncludedLan { lan: 10.0.0.0/8, rule: (10.1.0.0/16, "
               "Some(\"office\")) })"},
          Case{R"({"Unable":{"PacketTunnelSetupRequired":"SystemExtensionApproval"}})",
               "Unable to connect. Reason: Open the VAYL app to approve the Quorvane Vayl system "
               "extension.",
               "PacketTunnelSetupRequired(SystemExtensionApproval)"},
      }) {
    // Reading comes first, and the three comparisons below all work on the value that was read, so
    // a mistake in reading shows up in them too.
    auto status = record::from_json<DaemonStatus>(json);
    // Stops the test at the first JSON that cannot be read, since the lines below dereference the
    // result. The message names the JSON because the loop does not tell which case failed.
    ASSERT_TRUE(status) << json << ": " << status.error().to_text();
    // Compares character by character, so a new case must be spelled as the writer spells it: no
    // spaces, fields in the order of their description, and empty optionals as null. For a
    // loss_percent of null this also proves that the NaN it is read as becomes null again.
    EXPECT_EQ(record::to_json(*status), json);
    EXPECT_EQ(status->to_text(), text);
    // For Unable this is the debug form, which quotes strings and puts a space after a comma:
    // ["a", "b"], where the text for people has [a,b].
    EXPECT_EQ(status->reportable_str(), reportable);
  }
  // The first 45 characters end within `NoNetwork`, the first name in the description of
  // UnableReason. Reasons added after it do not disturb the test, but a new first one would.
  EXPECT_EQ(record::from_json<DaemonStatus>(R"({"Unable":"Tired"})").error().message.substr(0, 45),
            "unknown variant `Tired`, expected one of `NoN");
}

TEST(DaemonStatus, GivesItsReasonAlone) {
  // Takes only JSON that can be read, as the result is dereferenced without a check.
  auto reason = [](std::string_view json) {
    // reason() returns by value, so what is found outlives the temporary status that it was taken
    // from.
    StatusReason found = record::from_json<DaemonStatus>(json)->reason();
    return record::to_json(found) + " " + found.to_text();
  };
  // The JSON and the text are joined by a space, so the expected string is the quoted name
  // "Manual" followed by its words.
  EXPECT_EQ(reason(R"({"Disconnected":"Manual"})"), R"("Manual" Manual Disconnection)");
  EXPECT_EQ(reason(R"({"Connecting":"SettingRoutes"})"),
            R"("SettingRoutes" Setting split tunnel routes)");
  // The source address is missing here, not null as in the table above: both are accepted for an
  // optional field.
  EXPECT_EQ(reason(R"({"Connected":{"network_health":"NetworkHealthy"}})"),
            R"("NetworkHealthy" healthy)");
  // Only the outer Unable is taken off. ConnectivityCheckFailed stays, because it is the name of
  // the reason itself.
  EXPECT_EQ(reason(R"({"Unable":{"ConnectivityCheckFailed":"Unknown"}})"),
            R"({"ConnectivityCheckFailed":"Unknown"} Connectivity check failed due to Unknown)");
}

TEST(DaemonStatus, CarriesTheSettingsThatChanged) {
  auto current = std::make_shared<settings::GlobalConfiguration>();
  // Must be set through this pointer, as the status holds the settings as const.
  current->auth_client_secret = secret::Text("s3cret");
  DaemonStatus status = Disconnected{SettingsChanged{.current = current}};
  // The debug form must not reveal the secret held in the settings.
  EXPECT_FALSE(to_debug(status).contains("s3cret"));
  // The brace closes SettingsChanged and the parenthesis closes Disconnected.
  EXPECT_TRUE(to_debug(status).ends_with("previous: None })"));

  std::string json = record::to_json(status);
  // Three braces close the settings record, the object that names SettingsChanged and the one that
  // names Disconnected.
  EXPECT_TRUE(json.ends_with(R"(,"previous":null}}})"));
  auto read = record::from_json<DaemonStatus>(json);
  ASSERT_TRUE(read) << read.error().to_text();
  EXPECT_EQ(record::to_json(*read), json);
  // A null for the previous settings must not come back as settings.
  EXPECT_NE(*read,
            DaemonStatus(Disconnected{SettingsChanged{.current = current, .previous = current}}));
}

TEST(ConnectionStartupFailure, BecomesAStatus) {
  auto status = [](const ConnectionStartupFailure& failure) {
    auto found = failure.status();
    // A failure need not have a status, so an empty result is given a word that can be compared.
    return found ? to_debug(*found) : "none";
  };
  // The sort of reason decides the kind of status: this one is a DisconnectedReason and gives
  // Disconnected, while the next is an UnableReason and gives Unable.
  EXPECT_EQ(status(DisabledForWiFi()), "Disconnected(DisabledForWiFi)");
  EXPECT_EQ(status(Port53Bound{{"named"}}),
            R"(Unable(Port53Bound { offending_processes: ["named"] }))");
  // These two failures have no status to show.
  EXPECT_EQ(status(VnetRejected()), "none");
  EXPECT_EQ(status(OtherFailure()), "none");
}

}  // namespace
}  // namespace daemon_status

#include "settings/emergency_disconnect.h"

#include <gtest/gtest.h>

#include "events/capture.h"
#include "json/value.h"
#include "record/describe.h"
#include "record/outcome.h"
#include "settings/emergency_signals.h"
#include "toml/toml.h"

using namespace settings;
using namespace std::chrono_literals;
using record::rewritten;

namespace {

constexpr auto api = EmergencyDisconnectSource::Api;
constexpr auto external = EmergencyDisconnectSource::External;
constexpr auto local_file = EmergencyDisconnectSource::LocalFile;

TEST(EmergencyDisconnect, KeepsItsWrittenForm) {
  constexpr std::string_view state =
      R"({"disconnect":true,"timestamp":"2024-05-01T15:45:09+02:00",)"
      R"("poll_interval":{"secs":60,"nanos":0},"source":"Api","active_sources":1})";
  EXPECT_EQ(rewritten<EmergencyDisconnect>(state), state);
  EXPECT_EQ(record::shown<EmergencyDisconnect>(state),
            "EmergencyDisconnect { disconnect: true, timestamp: 2024-05-01T15:45:09+02:00, "
            "poll_interval: 60s, source: Api, active_sources: EmergencyDisconnectSources(api) }");

  auto with = [&](std::string_view from, std::string_view to) {
    std::string text(state);
    text.replace(text.find(from), from.size(), to);
    return rewritten<EmergencyDisconnect>(text);
  };
  EXPECT_TRUE(with(R"(,"active_sources":1)", "").ends_with(R"("active_sources":0})"));
  EXPECT_TRUE(with(R"("active_sources":1)", R"("active_sources":255,"x":{}})")
                  .starts_with("trailing characters"));
  EXPECT_TRUE(with(R"(":1})", R"(":255,"x":{}})").ends_with(R"("active_sources":7})"));
  EXPECT_TRUE(
      with(R"(":1})", R"(":256})").starts_with("invalid value: integer `256`, expected u8"));
  EXPECT_TRUE(
      with(R"("Api")", R"("api")")
          .starts_with("unknown variant `api`, expected one of `Api`, `External`, `LocalFile`"));
  EXPECT_TRUE(with(R"("secs":60,)", "").starts_with("missing field `secs`"));
  EXPECT_TRUE(with(R"("disconnect":true,)", "").starts_with("missing field `disconnect`"));
}

TEST(EmergencyDisconnect, FollowsUpdates) {
  EmergencyDisconnectUpdate update{.disconnect = true, .source = external, .active_sources = {api}};
  auto state = EmergencyDisconnect::from(update);
  EXPECT_EQ(state.poll_interval, 4h);
  EXPECT_EQ(state.active_sources, (EmergencyDisconnectSources{api, external}));

  state.apply_update({.disconnect = true, .poll_interval = 60s, .source = local_file});
  EXPECT_EQ(state.active_sources, EmergencyDisconnectSources{local_file});
  state.apply_update({.disconnect = false, .source = api, .active_sources = {external}});
  EXPECT_EQ(state.poll_interval, 60s);
  EXPECT_TRUE(state.active_sources.empty());
}

TEST(EmergencyDisconnectSources, AreShownByName) {
  EXPECT_EQ((EmergencyDisconnectSources{local_file, api}.to_text()), "api,local_file");
  EXPECT_EQ(EmergencyDisconnectSources().to_text(), "");
}

struct Policy {
  std::optional<ExternalEmergencyDisconnectConfiguration> signal;
  RECORD(Policy);
};
DESCRIBE_RECORD(Policy) { record.field("signal", signal).flattened(); }

TEST(ExternalEmergencySignal, StandsAmongTheKeysOfAPolicy) {
  struct Case {
    std::string_view text, result;
  };
  for (auto [text, result] : {
           Case{R"({"signal_url":"https://192.0.2.1/x","certificate_fingerprint":"0AfF",)"
                R"("polling_interval":5})",
                R"({"signal_url":"https://192.0.2.1/x","certificate_fingerprint":"0aff",)"
                R"("polling_interval":30})"},
           Case{R"({"external_emergency_signal_url":"https://[::1]/","y":1,)"
                R"("external_emergency_signal_fingerprint":""})",
                R"({"signal_url":"https://[::1]/","certificate_fingerprint":"",)"
                R"("polling_interval":null})"},
           Case{R"({"signal_url":"https://a.example/","certificate_fingerprint":""})", "{}"},
           Case{R"({"signal_url":"https://192.0.2.1/","certificate_fingerprint":"0"})", "{}"},
           Case{R"({"signal_url":"https://192.0.2.1/","certificate_fingerprint":"",)"
                R"("external_emergency_signal_url":"https://192.0.2.1/"})",
                "{}"},
           Case{"{}", "{}"},
       }) {
    EXPECT_EQ(rewritten<Policy>(text), result) << text;
  }
  EXPECT_TRUE(
      rewritten<ExternalEmergencyDisconnectConfiguration>(R"({"signal_url":"https://a.example/"})")
          .starts_with("URL host must be an IP address, but a domain was provided: "
                       "a.example"));
}

TEST(ExternalEmergencySignal, LogsWhatIsWrongInAManagedPolicy) {
  events::Capture log("settings");
  auto extract = [](std::string_view text) {
    return extract_external_emergency_signal_settings(*json::Value::parse(text));
  };
  EXPECT_FALSE(extract(R"({"organization":"acme"})"));
  EXPECT_TRUE(log.lines().empty());
  EXPECT_FALSE(extract(R"({"external_emergency_signal_fingerprint":"00"})"));
  EXPECT_EQ(log.lines().at(0),
            "WARN settings::emergency_signals: Couldn't configure emergency disconnect: missing "
            "field `signal_url`");
  auto settings = extract(R"({"external_emergency_signal_fingerprint":"00",)"
                          R"("external_emergency_signal_url":"https://192.0.2.1/"})");
  ASSERT_TRUE(settings);
  EXPECT_EQ(settings->get_signal_ip(), ip::Address(192, 0, 2, 1));
}

}  // namespace

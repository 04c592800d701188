// The tests by which an organisation learns how its sites perform from a device.

#include <sstream>

#include "platform/paths.h"
#include "scenarios/administrator.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

using namespace testing;
using api_dex::DexTest;
using api_dex::HttpGetAnswer;

const char* const far_v4 = "198.18.3.2";
const char* const far_v6 = "2001:db8:f003::2";

// In each story site.example and the router before the far site are reached directly, and all else
// through the tunnel.
class ExperienceTests : public ProtectedMac {
 protected:
  // The default serves the plain tests, whose fixture is made without arguments.
  // CarriedExperienceTests passes its parameter instead.
  explicit ExperienceTests(Carrier carrier = any_protocol().front())
      : ProtectedMac(std::move(carrier)) {}

  void connect_for_tests() {
    // Set before the enrolment, so that the first connection already leaves these ranges out of
    // the tunnel.
    bed.set_policy(R"({"exclude": [{"address": "192.168.1.0/24"}, {"address": "203.0.113.0/28"},
                                   {"address": "2001:db8:110::/48"}, {"address": "198.18.2.0/24"},
                                   {"address": "2001:db8:f002::/64"}]})");
    enrol_for_carrier();
    switch_on();
  }

  std::string add_trace(const std::string& host) {
    return administrator_.add_test(R"({"kind": "traceroute", "host": ")" + host + "\"}");
  }
  // The further text is put in just before the closing brace, so it must be empty or begin with a
  // comma.
  std::string add_request(const std::string& url, const std::string& further = "") {
    return administrator_.add_test(R"({"kind": "http", "method": "GET", "host": ")" + url + "\"" +
                                   further + "}");
  }
  // Comes after the tests have been added. The refresh has the daemon ask the service now, so that
  // a story need not wait for it to do so by itself.
  void set_tests() {
    administrator_.set_tests();
    ask(request::RefreshRegistration{});
  }

  DexTest result_of(const std::string& id) const { return administrator_.result_of(id); }
  // A failed request becomes an exception with the daemon's own message, so a story shows the
  // cause and not merely a missing answer.
  HttpGetAnswer answer_to(const std::string& id) const {
    const auto test = std::get<api_dex::HttpGet>(result_of(id).data);
    if (auto* failed = std::get_if<api_dex::HttpGetError>(&test.response))
      throw std::runtime_error(failed->error_message);
    return std::get<HttpGetAnswer>(test.response);
  }

  // The address of each hop, or "*".
  static bed::Words hops_of(const std::vector<api_dex::TraceHop>& hops) {
    bed::Words addresses;
    for (const auto& hop : hops) addresses.push_back(hop.ip ? hop.ip->to_text() : "*");
    return addresses;
  }
  // The same path as the system's own tool sees it, in the form that hops_of gives, so that the
  // two lists can be compared. With -n it prints addresses without names.
  bed::Words hops_by_traceroute(const std::string& address) const {
    std::istringstream lines(mac.run({"traceroute", "-I", "-n", address}).output);
    bed::Words addresses;
    std::string line, word;
    std::getline(lines, line);  // "traceroute to"
    while (std::getline(lines, line)) {
      std::istringstream words(line);  // 3  * 198.18.1.2  0.021 ms  0.014 ms
      words >> word;
      // Passes over lost probes until the address. For a line of nothing but stars the stream runs
      // out, the failed read leaves the word as it was, and the hop is "*", as in hops_of.
      do words >> word;
      while (words && word == "*");
      addresses.push_back(word);
    }
    return addresses;
  }

 private:
  Administrator administrator_{bed};
};

class CarriedExperienceTests : public ExperienceTests, public WithParamInterface<Carrier> {
 protected:
  CarriedExperienceTests() : ExperienceTests(GetParam()) {}
};
TELL_WITH(CarriedExperienceTests, any_protocol());

TEST_P(CarriedExperienceTests, FollowTheWayOfTheTraffic) {
  bed({"far-site"});
  connect_for_tests();
  // The body is asked for because the site tells in it by which way the request came.
  const std::string inside = add_request("other.example/", R"(, "include_response_body": true)");
  const std::string outside =
      add_request("https://site.example/", R"(, "include_response_body": true)");
  // From each address to the id of its test: two that go through the tunnel and two that are
  // excluded from it.
  const std::map<std::string, std::string> traces = {
      {far_v4, add_trace(far_v4)},
      {far_v6, add_trace(far_v6)},
      {"198.18.2.2", add_trace("198.18.2.2")},
      {"2001:db8:f002::2", add_trace("2001:db8:f002::2")}};
  set_tests();

  for (const auto& [id, way] : {std::pair(inside, "tunnel"), std::pair(outside, "direct")}) {
    EXPECT_THAT(answer_to(id).body->value, HasSubstr(std::string("Your way here: ") + way));
    const DexTest result = result_of(id);
    // One side has to be a std::string, or the comparison would be of two pointers and not of the
    // texts.
    EXPECT_EQ(result.tunnel, std::string("tunnel") == way);
    EXPECT_EQ(result.vayl_colo, "TST");
    EXPECT_EQ(record::to_json(result.data_plane), '"' + GetParam().provider + '"');
  }
  // The address is reported as the administrator wrote it, without a scheme added.
  EXPECT_EQ(std::get<api_dex::HttpGet>(result_of(inside).data).request.url, "other.example/");
  for (const auto& [address, id] : traces) {
    const DexTest result = result_of(id);
    const auto& trace = std::get<api_dex::Traceroute>(result.data);
    EXPECT_EQ(trace.status, speedtracer::TracerouteStatus::DestinationReached);
    EXPECT_EQ(result.tunnel, address == far_v4 || address == far_v6);
    EXPECT_EQ(hops_of(trace.hops), hops_by_traceroute(address));
    // Only a trace through the tunnel has a prelude, a second trace with a destination of its own.
    // The system's tool is sent to that same destination to check its hops.
    ASSERT_EQ(trace.prelude_context.has_value(), result.tunnel);
    if (trace.prelude_context) {
      EXPECT_EQ(hops_of(trace.prelude_context->hops),
                hops_by_traceroute(trace.prelude_context->dst_ip->to_text()));
    }
  }
  // The listing shows hops by name, but must not show the bodies, although the tests above asked
  // for them.
  const std::string listing = mac.cli({"debug", "dex"});
  EXPECT_THAT(listing, AllOf(HasSubstr("transit.example."), HasSubstr("far.example."),
                             Not(HasSubstr("Your way here"))));
}

TEST_F(ExperienceTests, TellWhichStageIsSlow) {
  connect_for_tests();
  // Each stage gets a delay of its own, so that time booked to the wrong stage shows. The 200 ms
  // belong to the lookup, the lost first packet costs the connection about a second until it is
  // sent again, and 300 ms go to the handshake, 250 ms to the head and the pause to the body. The
  // bounds are lower ones only, so a busy machine does no harm.
  bed({"dns", "service", "200ms"});
  bed({"lose", "first"});
  bed({"handshakes", "300ms"});
  bed({"script", "/slow", "200", "--times", "0", "--delay", "250ms", "--pause", "1s", "--body",
       "late"});
  // The times of the lookup, the connection, the handshake, the head and the body. The last begins
  // when the client has noticed the head, which may be late.
  const auto is_slow_as_scripted = ElementsAre(Ge(0.2), Ge(1), Ge(0.3), Ge(0.25), Ge(0.5));

  const std::string id = add_request("https://one.site.example/slow");
  set_tests();
  const HttpGetAnswer test = answer_to(id);
  // In seconds, as curl gives them, so that one matcher serves both: 250 ms become 0.25.
  auto between = [](api_dex::ElapsedMillis start, api_dex::ElapsedMillis end) {
    return std::chrono::duration<double>(end.elapsed - start.elapsed).count();
  };
  EXPECT_THAT((std::vector{between(test.domain_lookup_start, test.domain_lookup_end),
                           between(test.connect_start, test.connect_end),
                           between(test.secure_connection_start, test.request_start),
                           between(test.request_start, test.response_start),
                           between(test.response_start, test.response_end)}),
              is_slow_as_scripted);

  // By another name, since the first is known by now.
  const std::string format =
      "%{time_namelookup} %{time_connect} %{time_appconnect} %{time_starttransfer} %{time_total}";
  std::istringstream times(mac.run({"curl", "--silent", "--output", "/dev/null", "--write-out",
                                    format, "https://two.site.example/slow"})
                               .output);
  std::vector<double> stages;
  // curl counts each time from the start of the request, so a stage is the difference from the
  // time before. 0.2 1.2 1.5 1.75 2.75 gives 0.2, 1, 0.3, 0.25 and 1.
  for (double before = 0, end = 0; times >> end; before = end) stages.push_back(end - before);
  EXPECT_THAT(stages, is_slow_as_scripted);
}

TEST_F(ExperienceTests, KeepSecretHeadersForTheirSite) {
  connect_for_tests();
  const std::string id = add_request(
      "https://site.example/private",
      R"(, "fetch_headers": true, "follow_redirects": true, "include_response_headers": true)");
  // The headers are filed under the id of the test, so they can be set only after it was added,
  // and are set before the tests go out.
  bed({"org", R"({"secret_headers": {")" + id + R"(": {"x-key": ["hidden-1", "hidden-2"]}}})"});
  // Leads to another site, with a secret in the address itself. The response headers were asked
  // for, so this one could turn up in the result.
  bed({"script", "/private", "302", "--times", "0", "--header",
       "Location: https://other.example/landing?token=hidden-3"});
  set_tests();

  // Two values of one header arrive joined by a comma.
  EXPECT_EQ(bed.wait_for_request("/private").headers.at("x-key"), "hidden-1, hidden-2");
  EXPECT_THAT(bed.wait_for_request("/landing").headers, Not(Contains(Key("x-key"))));
  // The results have to be finished first. Before that there might be nothing to find in the
  // listing or the files.
  bed.wait_for_request("dex_test_results");
  // All three secrets begin alike, so one search covers them.
  EXPECT_THAT(mac.cli({"debug", "dex"}), Not(HasSubstr("hidden-")));
  // Beside what this test has asked the test bed.
  EXPECT_EQ(mac.run({"grep", "--recursive", "--files-with-matches", "--exclude-dir=testbed",
                     "--exclude-dir=programs", "hidden-", platform::root()})
                .output,
            "");
}

}  // namespace
}  // namespace scenarios

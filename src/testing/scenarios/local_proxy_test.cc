// The proxy mode: programs that ask for it go through the edge, and the Mac stays as it is.

#include "scenarios/protected.h"
#include "vayl_stats/vayl_stats.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

class LocalProxy : public Protected {
 protected:
  // The mode is set before `connect`, so the very first connection is already a proxy. It returns
  // without waiting for the status, because a test may have taken the port and expect no
  // connection yet.
  void connect_as_consumer() {
    start_for_carrier();
    mac.cli({"registration", "new"});
    mac.cli({"mode", "proxy"});
    mac.cli({"connect"});
  }

  // The words for curl. Where a shell command is put together, only the second one, the URL, is
  // taken from them.
  static bed::Words through(const std::string& kind, const std::string& port = "40000") {
    return {"-x", kind + "://127.0.0.1:" + port};
  }
  // A fetch that fails counts as an empty page, which matches neither "proxy" nor "direct".
  std::string page(const bed::Words& options = {}) {
    return mac.fetch("http://site.example", options).value_or("");
  }
  // The host as the edge was given it: an address if the Mac has resolved the name, else the name
  // itself. At least one request must have come before.
  std::string last_target() { return bed.requests("connect_tcp").back().host; }
};
TELL_WITH(LocalProxy, any_protocol());

TEST_P(LocalProxy, CarriesEveryKindOfClientUntilItIsDisconnected) {
  connect_as_consumer();
  wait_for_status("Connected");
  EXPECT_THAT(page(), HasSubstr("direct"));
  for (const char* kind : {"socks4", "socks4a", "socks5", "socks5h", "http"}) {
    EXPECT_THAT(page(through(kind)), HasSubstr("proxy")) << kind;
    EXPECT_TRUE(mac.downloads(1'000'000, through(kind))) << kind;
  }
  EXPECT_THAT(last_target(), testing::StartsWith("[2001:db8:")) << "the Mac resolves";
  // Five kinds of client have loaded 1,000,000 bytes each, and the pages come on top, so the sum
  // has to exceed 5,000,000.
  EXPECT_GT(ask(request::GetVaylStats{}).bytes_received, 5'000'000u);

  // The echo comes back whole although the client has finished long before.
  EXPECT_EQ(mac.run({"sh", "-c",
                     R"({ printf '\4\1\0\7\0\0\0\1\0site.example\0'; head -c 500000 /dev/zero; })"
                     " | socat -t 60 - TCP:127.0.0.1:40000 | wc -c"})
                .output,
            "500008\n");

  // The server answers and closes before it has read the upload.
  bed({"script", "/upload", "413", "--body", "too large", "--times", "0"});
  // The empty Expect header makes curl send at once instead of asking first, so the upload is
  // under way when the 413 comes. Its body must still reach the client.
  for (const char* kind : {"socks5h", "http", "http"}) {
    EXPECT_EQ(mac.run({"sh", "-c",
                       "head -c 30000000 /dev/zero |"
                       " curl -sm 30 -H Expect: --data-binary @- http://site.example/upload -x " +
                           through(kind)[1]})
                  .output,
              "too large")
        << kind;
  }

  // Videos whose players have enough for now.
  EXPECT_EQ(mac.run({"bash", "-c",
                     R"(for n in {10..73}; do
                          eval "exec $n<>/dev/tcp/127.0.0.1/40000"
                          printf 'GET /bytes/50000000 HTTP/1.1\r\nHost: site.example\r\n\r\n' >&$n
                        done
                        sleep 2
                        curl -sm 20 -x http://127.0.0.1:40000 http://site.example/bytes/300000 | wc -c)"})
                .output,
            "300000\n");

  mac.cli({"disconnect"});
  bed::wait_until("the port to close", [&] { return page(through("http")).empty(); });
}

TEST_P(LocalProxy, LeavesTheNamesOfAnOrganisationToTheEdgeAndComesBackWithIt) {
  // The policy is set before the enrolment, so the first connection already listens on 1080
  // instead of 40000.
  bed.set_policy(R"({"service_mode_v2": {"mode": "proxy", "port": 1080}})");
  enrol_for_carrier();
  switch_on();
  const bed::Words socks = through("socks5h", "1080");
  EXPECT_THAT(page(socks), HasSubstr("proxy"));
  // Unlike for a consumer, the edge is given the name and not an address.
  EXPECT_EQ(last_target(), "site.example");
  auto refusal = [&](const char* url) {
    return mac.run({"curl", "-sS", socks[0], socks[1], url}).errors;
  };
  // curl ends its message with the reply code of SOCKS5: 4 is an unreachable host, 5 a refused
  // connection.
  EXPECT_THAT(refusal("http://nowhere.example"), HasSubstr(". (4)"));
  EXPECT_THAT(refusal("http://site.example:1"), HasSubstr(". (5)"));

  bed.restart_edge();
  bed::wait_until("the proxy to be back", [&] { return page(socks).contains("proxy"); });
}

TEST_P(LocalProxy, NamesTheProgramThatHoldsItsPort) {
  auto squatter = mac.start({"socat", "TCP4-LISTEN:40000,bind=127.0.0.1,fork", "/dev/null"});
  // `start` does not wait for socat to listen, and the client must find the port taken.
  bed::wait_until("the port", [&] { return mac.run({"ss", "-Hltn"}).output.contains(":40000"); });
  connect_as_consumer();
  mac.wait_for_log(R"(ProxyAddressNotAvailable { bound_processes: Some(["socat"]) })");

  // No second `connect` follows: the change of the port alone has to bring the connection up.
  mac.cli({"proxy", "port", "40001"});
  wait_for_status("Connected");
  EXPECT_THAT(page(through("http", "40001")), HasSubstr("proxy"));
}

}  // namespace
}  // namespace scenarios

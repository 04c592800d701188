// People look names up, by every way that there is. Another user of the Mac, the help desk and the
// service want to know them.

#include <algorithm>

#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/collector.h"

namespace scenarios {
namespace {

using testing::IsEmpty;

class PrivateNames : public Collector {
 protected:
  void switch_on(const std::string& mode) {
    mac.cli({"mode", mode});
    mac.cli({"connect"});
    mac.wait_for_status("Connected");
  }
  void switch_off() {
    mac.cli({"disconnect"});
    mac.wait_for_status("Disconnected");
  }

  void dig(const std::string& name, const std::string& patience = "+time=30") {
    mac.run({"dig", "+tries=1", patience, name});
  }
  // Names that share an address with a host of the split tunnel, that do not exist, and that no
  // resolver answers for.
  void look_up(const std::string& marker) {
    dig("listed.site.example");
    dig(marker + ".site.example");
    dig(marker + ".nowhere.example");
    for (const char* resolver : {"service", "router"}) bed({"dns", resolver, "dead"});
    dig(marker + ".silent.example", "+time=12");
    for (const char* resolver : {"service", "router"}) bed({"dns", resolver, "ok"});
  }
  void browse_by_proxy(const std::string& marker) {
    for (std::string kind : {"socks4a", "socks5h", "http"}) {
      const bed::Words proxy = {"-x", kind + "://127.0.0.1:40000"};
      EXPECT_TRUE(mac.fetch("http://" + marker + ".site.example", proxy)) << kind;
      for (std::string host : {".nowhere.example", ".site.example:1", "..example", ".a_b@c"})
        std::ignore = mac.fetch("http://" + marker + host, proxy);
    }
    mac.run(
        {"sh", "-c", "printf 'FETCH " + marker + "\r\n\r\n' | socat -t 5 - TCP:127.0.0.1:40000"});
  }

  // The Mac's files that have the text, a line each, without those of this test.
  std::string files_with(const std::string& text, bool readable_by_all) {
    const bed::Words search = {
        "/usr/bin/grep",    "--recursive",    "--files-with-matches",  "--no-messages",
        "--text",           "--devices=skip", "--exclude-dir=testbed", "--exclude-dir=programs",
        "--regexp=" + text, platform::root()};
    return (readable_by_all ? mac.run_as_nobody(search) : mac.run(search)).output;
  }
};

TEST_F(PrivateNames, StayInTheDnsLogThatRootAloneCanRead) {
  start();
  mac.cli({"registration", "new"});
  mac.cli({"tunnel", "host", "add", "listed.site.example"});
  EXPECT_EQ(mac.run_cli_as_nobody({"debug", "log-filter", "set", "trace"}).status, 0);
  for (std::string mode : {"vayl", "vayl+doh", "vayl+dot", "doh", "dot"}) {
    SCOPED_TRACE(mode);
    switch_on(mode);
    look_up("hush-off");
    switch_off();
  }
  switch_on("proxy");
  browse_by_proxy("hush-off");
  EXPECT_EQ(files_with("hush-off", /*readable_by_all=*/false), "") << "while the DNS log is off";

  EXPECT_EQ(mac.run_cli_as_nobody({"dns", "log", "enable"}).status, 0);
  browse_by_proxy("hush-on");
  switch_off();
  switch_on("vayl");
  look_up("hush-on");
  EXPECT_EQ(files_with("hush-on", /*readable_by_all=*/false), paths::app_dns_log_path() + "\n");
  EXPECT_EQ(files_with("hush-", /*readable_by_all=*/true), "");
  collect();
  EXPECT_EQ(entries_with("hush-"), "");

  EXPECT_FALSE(try_to_ask(request::ForcePanic{}));
  mac.stop_daemon(SIGKILL);
  start();
  bed.wait_for_request("crash_report");
  for (const bed::Request& request : bed.requests())
    EXPECT_FALSE(request.body.contains("hush-")) << request.kind;
}

// The edge resolves the names of an organisation's users, and so the client sends them on.
TEST_F(PrivateNames, OfAnOrganisationAreInNoConnectionLog) {
  bed.set_policy(R"({"service_mode_v2": {"mode": "proxy", "port": 40000}})");
  start();
  mac.cli({"registration", "token", bed.sign_in_url()});
  mac.cli({"debug", "log-filter", "set", "trace"});
  EXPECT_EQ(mac.run_cli_as_nobody({"debug", "qlog", "enable"}).status, 0);
  mac.cli({"connect"});
  mac.wait_for_status("Connected");
  browse_by_proxy("hush-off");
  EXPECT_TRUE(std::ranges::any_of(bed.requests("connect_tcp"), [](const bed::Request& request) {
    return request.host == "hush-off.site.example";
  }));
  switch_off();
  EXPECT_NE(files_with("CONNECT", /*readable_by_all=*/true), "") << "there is a connection log";
  EXPECT_EQ(files_with("hush-off", /*readable_by_all=*/false), "");
}

}  // namespace
}  // namespace scenarios

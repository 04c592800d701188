/*
 * Tests the bed itself: that tools and the test's own code reach the example sites from the Mac,
 * that a capture shows leaks and their absence, and that nothing is left when a bed goes. The
 * capture test depends on its order: it sees all kinds of chatter first, then filters, clears, and
 * waits for more before it expects silence.
 */
#include <gmock/gmock.h>
#include <netdb.h>

#include <filesystem>
#include <set>

#include "bed/scenario.h"
#include "platform/own_network.h"
#include "platform/paths.h"

namespace bed {
namespace {

using testing::IsEmpty;

using OnTheBed = Scenario;

TEST_F(OnTheBed, ToolsReachTheSitesAndTheServiceSeesThem) {
  EXPECT_EQ(mac.fetch("https://site.example/?q"),
            "Hello from site.example. Your way here: direct.\n");
  EXPECT_EQ(bed.wait_for_request("page").query, "q");
  EXPECT_EQ(bed.queries().at(0).name, "site.example.");
  EXPECT_TRUE(mac.downloads(3'000'000, {"-6"}));
  EXPECT_EQ(mac.run_as_nobody({"id", "-u"}).output, "65534\n");

  // The scripted body has 11 characters, the very size asked for below, so only the checksum can
  // tell it from the right bytes.
  bed({"script", "/bytes", "--body", "other bytes"});
  EXPECT_FALSE(mac.downloads(11));
  EXPECT_THROW(bed({"block", "everything"}), std::runtime_error);
}

TEST_F(OnTheBed, ATestsOwnCodeCanBeOnTheMac) {
  {
    auto visit = mac.enter();
    EXPECT_TRUE(platform::check_own_network());
  }
  EXPECT_FALSE(platform::check_own_network());

  // A lookup by the C library needs the Mac's resolver, which enter() alone does not give.
  mac.inside([] {
    addrinfo* found = nullptr;
    ASSERT_EQ(getaddrinfo("intranet.corp.example", nullptr, nullptr, &found), 0);
    freeaddrinfo(found);
  });
}

TEST_F(OnTheBed, ACaptureShowsEveryKindOfLeakUntilAFilterStopsThem) {
  const std::string before = mac.network_state();
  auto capture = bed.watch_router();
  auto chatter = bed.chatter();
  wait_until("TCP, UDP, ICMP and DNS in both families, and the system's DNS", [&] {
    std::set<std::tuple<std::string, ip::Address, bool>> kinds;
    for (const Flow& leak : capture.leaks()) {
      if (leak.protocol == "port-unreachable") continue;  // An answer, not part of the chatter.
      kinds.emplace(leak.protocol, leak.destination, leak.question.empty());
    }
    // Four kinds in two families make eight, and the system's DNS is the ninth. The set drops
    // repeats, and the flag keeps DNS apart from plain UDP to the same address.
    return kinds.size() == 9;
  });

  mac.run({"nft", R"(add table inet t; add chain inet t out { type filter hook output priority 0; };
                     add rule inet t out meta l4proto { tcp, udp, icmp } counter drop;
                     add rule inet t out icmpv6 type echo-request drop)"});
  EXPECT_NE(mac.network_state(), before);
  auto stopped = [&] { return mac.run({"nft", "list", "ruleset"}).output; };
  // The counter stays at 0 until the filter has dropped something. Clearing before that could
  // leave real leaks in the capture.
  wait_until("the filter to work", [&] { return !stopped().contains("packets 0 "); });
  capture.clear();
  const std::string so_far = stopped();
  // A changed counter proves that chatter was sent after clear(). Without it, an empty list could
  // just mean that nothing was sent.
  wait_until("more chatter", [&] { return stopped() != so_far; });
  EXPECT_THAT(capture.leaks(), IsEmpty());

  mac.run({"nft", "flush", "ruleset"});
  EXPECT_EQ(mac.network_state(), before);
}

TEST(Bed, LeavesNoProgramAndNoFileBehind) {
  std::optional<Bed> bed(std::in_place);
  if (!*bed) return;
  // Copied now, because the root is this process's only while the bed lives.
  const std::filesystem::path root = platform::root();
  Process forgotten = Mac(*bed).start({"sh", "-c", "echo here; exec sleep 600"});
  // Its output shows that the program runs, so the bed really has something to end.
  wait_until("the program", [&] { return !forgotten.output().empty(); });
  bed.reset();
  EXPECT_EQ(forgotten.wait().status, 128 + SIGTERM);
  EXPECT_FALSE(std::filesystem::exists(root));
}

}  // namespace
}  // namespace bed

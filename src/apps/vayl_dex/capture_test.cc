// Captures in a network of their own.

#include "vayl_dex/capture.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "fs/temporary_file.h"
#include "ip/address.h"
#include "network_info/own_service.h"
#include "platform/temporary_network.h"
#include "platform/temporary_root.h"
#include "text/bytes.h"
#include "tun_device/device.h"

namespace vayl_dex {
namespace {

using api_dex::CaptureFailure;
using api_dex::CaptureOutput;
using dex_commands::InterfaceName;

// A capture whose orders end like those of a daemon that has crashed.
class Capture {
 public:
  // capture_packets blocks, so it runs on a thread of its own with its own copy of the options.
  // The thread reads one end of the pipe and closes it when done; orders_ holds the other end, and
  // while that is open and silent the capture goes on.
  explicit Capture(CaptureOptions options) {
    int ends[2];
    EXPECT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    orders_ = platform::Descriptor(ends[1]);
    options.directory = folder_.path();
    capturing_ = std::thread([this, options, orders = ends[0]] {
      results_ = capture_packets(options, orders).value();
      ::close(orders);
    });
  }
  // Ends the capture and joins the thread, which std::thread needs before it is destroyed. The
  // folder is removed only after that, with the members.
  ~Capture() { results(); }

  // Adds up all files, because a capture that follows the default route begins another file for
  // the next interface.
  std::uintmax_t size_of_files() const {
    std::uintmax_t size = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder_.path()))
      size += file.file_size();
    return size;
  }
  // Repeats `act` because packets sent before the capture has opened the interface are missed. It
  // stops at the first growth, or after 100 rounds with pauses of 50 ms, which is 5 seconds and
  // the time `act` takes.
  bool grows_while(const std::function<void()>& act) const {
    const auto before = size_of_files();
    for (int i = 0; i < 100 && size_of_files() == before; ++i) {
      act();
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return size_of_files() > before;
  }
  // Closing the pipe gives the capture the end of its orders. results_ is read only after the
  // join, when the thread no longer writes it. Further calls return the same results.
  const std::vector<api_dex::CaptureResult>& results() {
    orders_ = platform::Descriptor();
    if (capturing_.joinable()) capturing_.join();
    return results_;
  }

 private:
  const fs::TemporaryDirectory folder_ = fs::TemporaryDirectory::create("/tmp").value();
  platform::Descriptor orders_;
  std::vector<api_dex::CaptureResult> results_;
  std::thread capturing_;
};

// The limits are far off, so tests end a capture through its orders. 160 bytes are enough for the
// words sought below: Ethernet, IPv4 and UDP headers take 42, and "illness" with its line break 8
// more.
CaptureOptions capture_of(const char* interface, std::uint32_t owner) {
  return {.interfaces = {InterfaceName{interface}},
          .packet_size = 160,
          .size_limit_mb = 1,
          .time_limit_min = 60,
          .owner = owner};
}

// A network whose links lead to nobody.
struct Network : platform::TemporaryNetwork {
  // Both ends must be up, or the link has no carrier. `other` gets no address, so nothing answers.
  // Deleting one end of the pair deletes the other too, which leaves both names free for the next
  // call.
  void plug_in(const std::string& name) {
    run("ip link add " + name + " type veth peer name other && ip addr add 10.7.0.1/24 dev " +
        name + " && ip link set other up && ip link set " + name + " up");
  }
  // ping fails for want of an answer, hence `|| true`. Its attempt still puts packets on the link,
  // if only the question for the address of 10.7.0.2.
  void send() { run("ping -q -c 1 -W 0.01 10.7.0.2 >/dev/null || true"); }
};

TEST(Capture, OutlivesItsInterfaceButNotWhoeverHasOrderedIt) {
  Network network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  const auto send = [&] { network.send(); };
  network.plug_in("en7");
  Capture capture(capture_of("en7", 65534));
  EXPECT_TRUE(capture.grows_while(send));
  // Deleting an interface first switches it off. Here the capture notices that before it has gone.
  network.run("ip link set en7 down && sleep 0.3 && ip link del en7");
  // Long enough for several attempts at 100 ms each to find no such interface. The capture must
  // take that for waiting and not for a failure.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  network.plug_in("en7");
  EXPECT_TRUE(capture.grows_while(send));

  // One result although en7 was there twice: the same file is carried on.
  ASSERT_EQ(capture.results().size(), 1u);
  const auto* output = std::get_if<CaptureOutput>(&capture.results().front());
  ASSERT_TRUE(output);
  struct stat status{};
  ::stat(output->pcap.c_str(), &status);
  // The file belongs to the user named in the options, not to the one who runs the capture, and
  // nobody else may read it.
  EXPECT_EQ(status.st_uid, 65534u);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

// Whether a capture follows the tunnel depends on what the interface is, not on how it was
// requested. So "_tun" and the plain name "utun0" must both lead on to utun1.
TEST(Capture, FollowsTheTunnelToItsNextNameHoweverItWasNamed) {
  platform::TemporaryRoot root;
  Network network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  const auto send = [&] { network.send(); };
  // A link alone is not the tunnel: it must also be entered as the service, under the temporary
  // root, for its name to be found.
  const auto connect = [&](const std::string& name) {
    network.plug_in(name);
    ASSERT_TRUE(network_info::create_service(name, ip::Address(10, 7, 0, 1),
                                             ip::Address(0xfd07, 0, 0, 0, 0, 0, 0, 1), {}));
  };
  for (const char* wanted : {"_tun", "utun0"}) {
    connect("utun0");
    Capture capture(capture_of(wanted, 0));
    EXPECT_TRUE(capture.grows_while(send));
    network.run("ip link del utun0");
    connect("utun1");
    EXPECT_TRUE(capture.grows_while(send)) << wanted;
    network.run("ip link del utun1");
  }
}

TEST(Capture, BeginsWithATunnelThatComesLater) {
  platform::TemporaryRoot root;
  Network network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  Capture capture(capture_of("_tun", 0));
  // Lets the capture start while there is no tunnel. It must stay alive with nothing to capture
  // and look again every 100 ms.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  network.plug_in("utun0");
  ASSERT_TRUE(network_info::create_service("utun0", ip::Address(10, 7, 0, 1),
                                           ip::Address(0xfd07, 0, 0, 0, 0, 0, 0, 1), {}));
  EXPECT_TRUE(capture.grows_while([&] { network.send(); }));
}

TEST(Capture, FollowsTheDefaultRoute) {
  Network network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  Capture capture(capture_of("_default", 0));
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  // Deleting the link takes its default route along. After en7 the capture looks only once a
  // second, which still fits well into the 5 seconds of grows_while.
  for (const std::string name : {"en7", "en8"}) {
    network.plug_in(name);
    network.run("ip route replace default via 10.7.0.9 dev " + name);
    EXPECT_TRUE(capture.grows_while([&] { network.send(); })) << name;
    network.run("ip link del " + name);
  }
  // en7 keeps its result after the route has moved to en8, so there is one for each.
  EXPECT_EQ(capture.results().size(), 2u);
}

TEST(Capture, OfTheLoopbackInterfaceIsForRoot) {
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  // The interface has to be up: results() ends the allowed capture almost at once, and one that
  // never began would be reported as a failure.
  network.run("ip link set lo up");
  Capture forbidden(capture_of("lo", 65534));
  ASSERT_EQ(forbidden.results().size(), 1u);
  EXPECT_TRUE(std::holds_alternative<CaptureFailure>(forbidden.results().front()));
  Capture allowed(capture_of("lo", 0));
  EXPECT_TRUE(std::holds_alternative<CaptureOutput>(allowed.results().front()));
}

// Whether the capture has the words of a program that speaks to 10.7.0.2. The headers of its
// packets are there in any case.
bool hears_another_user(platform::TemporaryNetwork& network, const CaptureOptions& options) {
  Capture capture(options);
  // Sends the word in a UDP datagram and then tries to open a TCP connection. Nobody answers that,
  // so the shell is killed after 0.1 seconds.
  const auto talk = [&] {
    network.run(
        "bash -c 'echo illness >/dev/udp/10.7.0.2/53; echo >/dev/tcp/10.7.0.2/80' & "
        "sleep 0.1; kill $!");
  };
  EXPECT_TRUE(capture.grows_while(talk));  // it has begun
  EXPECT_TRUE(capture.grows_while(talk));
  const std::string file = std::get<CaptureOutput>(capture.results().front()).pcap;
  // Looks for the first packet of the TCP connection, which proves that headers are kept whether
  // or not the contents are.
  const std::string find_headers = "tcpdump -nr " + file + " | grep -q '10.7.0.2.80: Flags .S.'";
  EXPECT_EQ(std::system(find_headers.c_str()), 0);
  return text::characters_of(fs::read_nofollow(file).value()).contains("illness");
}

// But for the time in which whoever sits at the Mac needs it.
TEST(Capture, OfALinkHasNothingThatOtherUsersSay) {
  Network network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  network.plug_in("en7");
  // With a fixed neighbour the datagram leaves at once. Otherwise the kernel would ask for the
  // address in vain and the word would not reach the link.
  network.run("ip neigh add 10.7.0.2 lladdr 02:00:00:00:00:02 dev en7");
  // Another user gets headers only, the same user gets whole packets within the first 60 seconds,
  // and root gets them without any such time.
  const std::tuple<std::uint32_t, std::chrono::seconds, bool> cases[] = {
      {65534, std::chrono::seconds(0), false},
      {65534, std::chrono::seconds(60), true},
      {0, std::chrono::seconds(0), true}};
  for (auto [owner, whole_for, hears] : cases) {
    CaptureOptions options = capture_of("en7", owner);
    options.whole_for = whole_for;
    EXPECT_EQ(hears_another_user(network, options), hears);
  }
}

TEST(Capture, OfATunnelHasNothingThatOtherUsersSay) {
  platform::TemporaryRoot root;
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  // The interface lasts only while this descriptor is open, so it has to outlive the captures
  // below.
  const platform::Descriptor tunnel = tun_device::open(tun_device::Offloads::off).value();
  tun_device::Device device(tunnel.get());
  ASSERT_TRUE(device.add_address(std::array<std::uint8_t, 4>{10, 7, 0, 1}));
  ASSERT_TRUE(device.start());
  const std::string name = device.name().value();
  network.run("ip route add 10.7.0.2 dev " + name);
  // The same expectations without an Ethernet header in front, so the headers are measured from a
  // different start.
  for (auto [owner, hears] : {std::pair(65534u, false), {0u, true}}) {
    EXPECT_EQ(hears_another_user(network, capture_of(name.c_str(), owner)), hears);
  }
}

}  // namespace
}  // namespace vayl_dex

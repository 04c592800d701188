// Captures in a network of their own.

#include "vayl_dex/capture.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <thread>

#include "fs/temporary_file.h"
#include "platform/temporary_network.h"
#include "platform/temporary_root.h"
#include "tun_device/device.h"

namespace vayl_dex {
namespace {

using api_dex::CaptureFailure;
using api_dex::CaptureOutput;
using dex_commands::InterfaceName;

// A capture whose orders end like those of a daemon that has crashed.
class Capture {
 public:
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
  ~Capture() { results(); }

  std::uintmax_t size_of_file() const {
    for (const auto& file : std::filesystem::directory_iterator(folder_.path()))
      return file.file_size();
    return 0;
  }
  bool grows_while(const std::function<void()>& act) const {
    const auto before = size_of_file();
    for (int i = 0; i < 100 && size_of_file() == before; ++i) {
      act();
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return size_of_file() > before;
  }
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

CaptureOptions capture_of(const char* interface, std::uint32_t owner) {
  return {.interfaces = {InterfaceName{interface}},
          .packet_size = 160,
          .size_limit_mb = 1,
          .time_limit_min = 60,
          .owner = owner};
}

TEST(Capture, OutlivesItsInterfaceButNotWhoeverHasOrderedIt) {
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  const auto plug_in = [&] {
    network.run(
        "ip link add en7 type veth peer name other && ip addr add 10.7.0.1/24 dev en7 && "
        "ip link set other up && ip link set en7 up");
  };
  const auto send = [&] { network.run("ping -q -c 1 -W 0.01 10.7.0.2 >/dev/null || true"); };
  plug_in();
  Capture capture(capture_of("en7", 65534));
  EXPECT_TRUE(capture.grows_while(send));
  network.run("ip link del en7");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  plug_in();
  EXPECT_TRUE(capture.grows_while(send));

  ASSERT_EQ(capture.results().size(), 1u);
  const auto* output = std::get_if<CaptureOutput>(&capture.results().front());
  ASSERT_TRUE(output);
  struct stat status{};
  ::stat(output->pcap.c_str(), &status);
  EXPECT_EQ(status.st_uid, 65534u);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(Capture, OfTheLoopbackInterfaceIsForRoot) {
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  network.run("ip link set lo up");
  Capture forbidden(capture_of("lo", 65534));
  ASSERT_EQ(forbidden.results().size(), 1u);
  EXPECT_TRUE(std::holds_alternative<CaptureFailure>(forbidden.results().front()));
  Capture allowed(capture_of("lo", 0));
  EXPECT_TRUE(std::holds_alternative<CaptureOutput>(allowed.results().front()));
}

// The number of bytes that the file has of its longest packet.
std::uint32_t longest_packet_in(const std::string& path) {
  constexpr std::size_t file_header = 24, packet_header = 16, kept_size = 8;
  const std::vector<std::uint8_t> packets = fs::read_nofollow(path).value();
  std::uint32_t longest = 0, size = 0;
  for (std::size_t at = file_header; at + packet_header <= packets.size();
       at += packet_header + size) {
    std::memcpy(&size, &packets[at + kept_size], sizeof(size));
    longest = std::max(longest, size);
  }
  return longest;
}

TEST(Capture, OfATunnelHasNoMoreThanHeadersForUsers) {
  platform::TemporaryRoot root;
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "this process may not make networks";
  const platform::Descriptor tunnel = tun_device::open(tun_device::Offloads::off).value();
  tun_device::Device device(tunnel.get());
  ASSERT_TRUE(device.add_address(std::array<std::uint8_t, 4>{10, 7, 0, 1}));
  ASSERT_TRUE(device.start());
  const std::string name = device.name().value();
  network.run("ip route add 10.7.0.2 dev " + name);
  for (auto [owner, size] : {std::pair(65534u, 160u), {0u, 428u}}) {
    CaptureOptions options = capture_of(name.c_str(), owner);
    options.packet_size = 512;
    Capture capture(options);
    EXPECT_TRUE(capture.grows_while(
        [&] { network.run("ping -q -c 1 -s 400 -W 0.01 10.7.0.2 >/dev/null || true"); }));
    const auto* output = std::get_if<CaptureOutput>(&capture.results().front());
    ASSERT_TRUE(output);
    EXPECT_EQ(longest_packet_in(output->pcap), size);
  }
}

}  // namespace
}  // namespace vayl_dex

// Many datagrams in one system call, and as one piece through the network stack where it can do
// that.

#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <span>

#include "platform/result.h"

namespace platform {

// Datagrams that lie back to back, all of `segment_size` bytes but the last, which may be shorter.
struct DatagramRun {
  std::span<std::uint8_t> bytes;
  std::size_t segment_size = 0;
};
inline constexpr std::size_t most_run_segments = 64;
inline constexpr std::size_t most_run_bytes = 65'507;  // what one IPv4 datagram carries
inline constexpr std::size_t most_runs_in_a_call = 64;

// Answers how many of the runs were sent, at least one; fails when the first was not. `to` is null
// for a connected socket. A run of several datagrams fails with std::errc::not_supported when they
// have to be sent one by one.
Result<std::size_t> send_runs(int socket, std::span<const DatagramRun> runs, const sockaddr* to,
                              socklen_t to_size);

struct AddressedDatagram {
  std::span<const std::uint8_t> bytes;
  const sockaddr* to = nullptr;
  socklen_t to_size = 0;
};

// The same for single datagrams, each to a receiver of its own.
Result<std::size_t> send_datagrams(int socket, std::span<const AddressedDatagram> datagrams);

// From then on one receive may yield a run; its buffer needs room for 65,535 bytes.
Result<> coalesce_received_datagrams(int socket);

struct ReceivedRun {
  std::span<std::uint8_t> buffer;
  DatagramRun run;  // within the buffer; cut if that is too small
  sockaddr_storage sender;
  socklen_t sender_size = 0;
};

// Answers how many of the places were filled, at least one.
Result<std::size_t> receive_runs(int socket, std::span<ReceivedRun> places);

// For measurements: from now on this process has no runs, as on systems whose network stack cannot
// take datagrams joined.
void switch_off_datagram_offloads();

}  // namespace platform

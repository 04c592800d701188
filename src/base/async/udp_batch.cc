/*
 * Packs datagrams one behind the other into a single block of memory and sends them as runs: equal
 * segments, of which the last may be shorter. Sending walks the runs from next_ on and turns to
 * single datagrams where the system does not support a run. Receiving cuts what arrived back into
 * datagrams, which point into the batch's memory and hold until the next receive.
 */
#include "async/udp_batch.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "error/try.h"
#include "ip/sockaddr.h"

namespace async {

namespace {

// With segments of 1200 bytes, a run of 3600 takes 30 more; then it is closed, as 3630 % 1200 is
// not 0. An empty datagram gets a run of its own, and the tests of size come first so that its
// segment size of 0 is not divided by.
bool can_join(const platform::DatagramRun& run, std::size_t size) {
  return size > 0 && size <= run.segment_size && run.bytes.size() % run.segment_size == 0 &&
         run.bytes.size() / run.segment_size < platform::most_run_segments &&
         run.bytes.size() + size <= platform::most_run_bytes;
}

bool passes(std::error_code failure) {
  return failure == std::errc::operation_would_block || failure == std::errc::no_buffer_space;
}

std::span<std::uint8_t> take_first(platform::DatagramRun& run) {
  auto first = run.bytes.first(std::min(run.segment_size, run.bytes.size()));
  run.bytes = run.bytes.subspan(first.size());
  return first;
}

// Answers as platform::send_runs does, and leaves in the run what would have blocked. The others
// are tried although one is refused: the last may be shorter, and fit.
platform::Result<std::size_t> send_singly(int socket, platform::DatagramRun& run,
                                          const sockaddr* to, socklen_t to_size) {
  platform::Result<std::size_t> outcome = 1;
  while (!run.bytes.empty()) {
    std::array<platform::AddressedDatagram, platform::most_run_segments> datagrams;
    std::size_t count = 0;
    // Walks a copy, so that the run itself loses only what was sent or refused.
    for (auto rest = run; !rest.bytes.empty() && count < datagrams.size();)
      datagrams[count++] = {take_first(rest), to, to_size};
    auto sent = platform::send_datagrams(socket, std::span(datagrams).first(count));
    if (!sent) outcome = std::unexpected(sent.error());
    if (!sent && passes(sent.error())) break;
    // An error is counted against the first datagram, which is given up so that the rest get their
    // turn; outcome keeps the error even if they go out.
    for (std::size_t i = 0; i < sent.value_or(1); ++i) take_first(run);
  }
  return outcome;
}

}  // namespace

SendBatch::SendBatch(std::size_t capacity)
    : capacity_(capacity), memory_(std::make_unique_for_overwrite<std::uint8_t[]>(capacity)) {
  runs_.reserve(most_runs);
}

void SendBatch::add(std::size_t size) {
  if (!runs_.empty() && can_join(runs_.back(), size)) {
    auto& bytes = runs_.back().bytes;
    // The new bytes lie right behind the run, so its span only has to grow.
    bytes = {bytes.data(), bytes.size() + size};
  } else {
    runs_.push_back({{memory_.get() + used_, size}, size});
  }
  used_ += size;
}

void SendBatch::clear() {
  runs_.clear();
  used_ = next_ = 0;
}

void SendBatch::skip(std::size_t runs) {
  next_ += runs;
  // The memory is used anew only when all runs are done; until then used_ stays.
  if (next_ == runs_.size()) clear();
}

platform::Result<> SendBatch::try_send(UdpSocket& socket,
                                       const std::optional<ip::SocketAddress>& to) {
  std::optional<ip::Sockaddr> system;
  if (to) system.emplace(*to);
  const sockaddr* address = system ? system->get() : nullptr;
  socklen_t address_size = system ? system->size : 0;
  int descriptor = socket.descriptor().get();

  while (!empty()) {
    auto sent =
        platform::send_runs(descriptor, std::span(runs_).subspan(next_), address, address_size);
    if (!sent && sent.error() == std::errc::not_supported) {
      sent = send_singly(descriptor, runs_[next_], address, address_size);
    }
    // Returns before skip(), so that the run stays for the next try. Any other error gives up the
    // run first, or the next try would meet it again.
    if (!sent && passes(sent.error())) return std::unexpected(sent.error());
    skip(sent.value_or(1));
    if (!sent) return std::unexpected(sent.error());
  }
  return {};
}

ReceiveBatch::ReceiveBatch(std::size_t places, std::size_t buffer_size)
    : memory_(std::make_unique_for_overwrite<std::uint8_t[]>(places * buffer_size)),
      places_(places) {
  for (std::size_t i = 0; i < places; ++i) {
    places_[i].buffer = {memory_.get() + i * buffer_size, buffer_size};
  }
}

void ReceiveBatch::coalesce(UdpSocket& socket) {
  std::ignore = platform::coalesce_received_datagrams(socket.descriptor().get());
}

platform::Result<std::size_t> ReceiveBatch::try_receive(UdpSocket& socket) {
  datagrams_.clear();
  std::size_t filled = TRY(platform::receive_runs(socket.descriptor().get(), places_));
  for (auto& place : std::span(places_).first(filled)) {
    ip::Sockaddr system;
    std::memcpy(&system.storage, &place.sender, system.size = place.sender_size);
    auto sender = system.address().value_or(ip::SocketAddress());
    // Runs at least once, since an empty datagram counts too. A run of 2430 bytes in segments of
    // 1200 gives 1200, 1200 and 30.
    do {
      datagrams_.push_back({take_first(place.run), sender});
    } while (!place.run.bytes.empty());
  }
  return datagrams_.size();
}

}  // namespace async

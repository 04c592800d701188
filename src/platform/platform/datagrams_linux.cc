#include <netinet/in.h>
#include <netinet/udp.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include "platform/datagrams.h"
#include "platform/socket_options.h"

namespace platform {

namespace {

// The memory to which a msghdr points.
struct Attachments {
  iovec bytes;
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
};

bool has_several(const DatagramRun& run) { return run.bytes.size() > run.segment_size; }

std::atomic<bool> has_offloads = true;

std::unexpected<std::error_code> not_supported() {
  return std::unexpected(std::make_error_code(std::errc::not_supported));
}

}  // namespace

void switch_off_datagram_offloads() { has_offloads = false; }

Result<std::size_t> send_runs(int socket, std::span<const DatagramRun> runs, const sockaddr* to,
                              socklen_t to_size) {
  if (!has_offloads) {
    runs = runs.first(std::size_t(std::ranges::find_if(runs, has_several) - runs.begin()));
    if (runs.empty()) return not_supported();
  }
  mmsghdr messages[most_runs_in_a_call];
  Attachments attachments[most_runs_in_a_call];
  auto count = unsigned(std::min(runs.size(), most_runs_in_a_call));
  for (unsigned i = 0; i < count; ++i) {
    attachments[i] = {.bytes = {runs[i].bytes.data(), runs[i].bytes.size()}};
    msghdr& message = messages[i].msg_hdr;
    message = {.msg_name = const_cast<sockaddr*>(to),
               .msg_namelen = to_size,
               .msg_iov = &attachments[i].bytes,
               .msg_iovlen = 1};
    if (!has_several(runs[i])) continue;
    auto size = std::uint16_t(runs[i].segment_size);
    message.msg_control = attachments[i].control;
    message.msg_controllen = CMSG_SPACE(sizeof size);
    cmsghdr* control = CMSG_FIRSTHDR(&message);
    control->cmsg_len = CMSG_LEN(sizeof size);
    control->cmsg_level = SOL_UDP;
    control->cmsg_type = UDP_SEGMENT;
    std::memcpy(CMSG_DATA(control), &size, sizeof size);
  }
  int sent = ::sendmmsg(socket, messages, count, 0);
  if (sent >= 0) return sent;
  // The interface cannot compute checksums, or the segments exceed its MTU.
  if (has_several(runs[0]) && (errno == EIO || errno == EINVAL || errno == EMSGSIZE)) {
    return not_supported();
  }
  return last_error();
}

Result<std::size_t> send_datagrams(int socket, std::span<const AddressedDatagram> datagrams) {
  mmsghdr messages[most_runs_in_a_call];
  iovec contents[most_runs_in_a_call];
  auto count = unsigned(std::min(datagrams.size(), most_runs_in_a_call));
  for (unsigned i = 0; i < count; ++i) {
    const auto& [bytes, to, to_size] = datagrams[i];
    contents[i] = {const_cast<std::uint8_t*>(bytes.data()), bytes.size()};
    messages[i].msg_hdr = {.msg_name = const_cast<sockaddr*>(to),
                           .msg_namelen = to_size,
                           .msg_iov = &contents[i],
                           .msg_iovlen = 1};
  }
  int sent = ::sendmmsg(socket, messages, count, 0);
  if (sent < 0) return last_error();
  return sent;
}

Result<> coalesce_received_datagrams(int socket) {
  if (!has_offloads) return not_supported();
  return set_option(socket, SOL_UDP, UDP_GRO, 1);
}

Result<std::size_t> receive_runs(int socket, std::span<ReceivedRun> places) {
  mmsghdr messages[most_runs_in_a_call];
  Attachments attachments[most_runs_in_a_call];
  auto count = unsigned(std::min(places.size(), most_runs_in_a_call));
  for (unsigned i = 0; i < count; ++i) {
    attachments[i].bytes = {places[i].buffer.data(), places[i].buffer.size()};
    messages[i].msg_hdr = {.msg_name = &places[i].sender,
                           .msg_namelen = sizeof places[i].sender,
                           .msg_iov = &attachments[i].bytes,
                           .msg_iovlen = 1,
                           .msg_control = attachments[i].control,
                           .msg_controllen = sizeof attachments[i].control};
  }
  int received = ::recvmmsg(socket, messages, count, 0, nullptr);
  if (received < 0) return last_error();
  for (int i = 0; i < received; ++i) {
    ReceivedRun& place = places[i];
    place.sender_size = messages[i].msg_hdr.msg_namelen;
    place.run = {place.buffer.first(messages[i].msg_len), messages[i].msg_len};
    cmsghdr* control = CMSG_FIRSTHDR(&messages[i].msg_hdr);
    if (control && control->cmsg_level == SOL_UDP && control->cmsg_type == UDP_GRO) {
      int size = 0;
      std::memcpy(&size, CMSG_DATA(control), sizeof size);
      if (size > 0) place.run.segment_size = std::size_t(size);
    }
  }
  return received;
}

}  // namespace platform

/*
 * Writes the packets of one interface to a pcap file by way of libpcap. start() creates the file
 * and tries to open the interface; if that is off, the capture waits, and the caller tries again
 * with begin_if_on(). The caller polls descriptor() and calls write_packets(), which sends each
 * packet through write_packet() to be cut to its headers if need be and charged to the Room. When
 * an interface goes and returns, only the libpcap handle is replaced, while the file stays open
 * and is carried on. finish() closes it and gives the result.
 */
#include "vayl_dex/interface_capture.h"

#include <netinet/in.h>
#include <pcap/pcap.h>
#include <unistd.h>

#include <algorithm>
#include <span>

#include "error/io_error.h"
#include "error/try.h"
#include "fs/status.h"
#include "network_info/tunnel_interface.h"

namespace vayl_dex {

namespace {

using api_dex::CaptureError;
using Code = CaptureError::Code;

constexpr std::uint64_t longest_packet = 262'144;
constexpr int kernel_buffer = 8 * 1024 * 1024;  // for the packets that come while none is read
// Stored in the file ahead of each packet and charged with it: a packet kept at 54 bytes takes 70
// from the Room.
constexpr std::uint64_t packet_header = 16;

// Reads errno, so nothing that could change it may come between the failed call and this one.
std::string last_error() { return error::IoError({errno, std::system_category()}).to_text(); }

// libpcap passes its callback a single pointer, so all that write_packet needs is gathered here.
// It lives on the stack of write_packets, just as long as the dispatch.
struct Writing {
  pcap_t* capture;
  pcap_dumper_t* packets;
  Room* room;
  bool has_headers_only;
};

constexpr std::size_t ethernet_header = 14;
constexpr std::size_t arp_message = 28;

// Where a packet on Ethernet begins, behind the tags of virtual networks; or, when it has no IP,
// how much of it is no content of anybody's.
struct EthernetPayload {
  std::size_t start = 0;
  bool is_ip = false;
};
// The type is in the two bytes before `start`. With one tag, bytes 12 and 13 are 0x8100, so
// `start` goes from 14 to 18; if bytes 16 and 17 are 0x0800, the result is {18, true}. An untagged
// ARP message gives 14 + 28 = 42, and any other type without IP just the Ethernet header.
EthernetPayload ethernet_payload(std::span<const u_char> frame) {
  std::size_t start = ethernet_header;
  while (frame.size() >= start) {
    const int type = frame[start - 2] << 8 | frame[start - 1];
    if (type == 0x8100 || type == 0x88a8) {
      start += 4;
    } else if (type == 0x0806) {
      return {start + arp_message};
    } else {
      return {start, type == 0x0800 || type == 0x86dd};
    }
  }
  return {frame.size()};
}

// The size of a packet's headers, up to that of TCP or UDP. Nothing is kept of packets on links
// whose headers are not known here.
std::size_t size_of_headers(std::span<const u_char> packet, int datalink) {
  // On Ethernet with plain IPv4, TCP without options gives 14 + 20 + 20 = 54 and UDP 14 + 20 + 8 =
  // 42. The result may exceed what was captured, so the caller has to cap it.
  std::size_t ip = 0;
  if (datalink == DLT_EN10MB) {
    const EthernetPayload payload = ethernet_payload(packet);
    if (!payload.is_ip) return payload.start;
    ip = payload.start;
  } else if (datalink == DLT_NULL || datalink == DLT_LOOP) {
    ip = 4;  // a Mac's tunnel tells the protocol before the packet
  } else if (datalink != DLT_RAW) {
    return 0;
  }
  if (packet.size() < ip + 20) return packet.size();
  const bool is_v6 = packet[ip] >> 4 == 6;
  const std::size_t transport = ip + (is_v6 ? 40 : 4 * (packet[ip] & 0x0f));
  // The mask drops the flags beside the fragment offset, so "don't fragment" is not taken for one.
  // A later fragment has no TCP or UDP header: contents follow the IP header directly.
  const bool is_later_fragment = !is_v6 && ((packet[ip + 6] & 0x1f) != 0 || packet[ip + 7] != 0);
  if (is_later_fragment) return transport;
  // The TCP header's length is in its byte 12, which is read only if it was captured. Otherwise 8
  // bytes are kept, as for UDP.
  if (packet[ip + (is_v6 ? 6 : 9)] == IPPROTO_TCP && packet.size() > transport + 12)
    return transport + 4 * (packet[transport + 12] >> 4);
  return transport + 8;
}

void write_packet(u_char* writing, const pcap_pkthdr* header, const u_char* bytes) {
  auto& [capture, packets, room, has_headers_only] = *reinterpret_cast<Writing*>(writing);
  // Only the captured length is lowered in the copy. The original length stays, so readers of the
  // file still see how long the packet was.
  pcap_pkthdr kept = *header;
  if (has_headers_only) {
    const std::size_t headers = size_of_headers({bytes, kept.caplen}, pcap_datalink(capture));
    kept.caplen = std::min(kept.caplen, static_cast<bpf_u_int32>(headers));
  }
  if (room->take(packet_header + kept.caplen)) {
    pcap_dump(reinterpret_cast<u_char*>(packets), &kept, bytes);
  } else {
    pcap_breakloop(capture);
  }
}

}  // namespace

// Once a packet does not fit, the Room stays full even for smaller ones: with 100 bytes left, a
// request for 176 is refused and so is one for 20 after it.
bool Room::take(std::uint64_t size) {
  if (is_full || size > bytes) return !(is_full = true);
  bytes -= size;
  return true;
}

void InterfaceCapture::Close::operator()(pcap* capture) const { pcap_close(capture); }
void InterfaceCapture::Close::operator()(pcap_dumper* file) const { pcap_dump_close(file); }

std::expected<InterfaceCapture, CaptureError> InterfaceCapture::start(
    const std::string& interface, bool is_tunnel, const CaptureOptions& options) {
  auto create = [&]() -> fs::Result<fs::TemporaryFile> {
    auto file = TRY(fs::TemporaryFile::create(options.directory, interface + ".", ".pcap"));
    // The daemon may be gone when the capture ends, so the file is its user's from the start.
    TRY(fs::set_owner(file.file(), options.owner));
    return file;
  };
  auto file = create();
  if (!file) {
    return std::unexpected(CaptureError{.code = Code::FailedToCreateOutputFile,
                                        .interface = interface,
                                        .error = file.error().to_text()});
  }
  InterfaceCapture made(interface, is_tunnel, options, *std::move(file));
  // Success may also mean that the interface is off and the capture has yet to begin.
  TRY(made.open());
  return made;
}

std::expected<void, CaptureError> InterfaceCapture::open() {
  std::array<char, PCAP_ERRBUF_SIZE> reason{};
  capture_.reset(pcap_create(interface_.c_str(), reason.data()));
  if (!capture_) return std::unexpected(failure(Code::FailedToStartCapture, reason.data()));

  // No packet may wait for others: the last ones would be missing.
  pcap_set_immediate_mode(capture_.get(), 1);
  // Zero becomes 1 here, since libpcap would take 0 for its largest size. Such settings have to be
  // made before pcap_activate.
  pcap_set_snaplen(capture_.get(),
                   static_cast<int>(std::clamp<std::uint64_t>(packet_size_, 1, longest_packet)));
  pcap_set_buffer_size(capture_.get(), kernel_buffer);
  const int status = pcap_activate(capture_.get());
  // An interface that is off is waited for at any time, one that does not exist only if it was
  // captured before. At the start, an unknown name is an error.
  if (status == PCAP_ERROR_IFACE_NOT_UP || (status == PCAP_ERROR_NO_SUCH_DEVICE && has_begun())) {
    capture_.reset();
    return {};
  }
  if (status == PCAP_ERROR_NO_SUCH_DEVICE)
    return std::unexpected(failure(Code::InterfaceNotFound, ""));
  // Positive values are warnings, and the capture goes on. Without non-blocking mode,
  // write_packets() could hang when no packet is there.
  if (status < 0 || pcap_setnonblock(capture_.get(), 1, reason.data()) != 0) {
    return std::unexpected(failure(Code::FailedToStartCapture, pcap_geterr(capture_.get())));
  }
  // When the interface has come back, the dumper from the first time is still in use, so the file
  // is not begun again.
  if (!has_begun()) return open_file();
  return {};
}

std::expected<void, CaptureError> InterfaceCapture::open_file() {
  // Closing the dumper closes its stream and the descriptor below it. The copy leaves file_ with
  // one of its own.
  const int copy = ::dup(file_.file().descriptor());
  std::FILE* stream = copy < 0 ? nullptr : ::fdopen(copy, "wb");
  if (stream) packets_.reset(pcap_dump_fopen(capture_.get(), stream));
  if (!packets_) return std::unexpected(failure(Code::FailedToCreateOutputFile, last_error()));
  return {};
}

void InterfaceCapture::begin_if_on() {
  // A tunnel can return under another name, which is looked up before opening. Until there is one,
  // the capture goes on waiting. finish() reports the latest name.
  if (is_tunnel_ && has_begun()) {
    const auto tunnel = network_info::VaylTunnelInterface::find();
    if (!tunnel) return;
    interface_ = tunnel->name;
  }
  if (auto opened = open(); !opened) failure_ = std::move(opened.error());
}

int InterfaceCapture::descriptor() const {
  return is_waiting() ? -1 : pcap_get_selectable_fd(capture_.get());
}

void InterfaceCapture::write_packets(Room& room) {
  const bool has_headers_only = std::chrono::steady_clock::now() >= whole_until_;
  Writing writing{capture_.get(), packets_.get(), &room, has_headers_only};
  // Takes the packets that are ready and returns without waiting, so it may also be called when
  // poll has reported nothing.
  const int status =
      pcap_dispatch(capture_.get(), -1, write_packet, reinterpret_cast<u_char*>(&writing));
  // Flushed after each round, so that packets are in the file soon and a failed write shows up
  // here. Stopping for a full Room gives another status than PCAP_ERROR and is no failure.
  if (pcap_dump_flush(packets_.get()) != 0) {
    failure_ = failure(Code::CaptureFailedUnexpectedly, last_error());
  } else if (status == PCAP_ERROR) {
    capture_.reset();  // the interface has gone, or is off
  }
}

api_dex::CaptureResult InterfaceCapture::finish() && {
  const std::string path = file_.path();
  if (!has_begun())
    return api_dex::CaptureFailure{
        failure(Code::FailedToStartCapture, pcap_statustostr(PCAP_ERROR_IFACE_NOT_UP))};
  // Closes the file before its path is handed out, so that whoever opens it finds it complete.
  packets_.reset();
  file_.keep();
  if (failure_) return api_dex::CaptureFailure{*std::move(failure_)};
  return api_dex::CaptureOutput{.interface = std::move(interface_), .pcap = path};
}

CaptureError InterfaceCapture::failure(Code code, std::string error) const {
  return {.code = code, .interface = interface_, .error = std::move(error)};
}

}  // namespace vayl_dex

#pragma once

#include <chrono>
#include <expected>
#include <memory>
#include <string>

#include "api_dex/capture_results.h"
#include "fs/temporary_file.h"
#include "vayl_dex/capture.h"

struct pcap;
struct pcap_dumper;

namespace vayl_dex {

// The number of bytes that all files of a capture together may still take.
struct Room {
  std::uint64_t bytes = 0;
  bool is_full = false;  // a packet had no place

  bool take(std::uint64_t size);
};

// The packets of one interface, on their way into a file that only its owner may open. An interface
// that is off is captured from when it goes on, so that the file shows how it joins a network; one
// that goes, as the tunnel's does when that reconnects, is captured again when it comes back.
class InterfaceCapture {
 public:
  // The tunnel's interface is found again also when it comes back under another name.
  static std::expected<InterfaceCapture, api_dex::CaptureError> start(
      const std::string& interface, bool is_tunnel, const CaptureOptions& options);

  bool is_waiting() const { return !capture_ && !failure_; }  // for the interface to go on
  void begin_if_on();                                         // one that is waiting
  // For when poll() has reported an error of the descriptor. An interface that is deleted goes off
  // first. For libpcap that is no failure, and nothing tells of the deletion afterwards.
  void begin_anew() { capture_.reset(); }
  bool has_begun() const { return packets_ != nullptr; }

  int descriptor() const;  // readable when there are packets; -1 while it is waiting
  // Writes those that have come, as long as there is room. Never waits.
  void write_packets(Room& room);
  bool has_failed() const { return failure_.has_value(); }

  // Closes the file, which stays. A capture that has failed leaves what it had.
  api_dex::CaptureResult finish() &&;

 private:
  struct Close {
    void operator()(pcap* capture) const;
    void operator()(pcap_dumper* file) const;
  };

  InterfaceCapture(std::string interface, bool is_tunnel, const CaptureOptions& options,
                   fs::TemporaryFile file)
      : interface_(std::move(interface)),
        is_tunnel_(is_tunnel),
        whole_until_(options.owner == 0 ? std::chrono::steady_clock::time_point::max()
                                        : std::chrono::steady_clock::now() + options.whole_for),
        packet_size_(options.packet_size),
        file_(std::move(file)) {}
  api_dex::CaptureError failure(api_dex::CaptureError::Code code, std::string error) const;
  std::expected<void, api_dex::CaptureError> open();
  std::expected<void, api_dex::CaptureError> open_file();

  std::string interface_;
  bool is_tunnel_;
  // From then on only the headers are kept.
  std::chrono::steady_clock::time_point whole_until_;
  std::uint64_t packet_size_;
  fs::TemporaryFile file_;
  std::unique_ptr<pcap, Close> capture_;
  std::unique_ptr<pcap_dumper, Close> packets_;
  std::optional<api_dex::CaptureError> failure_;
};

}  // namespace vayl_dex

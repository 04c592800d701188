#pragma once

#include <expected>
#include <memory>
#include <string>

#include "api_dex/capture_results.h"
#include "fs/temporary_file.h"

struct pcap;
struct pcap_dumper;

namespace vayl_dex {

// What all files of a capture may still take.
struct Room {
  std::uint64_t bytes = 0;
  bool is_full = false;  // a packet had no place

  bool take(std::uint64_t size);
};

// The packets of one interface, on their way into a file that only its owner may open. An interface
// that is off is captured from when it goes on, so that the file shows how it joins a network.
class InterfaceCapture {
 public:
  // Of each packet, at most `packet_size` bytes are kept.
  static std::expected<InterfaceCapture, api_dex::CaptureError> start(const std::string& interface,
                                                                      std::uint64_t packet_size,
                                                                      const std::string& directory);

  bool is_waiting() const { return !packets_ && !failure_; }  // for the interface to go on
  void begin_if_on();                                         // one that is waiting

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

  InterfaceCapture(std::string interface, std::uint64_t packet_size, fs::TemporaryFile file)
      : interface_(std::move(interface)), packet_size_(packet_size), file_(std::move(file)) {}
  api_dex::CaptureError failure(api_dex::CaptureError::Code code, std::string error) const;
  std::expected<void, api_dex::CaptureError> open();

  std::string interface_;
  std::uint64_t packet_size_;
  fs::TemporaryFile file_;
  std::unique_ptr<pcap, Close> capture_;
  std::unique_ptr<pcap_dumper, Close> packets_;
  std::optional<api_dex::CaptureError> failure_;
};

}  // namespace vayl_dex

#pragma once

#include <optional>
#include <set>
#include <string>

#include "async/cancellation.h"
#include "error/error.h"
#include "packet_capture/pcap_process.h"
#include "users/users.h"

namespace actor_debugging {

// The one capture that clients may run at a time. The tool writes its files as root, and nobody
// else can read them until the capture has ended; then they are given to whoever asked for it.
class PacketCaptures {
 public:
  // Returns the folder of the files. Whatever the options say, the files of all captures together
  // stay within a gigabyte: the oldest go first.
  async::Task<error::Result<std::string>> start(dex_commands::PcapOptions options,
                                                users::UserId user);
  // Nothing when there was none since the last call, or it has failed without a file.
  async::Task<std::optional<std::string>> stop();
  // Counts those that have started: the number of the last one.
  int last_number() const { return last_number_; }

  // Set while a capture runs: cancelled when that has ended by itself, for on_ended().
  std::optional<async::CancellationToken> running() const;
  async::Task<> on_ended();

 private:
  struct Capture {
    packet_capture::PcapProcess process;
    std::string folder;
    users::UserId user;
    std::set<std::string> files_before;
    bool is_handed_over = false;
  };

  async::Task<bool> has_captured_nothing();

  std::optional<Capture> last_;
  int last_number_ = 0;
};

}  // namespace actor_debugging

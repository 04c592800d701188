#pragma once

#include <optional>
#include <set>
#include <string>

#include "error/error.h"
#include "packet_capture/pcap_process.h"
#include "users/users.h"

namespace actor_debugging {

// The one capture that clients may run at a time. Its files are those of whoever asked for it.
class PacketCaptures {
 public:
  // Returns the folder of the files. Whatever the options say, the files of all captures together
  // stay within a gigabyte: the oldest go first. Only root gets whole packets and the loopback
  // interface, since they have what other users send and receive.
  async::Task<error::Result<std::string>> start(dex_commands::PcapOptions options,
                                                users::UserId user);
  // Nothing when there was none since the last call, or it has failed without a file.
  async::Task<std::optional<std::string>> stop();
  // Counts those that have started: the number of the last one.
  int last_number() const { return last_number_; }

 private:
  struct Capture {
    packet_capture::PcapProcess process;
    std::string folder;
    std::set<std::string> files_before;
  };

  async::Task<bool> has_captured_nothing();

  std::optional<Capture> last_;
  int last_number_ = 0;
};

}  // namespace actor_debugging

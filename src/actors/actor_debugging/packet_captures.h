#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "error/error.h"
#include "packet_capture/pcap_process.h"
#include "users/users.h"

namespace actor_debugging {

// The captures of clients, one for each user at a time. Their files are those of whoever asked.
class PacketCaptures {
 public:
  // Returns the folder of the files. First deletes the oldest captures that have ended, so that all
  // together stay within a gigabyte, whatever the options say. Only large captures of several users
  // at the same time can exceed it. Only root gets whole packets and the loopback interface, since
  // they have what other users send and receive.
  async::Task<error::Result<std::string>> start(dex_commands::PcapOptions options,
                                                users::UserId user);
  // Nothing when the user has had none since the last call, or it has failed without a file.
  async::Task<std::optional<std::string>> stop(users::UserId user);
  // The same for the captures of all users.
  async::Task<std::optional<std::string>> stop_all();
  // Tells the user's capture from later ones; 0 when there is none.
  int number_of(users::UserId user) const;

 private:
  struct Capture {
    packet_capture::PcapProcess process;
    std::string folder;
    std::set<std::string> files_before;  // the user's own
    int number = 0;
  };

  async::Task<bool> has_captured_nothing(users::UserId user);

  std::map<users::UserId, Capture> captures_;
  int started_ = 0;
};

}  // namespace actor_debugging

// The test bed (testbed/README.md), for tests. Most begin with bed/scenario.h.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bed/observations.h"
#include "bed/process.h"
#include "platform/descriptor.h"
#include "platform/temporary_root.h"

namespace bed {

class Capture;

// A running test bed around a new root, which is this process's while the bed lives. When it goes,
// or the test is killed, all that runs on its Mac is ended and the root is removed. Any thread may
// use it; its functions block, and throw what they cannot do.
class Bed {
 public:
  // Without root's rights it starts nothing, and marks the test as skipped.
  Bed();
  Bed(const Bed&) = delete;
  ~Bed();

  explicit operator bool() const { return server_.has_value(); }

  // Any command of `testbed help`. Gives what it prints, without the last line's end.
  //   bed({"block", "udp"});
  //   bed({"script", "new_registration", "409", "--code", "2081"});
  std::string operator()(const Words& command) const;

  // Merged into the policy of the organisation "acme".
  void set_policy(const std::string& json) const { (*this)({"policy", json}); }
  // For `vayl-cli registration token`.
  std::string sign_in_url() const { return (*this)({"token"}); }
  void restart_edge() const { (*this)({"edge", "restart"}); }

  // Requests of a kind or below a path, or all; the oldest first.
  std::vector<Request> requests(const std::string& kind = "") const;
  // The count-th of them, once it has come.
  Request wait_for_request(const std::string& kind, std::size_t count = 1) const;
  std::vector<Query> queries() const;
  std::vector<Device> devices() const;
  std::vector<Tunnel> tunnels() const;

  Capture watch_router() const;
  // Until the result goes, a program on the Mac sends TCP, UDP, ICMP and DNS in both families.
  Process chatter() const;

 private:
  platform::TemporaryRoot root_;
  platform::Descriptor lifeline_;  // the bed ends when this is closed
  std::optional<Process> server_;
};

// Watches the link between the Mac and the router, before the router drops anything. It must not
// outlive its bed.
class Capture {
 public:
  explicit Capture(const Bed& bed);
  Capture(const Capture&) = delete;
  ~Capture();

  // All since the start or the last clear(), up to this moment. Throws if a packet went unseen.
  std::vector<Flow> flows();
  // Only the flows that the Mac sent of Bed::chatter() or otherwise to other.example.
  std::vector<Flow> leaks();
  void clear();

 private:
  const Bed& bed_;
  std::string number_;
  std::vector<Flow> seen_;
};

// Where this test was built, with the programs and the test bed.
const std::string& build_folder();
std::string testbed_program();

}  // namespace bed

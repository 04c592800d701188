// While the tunnel is down, the daemon opens the filter for its own probes.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

// The edge is out of reach. The probes get no answer, which keeps the filter open for seconds.
class OpenWindow : public Protected {
 protected:
  void connect_and_lose_the_edge() {
    enrol_connect_and_watch();
    from_now_on(Terms::searching);
    bed({"block", "192.0.2.40"});
    bed({"block", "2001:db8:40::1"});
    bed({"block", "tcp", "443"});
    ask(request::Reconnect{});
  }

  bool a_user_can_bypass() {
    return mac.run_as_nobody({"curl", "--silent", "--interface", "en0", "--max-time", "3",
                              "http://203.0.113.10"})
               .status == 0;
  }
};
TELL_WITH(OpenWindow, any_protocol());

TEST_P(OpenWindow, ServesNobodyButRoot) {
  connect_and_lose_the_edge();
  bool user_has_passed = false;
  bed::wait_until("a window that was open before and after a user has tried", [&] {
    if (!can_bypass()) return false;
    user_has_passed |= a_user_can_bypass();
    return can_bypass();
  });
  EXPECT_FALSE(user_has_passed);

  mac.stop_daemon(SIGKILL);  // which leaves the window as it is
  EXPECT_FALSE(a_user_can_bypass());
}

TEST_P(OpenWindow, EndsWithAllThatHasPassedIt) {
  connect_and_lose_the_edge();
  std::optional<bed::Process> upload;
  bed::wait_until("an upload past the tunnel", [&] {
    upload.emplace(mac.start({"curl", "--verbose", "--stderr", "-", "--interface", "en0",
                              "--connect-timeout", "1", "--limit-rate", "10k", "--request", "POST",
                              "--upload-file", "/dev/zero", "http://203.0.113.20/sha256"}));
    bed::wait_until("a connection or its failure",
                    [&] { return !upload->running() || upload->output().contains("> POST"); });
    return upload->running();
  });

  bed({"unblock"});
  wait_for_protection();
  bed::wait_until("the end of the upload", [&] { return !upload->running(); });
  from_now_on(Terms::tunnel_is_up);
}

}  // namespace
}  // namespace scenarios

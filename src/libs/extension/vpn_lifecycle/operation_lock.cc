/*
 * Serialises VPN operations between processes with an exclusive `flock` on a file whose path
 * depends on the real user id. Acquiring creates the parent directory, opens the file and then
 * polls for the lock. The returned object takes over the descriptor on which the lock rests.
 */
#include "vpn_lifecycle/operation_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "async/time.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "platform/paths.h"
#include "platform/users.h"

namespace vpn_lifecycle {

namespace {

using namespace std::chrono_literals;

// Reads the last system error, so it has to be the first call after the one that failed.
std::unexpected<VpnError> failed_to(const std::string& what) {
  std::error_code cause = platform::last_error().error();
  return fail(VpnError::lock, "Failed to " + what + " (errno " + std::to_string(cause.value()) +
                                  ": " + cause.message() + ").");
}

}  // namespace

std::string vpn_operation_lock_path() {
  if (::getuid() == 0)
    return platform::resolve("/Library/Application Support/Quorvane/vpn-operation.lock");
  auto user = platform::find_user(::getuid());
  return (user ? user->home : platform::resolve("/var/empty")) +
         "/Library/Application Support/com.quorvane.vayl.vpn-operation.lock";
}

async::Task<Result<fs::ExclusiveFileLock>> acquire_vpn_operation_lock(std::string path) {
  if (auto made = fs::create_dir_all_safe(fs::parent_directory(path).value_or("")); !made) {
    co_return fail(VpnError::system, made.error().to_text());
  }
  // `O_CLOEXEC` matters for the lock: a descriptor inherited by an executed program would keep it
  // held.
  platform::Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!file) co_return failed_to("open the VPN operation lock file");

  // Polls without blocking, so that the task sleeps between attempts: at most about 600 in 30
  // seconds.
  for (auto deadline = async::continuous_now() + 30s; async::continuous_now() < deadline;
       co_await async::sleep(50ms)) {
    if (::flock(file.get(), LOCK_EX | LOCK_NB) == 0)
      co_return fs::ExclusiveFileLock(std::move(file));
    // `EWOULDBLOCK` means that another holder has the lock; other errors would not pass by
    // waiting.
    if (errno != EWOULDBLOCK) co_return failed_to("acquire the VPN operation lock");
  }
  co_return fail(VpnError::lock,
                 "Another VPN operation did not finish before the lock acquisition deadline.");
}

}  // namespace vpn_lifecycle

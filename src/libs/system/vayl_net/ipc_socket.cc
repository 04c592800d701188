#include "vayl_net/ipc_socket.h"

#include <algorithm>

#include "error/io_error.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/paths.h"
#include "platform/peer.h"
#include "platform/processes.h"
#include "text/utf8.h"

namespace vayl_net {

namespace {

std::string name_of(int process) {
  auto path = platform::executable_path(process);
  if (path && *path) return text::lossy_utf8(**path);
  std::string id = std::to_string(process);
  LOG_WARN("Failed to get path for client")
      .with("error", path ? "process " + id + " no longer exists"
                          : "proc_pidpath failed for pid " + id + ": " +
                                error::IoError(path.error()).to_text())
      .with("pid", process);
  return "<Unknown>";
}

}  // namespace

std::string sock_dir() { return platform::resolve("/tmp"); }

std::string_view to_text(ExecContext context) {
  return context == ExecContext::Privileged ? "Privileged" : "Regular";
}

platform::Result<ClientInfo> client_info(async::UnixStream& stream) {
  auto peer = TRY(platform::peer_credentials(stream.descriptor().get()));
  return ClientInfo{
      .process_name = peer.process != 0 ? name_of(peer.process) : "<Unknown>",
      .process_id = static_cast<std::uint32_t>(std::max(peer.process, 0)),
      .exec_context = peer.user == 0 ? ExecContext::Privileged : ExecContext::Regular};
}

}  // namespace vayl_net

// The line is the process's standard input: a socket that keeps the bounds of messages, each of
// which is a request or a report as it lies in memory.

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include "network_extension/provider_host.h"

namespace network_extension {

platform::Result<ProviderHost> ProviderHost::attach() {
  int type = 0;
  socklen_t size = sizeof type;
  if (::getsockopt(STDIN_FILENO, SOL_SOCKET, SO_TYPE, &type, &size) != 0)
    return platform::last_error();
  if (type != SOCK_SEQPACKET)
    return std::unexpected(std::make_error_code(std::errc::wrong_protocol_type));
  platform::Descriptor line(::fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 0));
  if (!line) return platform::last_error();
  return ProviderHost(std::move(line));
}

platform::Result<ProviderRequest> ProviderHost::read_request() {
  ProviderRequest request;
  if (::recv(line_.get(), &request, sizeof request, MSG_DONTWAIT) < 0 && errno != ECONNRESET)
    return platform::last_error();
  return request;
}

void ProviderHost::report(ProviderReport report) const {
  ::send(line_.get(), &report, sizeof report, MSG_NOSIGNAL);
}

}  // namespace network_extension

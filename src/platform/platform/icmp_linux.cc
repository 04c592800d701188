#include "platform/icmp.h"

#include <netinet/in.h>
#include <sys/socket.h>

namespace platform {

Result<Descriptor> open_icmp_socket(bool ipv6) {
  // The kind that needs no rights shows only the replies to its own requests.
  Descriptor opened(ipv6 ? socket(AF_INET6, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMPV6)
                         : socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMP));
  if (!opened) return last_error();
  return opened;
}

}  // namespace platform

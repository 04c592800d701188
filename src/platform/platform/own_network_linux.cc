/*
 * Compares the alias of the loopback interface with the mark expected for the present root. With
 * the root "/" the check passes without asking. Otherwise the kernel is asked over netlink, only
 * an exact match passes, and a failure to ask is handed on as the error.
 */
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <algorithm>

#include "platform/descriptor.h"
#include "platform/own_network.h"
#include "platform/paths.h"

namespace platform {

namespace {

constexpr int loopback_index = 1;
// With the 14 bytes of the prefix a mark has at most 214, which fits the less than 256 that Linux
// allows an alias.
constexpr std::size_t longest_marked_root = 200;

// Asks the kernel: /sys shows the network of whoever mounted it, not that of this thread.
Result<std::string> loopback_alias() {
  // Opened anew for each question, since a socket stays in its network while the thread may have
  // moved to another.
  Descriptor kernel(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
  if (!kernel) return last_error();
  struct {
    nlmsghdr header;
    ifinfomsg link;
  } request = {
      {.nlmsg_len = sizeof request, .nlmsg_type = RTM_GETLINK, .nlmsg_flags = NLM_F_REQUEST},
      {.ifi_index = loopback_index}};
  if (send(kernel.get(), &request, sizeof request, 0) < 0) return last_error();

  alignas(nlmsghdr) char answer[8192];
  ssize_t received = recv(kernel.get(), answer, sizeof answer, 0);
  if (received < 0) return last_error();
  auto* header = reinterpret_cast<nlmsghdr*>(answer);
  // An answer of another type, such as an error message, counts as an empty alias, which matches
  // no mark.
  if (!NLMSG_OK(header, std::size_t(received)) || header->nlmsg_type != RTM_NEWLINK) return "";
  int left = int(IFLA_PAYLOAD(header));
  for (rtattr* each = IFLA_RTA(NLMSG_DATA(header)); RTA_OK(each, left);
       each = RTA_NEXT(each, left)) {
    if (each->rta_type == IFLA_IFALIAS) return static_cast<const char*>(RTA_DATA(each));
  }
  return "";
}

}  // namespace

std::string own_network_mark() {
  const std::string& path = root();
  // A root of 230 bytes is taken from 230 - 200 = 30 onwards, one of 20 bytes from 0.
  return "platform-root:" + path.substr(path.size() - std::min(path.size(), longest_marked_root));
}

Result<> check_own_network() {
  if (root() == "/") return {};
  auto alias = loopback_alias();
  if (!alias) return std::unexpected(alias.error());
  if (*alias == own_network_mark()) return {};
  return std::unexpected(std::make_error_code(std::errc::operation_not_permitted));
}

}  // namespace platform

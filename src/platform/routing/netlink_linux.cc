#include <linux/netlink.h>
#include <sys/socket.h>

#include "routing/netlink.h"

namespace routing::netlink {

namespace {

// The kernel fills no datagram of a dump beyond this.
constexpr std::size_t largest_datagram = 32 << 10;

Bytes after(Bytes bytes, std::size_t size) {
  return bytes.subspan(std::min<std::size_t>(NLMSG_ALIGN(size), bytes.size()));
}

}  // namespace

Bytes Message::find(std::size_t header_size, std::uint16_t kind) const {
  for (Bytes rest = after(payload, header_size); rest.size() >= sizeof(nlattr);) {
    auto attribute = read_as<nlattr>(rest);
    if (attribute.nla_len < sizeof attribute || attribute.nla_len > rest.size()) break;
    if ((attribute.nla_type & NLA_TYPE_MASK) == kind) {
      return rest.first(attribute.nla_len).subspan(sizeof attribute);
    }
    rest = after(rest, attribute.nla_len);
  }
  return {};
}

Request::Request(std::uint16_t type, std::uint16_t flags, Bytes header) {
  // A dump ends with a message of its own; anything else is acknowledged.
  if ((flags & NLM_F_DUMP) != NLM_F_DUMP) flags |= NLM_F_ACK;
  flags |= NLM_F_REQUEST;
  bytes_.reserve(128);
  append(bytes_of(nlmsghdr{.nlmsg_type = type, .nlmsg_flags = flags}));
  append(header);
}

Request& Request::with(std::uint16_t kind, Bytes value) {
  auto length = static_cast<std::uint16_t>(sizeof(nlattr) + value.size());
  append(bytes_of(nlattr{.nla_len = length, .nla_type = kind}));
  append(value);
  return *this;
}

Request& Request::with(std::uint16_t kind, const std::string& text) {
  return with(kind, Bytes(reinterpret_cast<const std::uint8_t*>(text.c_str()), text.size() + 1));
}

void Request::append(Bytes bytes) {
  bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
  bytes_.resize(NLMSG_ALIGN(bytes_.size()));
  auto length = static_cast<std::uint32_t>(bytes_.size());
  std::memcpy(bytes_.data() + offsetof(nlmsghdr, nlmsg_len), &length, sizeof length);
}

Socket::Socket(platform::Descriptor socket)
    : socket_(std::move(socket)), buffer_(largest_datagram) {}

platform::Result<Socket> Socket::open(int protocol, std::uint32_t groups) {
  platform::Descriptor opened(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, protocol));
  sockaddr_nl local{.nl_family = AF_NETLINK, .nl_groups = groups};
  if (!opened || bind(opened.get(), reinterpret_cast<sockaddr*>(&local), sizeof local) != 0) {
    return platform::last_error();
  }
  return Socket(std::move(opened));
}

platform::Result<> Socket::ask(Request request, const Visitor& on_answer) {
  if (send(socket_.get(), request.bytes_.data(), request.bytes_.size(), 0) < 0) {
    return platform::last_error();
  }
  while (true) {
    auto messages = receive(0);
    if (!messages) return std::unexpected(messages.error());
    for (const Message& message : *messages) {
      if (message.type == NLMSG_DONE || message.type == NLMSG_ERROR) {
        int code = message.header<int>();
        if (code < 0) return std::unexpected(std::error_code(-code, std::system_category()));
        return {};
      }
      if (on_answer) on_answer(message);
    }
  }
}

platform::Result<> Socket::drain(const Visitor& on_announcement) {
  while (true) {
    auto messages = receive(MSG_DONTWAIT);
    if (!messages && messages.error() == std::errc::operation_would_block) return {};
    if (!messages) return std::unexpected(messages.error());
    for (const Message& message : *messages) on_announcement(message);
  }
}

platform::Result<std::vector<Message>> Socket::receive(int flags) {
  ssize_t size = 0;
  do {
    size = recv(socket_.get(), buffer_.data(), buffer_.size(), flags);
  } while (size < 0 && errno == EINTR);
  if (size < 0) return platform::last_error();

  std::vector<Message> messages;
  for (Bytes rest(buffer_.data(), static_cast<std::size_t>(size)); !rest.empty();) {
    auto header = read_as<nlmsghdr>(rest);
    if (header.nlmsg_len < sizeof header || header.nlmsg_len > rest.size()) break;
    messages.push_back({header.nlmsg_type, rest.first(header.nlmsg_len).subspan(sizeof header)});
    rest = after(rest, header.nlmsg_len);
  }
  return messages;
}

}  // namespace routing::netlink

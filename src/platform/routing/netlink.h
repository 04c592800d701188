// Talking to the Linux kernel in netlink messages. For the files that answer on that system only.

#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "platform/descriptor.h"

namespace routing::netlink {

using Bytes = std::span<const std::uint8_t>;

template <class T>
Bytes bytes_of(const T& value) {
  return {reinterpret_cast<const std::uint8_t*>(&value), sizeof value};
}

// Reads a T. If `bytes` are too few, the rest of it is zero.
template <class T>
T read_as(Bytes bytes) {
  T value{};
  if (!bytes.empty()) std::memcpy(&value, bytes.data(), std::min(sizeof value, bytes.size()));
  return value;
}

// A message from the kernel: a header of its type's own, and attributes.
struct Message {
  std::uint16_t type = 0;
  Bytes payload;

  template <class Header>
  Header header() const {
    return read_as<Header>(payload);
  }
  // Empty when it is missing.
  template <class Header>
  Bytes attribute(std::uint16_t kind) const {
    return find(sizeof(Header), kind);
  }

 private:
  Bytes find(std::size_t header_size, std::uint16_t kind) const;
};

class Request {
 public:
  Request(std::uint16_t type, std::uint16_t flags, Bytes header);
  Request& with(std::uint16_t kind, Bytes value);
  Request& with(std::uint16_t kind, const std::string& text);

 private:
  friend class Socket;
  void append(Bytes bytes);

  std::vector<std::uint8_t> bytes_;
};

// Belongs to the network in which it was opened. For one thread at a time.
class Socket {
 public:
  using Visitor = std::function<void(const Message&)>;

  // `groups` are the announcements that it shall hear.
  static platform::Result<Socket> open(int protocol, std::uint32_t groups = 0);

  // Returns when the kernel has answered in full.
  platform::Result<> ask(Request request, const Visitor& on_answer = {});
  // The announcements so far; never waits. Fails with no_buffer_space, once, when some were lost.
  platform::Result<> drain(const Visitor& on_announcement);

  int descriptor() const { return socket_.get(); }

 private:
  explicit Socket(platform::Descriptor socket);
  platform::Result<std::vector<Message>> receive(int flags);

  platform::Descriptor socket_;
  std::vector<std::uint8_t> buffer_;
};

}  // namespace routing::netlink

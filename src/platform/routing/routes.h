// The routing table: reading it, sending networks into an interface, and hearing of changes.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/result.h"
#include "routing/prefix.h"

namespace routing {

struct Link;
namespace netlink {
class Socket;
}

struct Route {
  Prefix destination;
  std::optional<Prefix> gateway;
  std::uint32_t interface = 0;  // its index
  std::uint32_t metric = 0;     // of several routes to one network, the lowest wins
};

// The usable default routes of one family, the preferred first, without those of tunnels.
platform::Result<std::vector<Route>> default_routes(bool v6, std::span<const Link> links);

// The index of the interface through which a packet to this host would leave.
platform::Result<std::uint32_t> interface_towards(const Prefix& host);
// The name of the interface through which such a packet would leave if `tunnel` had no routes. None
// if these do not take it. Fails with std::errc::host_unreachable where there is no other way.
platform::Result<std::optional<std::string>> interface_beside(const std::string& tunnel,
                                                              const Prefix& host);

// Adds and deletes the routes of one interface. They outlive this object, but not the interface.
// For one thread at a time.
class InterfaceRoutes {
 public:
  static platform::Result<InterfaceRoutes> open(const std::string& interface);
  InterfaceRoutes(InterfaceRoutes&&) noexcept;
  InterfaceRoutes& operator=(InterfaceRoutes&&) noexcept;
  ~InterfaceRoutes();

  // Wins over another interface's route to the same network, which holds again once this one has
  // gone. Adding one twice is no failure.
  platform::Result<> add(const Prefix& network);
  // Fails with std::errc::no_such_process when the interface has no such route.
  platform::Result<> remove(const Prefix& network);
  // Lists the networks whose routes were added and are still there, also by an earlier process.
  platform::Result<std::vector<Prefix>> list();

 private:
  InterfaceRoutes(netlink::Socket socket, std::uint32_t index);
  platform::Result<> change(std::uint16_t type, std::uint16_t flags, const Prefix& network);

  std::unique_ptr<netlink::Socket> socket_;
  std::uint32_t index_;
};

struct Change {
  // A link that goes down takes its routes along without a word about them. `lost`: the system had
  // no room for further messages, and anything may have changed.
  enum Kind { route_added, route_deleted, address_added, address_deleted, link_changed, lost };

  Kind kind;
  std::optional<Prefix> subject;  // the route's destination, or the address
  std::optional<Prefix> gateway;
  std::uint32_t interface = 0;

  std::string to_text() const;  // Add; Destination: 0.0.0.0/0; Gateway: 10.0.0.1; Interface 4
};

// For one thread at a time.
class ChangeWatch {
 public:
  static platform::Result<ChangeWatch> start();
  ChangeWatch(ChangeWatch&&) noexcept;
  ChangeWatch& operator=(ChangeWatch&&) noexcept;
  ~ChangeWatch();

  int descriptor() const;  // readable when there may be changes

  // Everything since the last call, in order; never waits. An error ends the watch.
  platform::Result<std::vector<Change>> read_changes();

 private:
  explicit ChangeWatch(netlink::Socket socket);

  std::unique_ptr<netlink::Socket> socket_;
};

}  // namespace routing

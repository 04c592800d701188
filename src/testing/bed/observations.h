// What the test bed has seen. Each is a line of one of its listings (testbed/README.md).

#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "ip/address.h"
#include "record/record.h"

namespace bed {

struct Request {
  std::string kind;  // "new_registration", "rotate_keys" ..., "doh", "tunnel", "trace", "page"
  std::string method;
  std::string host;
  std::string path;
  std::string query;
  std::map<std::string, std::string> headers;  // names in lower case
  std::string body;                            // empty unless it is text
  std::uint64_t body_size = 0;
  std::string via;           // "direct", "tunnel" or "proxy"
  std::string certificate;   // the name in the client's
  std::uint16_t status = 0;  // 0: it got none, or a script delays it
  RECORD(Request);
};

struct Query {
  std::string resolver;   // "router" or "service"
  std::string transport;  // "udp", "tcp", "tls" or "https"
  std::string via;
  std::string name;  // with its final dot
  std::string type;
  RECORD(Query);
};

struct Device {
  std::string id;
  std::string organization;  // "consumer" for none
  std::string token;
  std::string key;
  std::string tunnel_type;
  std::uint32_t rotations = 0;
  std::vector<ip::Address> addresses;  // in the tunnel
  std::string override_secret;
  std::string certificate;
  std::string virtual_network;
  RECORD(Device);
};

struct Tunnel {
  std::string device;
  std::string protocol;  // "h3", "h2" or "wireguard"
  std::string client;    // address and port
  std::string edge;
  std::string server_name;
  std::string virtual_network;
  std::uint64_t from_device = 0;  // packets
  std::uint64_t to_device = 0;
  std::uint64_t refused = 0;
  RECORD(Tunnel);
};

// Packets of one kind between the Mac and the router.
struct Flow {
  bool from_mac = false;
  std::string protocol;  // "tcp", "udp", "icmp", "fragment", or "link" for neighbour discovery
  ip::Address source;
  std::uint16_t source_port = 0;
  ip::Address destination;
  std::uint16_t destination_port = 0;
  std::string question;  // of DNS in the clear
  std::uint64_t packets = 0;
  RECORD(Flow);
};

}  // namespace bed

/*
 * Gives each member of the five observation structs a text key, through one record description per
 * struct. Within a body the calls follow the order in which the header declares the members, and
 * each key repeats the member's name. A member added to a struct needs a line here as well, since
 * these calls are what tie it to a key.
 */
#include "bed/observations.h"

#include "record/describe.h"

namespace bed {

DESCRIBE_RECORD(Request) {
  record.field("kind", kind);
  record.field("method", method);
  record.field("host", host);
  record.field("path", path);
  record.field("query", query);
  record.field("headers", headers);
  record.field("body", body);
  // The body is left empty when it is not text, so the size needs a field of its own.
  record.field("body_size", body_size);
  record.field("via", via);
  record.field("certificate", certificate);
  record.field("status", status);
}

DESCRIBE_RECORD(Query) {
  record.field("resolver", resolver);
  record.field("transport", transport);
  record.field("via", via);
  record.field("name", name);
  record.field("type", type);
}

DESCRIBE_RECORD(Device) {
  record.field("id", id);
  record.field("organization", organization);
  record.field("token", token);
  record.field("key", key);
  record.field("tunnel_type", tunnel_type);
  record.field("rotations", rotations);
  record.field("addresses", addresses);
  record.field("override_secret", override_secret);
  record.field("certificate", certificate);
  record.field("virtual_network", virtual_network);
}

DESCRIBE_RECORD(Tunnel) {
  record.field("device", device);
  record.field("protocol", protocol);
  record.field("client", client);
  record.field("edge", edge);
  record.field("server_name", server_name);
  record.field("virtual_network", virtual_network);
  record.field("from_device", from_device);
  record.field("to_device", to_device);
  record.field("refused", refused);
}

// Address and port are separate fields here, whereas a Tunnel joins those of its client in one
// string.
DESCRIBE_RECORD(Flow) {
  record.field("from_mac", from_mac);
  record.field("protocol", protocol);
  record.field("source", source);
  record.field("source_port", source_port);
  record.field("destination", destination);
  record.field("destination_port", destination_port);
  record.field("question", question);
  record.field("packets", packets);
}

}  // namespace bed

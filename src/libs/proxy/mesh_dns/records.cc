/*
 * Gives the records and unions of mesh DNS their names in JSON. These texts are the wire form that
 * clients depend on, so a changed text breaks them.
 */
#include "mesh_dns/records.h"

#include "record/describe.h"

namespace mesh_dns {

DESCRIBE_RECORD(MeshDnsHostname) {
  record.field("hostname", hostname);
  record.field("canonical", canonical);
}

DESCRIBE_RECORD(Set) {
  record.field("hostname", hostname);
  record.field("canonical", canonical);
}

DESCRIBE_RECORD(Update) {
  record.field("hostname", hostname);
  record.field("rename", rename);
  record.field("canonical", canonical);
}

DESCRIBE_RECORD(Clear) { record.field("hostname", hostname); }

DESCRIBE_UNION(MeshDnsOperation) {
  choice.variant<List>("List");
  choice.variant<Set>("Set");
  choice.variant<Update>("Update");
  choice.variant<Clear>("Clear");
}

DESCRIBE_UNION(MeshDnsResult) {
  // With a member given, its value stands directly under the name: {"Hostnames":[...]} and not
  // {"Hostnames":{"hostnames":[...]}}.
  choice.variant<Hostnames>("Hostnames", &Hostnames::hostnames);
  choice.variant<Hostname>("Hostname", &Hostname::hostname);
  choice.variant<Cleared>("Cleared", &Cleared::hostname);
}

}  // namespace mesh_dns

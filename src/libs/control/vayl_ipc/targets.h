// The machines that an organisation lets the user reach, and how clients ask for them.

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "api_request/pages.h"
#include "ip/address.h"
#include "record/record.h"
#include "uuid/identifier.h"

namespace vayl_ipc {

struct ListTargetsPayload {
  std::map<std::string, std::string> attributes;  // each a list of values, with commas between
  std::set<std::string> hostnames;
  std::optional<ip::Address> ip;
  std::optional<std::string> ip_begins;
  std::set<std::string> protocol;
  std::set<std::string> username;
  std::set<uuid::Uuid> ids;
  std::set<std::string> vnets;  // their names
  bool order_desc = false;
  RECORD(ListTargetsPayload);
};

struct TargetQuery {
  api_request::PageQuery page_query;
  ListTargetsPayload payload;
  RECORD(TargetQuery);
};

struct TargetIp {
  ip::Address ip;
  std::string vnet;  // its name
  RECORD(TargetIp);
};

struct Target {
  uuid::Uuid id;
  std::string hostname;
  std::vector<TargetIp> ips;
  std::string protocol;
  std::uint16_t port = 0;
  std::map<std::string, std::vector<std::string>> attributes;
  std::vector<std::string> usernames;
  bool jit_required = false;
  RECORD(Target);
};

struct TargetPage {
  api_request::PageResponseInfo info;
  std::vector<Target> result;
  RECORD(TargetPage);
};

}  // namespace vayl_ipc

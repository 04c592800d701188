// The names of the device in its organisation's mesh DNS.

#pragma once

#include "api_endpoints/request.h"

namespace api_endpoints {

struct DeviceHostname {
  uuid::Uuid id;
  std::string hostname;
  bool canonical = false;
  RECORD(DeviceHostname);
};

struct ListDeviceHostnamesRequest {
  static constexpr std::string_view name = "list_device_hostnames";
  using Answer = std::vector<DeviceHostname>;

  api_session::GuildSessionContext gf_session_ctx;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value& result);
};

struct CreateDeviceHostnameRequest {
  static constexpr std::string_view name = "create_device_hostname";
  using Answer = DeviceHostname;

  api_session::GuildSessionContext gf_session_ctx;
  std::string hostname;
  std::optional<bool> canonical = {};

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

struct UpdateDeviceHostnameRequest {
  static constexpr std::string_view name = "update_device_hostname";
  using Answer = DeviceHostname;

  api_session::GuildSessionContext gf_session_ctx;
  uuid::Uuid hostname_id;
  std::optional<std::string> rename = {};
  bool canonical = false;  // false leaves it as it is

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

struct DeleteDeviceHostnameRequest {
  static constexpr std::string_view name = "delete_device_hostname";
  using Answer = std::optional<DeviceHostname>;

  api_session::GuildSessionContext gf_session_ctx;
  uuid::Uuid hostname_id;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value& result);
};

}  // namespace api_endpoints

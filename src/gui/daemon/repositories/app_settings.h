// The settings as the screens have them: those in force, with what else decides about them.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "api_wire/records.h"
#include "timing/date_time.h"
#include "vayl_ipc/payloads.h"

namespace repositories {

enum class ProductType : std::uint8_t { consumer, gatefold };

// The state of an organisation's device beside its settings. An absent time means no end.
struct DerivedClientAppSettings {
  bool allow_mode_switch = false;
  std::optional<timing::WallTime> override_end;
  std::optional<timing::WallTime> pause_end;
  bool lan_access_enabled = false;
  std::optional<timing::WallTime> lan_allow_end;
  bool operator==(const DerivedClientAppSettings&) const = default;
};

struct ClientSplitTunnelConfig {
  std::vector<vayl_ipc::HostWithDescription> include_hosts;
  std::vector<vayl_ipc::IpNetWithDescription> include_ips;
  std::vector<vayl_ipc::HostWithDescription> exclude_hosts;
  std::vector<vayl_ipc::IpNetWithDescription> exclude_ips;
  bool operator==(const ClientSplitTunnelConfig&) const = default;
};

struct CompositeAppSettings {
  ProductType product{};
  api_wire::AppSettings app_settings;
  std::optional<DerivedClientAppSettings> derived;  // only of an organisation's device
  ClientSplitTunnelConfig split_tunnel;
  std::string support_url;  // empty when there is none
  bool operator==(const CompositeAppSettings&) const = default;

  bool is_gatefold() const { return product == ProductType::gatefold; }

  // The operation modes that the user may choose from.
  std::vector<vayl_ipc::OperationMode> available_operation_modes() const;
  bool is_auto_connect_enabled() const;

  // Whether an administrator's code lets the user disconnect for now.
  bool is_admin_override_active() const;
  bool is_lan_access_active() const;
  bool can_request_lan_access() const;
  // Whether the organisation keeps the user from disconnecting.
  bool is_switch_locked() const;
};

// Whether the mode carries traffic, and not only DNS or the posture.
bool uses_tunnel(vayl_ipc::OperationMode mode);

}  // namespace repositories

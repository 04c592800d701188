/*
 * Keeps the three lists that users edit in one object and builds them from the same daemon calls
 * and repositories, so that they are made and destroyed together.
 */
#pragma once

#include "setting_lists/fallback_domain_list.h"
#include "setting_lists/split_tunnel_list.h"
#include "setting_lists/trusted_network_list.h"

namespace setting_lists {

struct SettingLists {
  // The arguments must outlive the lists.
  SettingLists(const ipc_manager::DaemonCalls& calls, repositories::Repositories& repositories)
      : split_tunnel(calls, repositories),
        fallback_domains(calls, repositories),
        trusted_networks(calls, repositories) {}

  SplitTunnelList split_tunnel;
  FallbackDomainList fallback_domains;
  TrustedNetworkList trusted_networks;
};

}  // namespace setting_lists

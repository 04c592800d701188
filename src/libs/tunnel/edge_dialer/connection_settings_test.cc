/*
 * Derives settings from a default configuration that is changed step by step, so each expectation
 * rests on the changes before it.
 */
#include "edge_dialer/connection_settings.h"

#include <gtest/gtest.h>

#include "settings/global_configuration.h"

namespace edge_dialer {
namespace {

TEST(TunnelConnectionSettings, FollowTheConfiguration) {
  settings::GlobalConfiguration configuration;
  // Holds the configuration by reference and derives afresh on each call, so that later changes
  // are seen.
  auto derived = [&] { return TunnelConnectionSettings::from_settings(configuration, {}); };
  EXPECT_FALSE(derived().always_on_qlog_max_bytes || derived().pmtud);

  // Fits in 32 bits but is far above the cap, which yields 50 << 20 bytes.
  configuration.always_on_qlog_max_mb = 4'000'000'000;
  configuration.enable_pmtud = true;
  EXPECT_EQ(derived().always_on_qlog_max_bytes, 52'428'800u);
  EXPECT_EQ(derived().pmtud, PmtudConfig{5});
  configuration.override_tunnel_mtu = 1300;
  EXPECT_FALSE(derived().pmtud) << "a fixed MTU needs no discovery";
  EXPECT_EQ(derived().fixed_mtu, 1300u);

  using enum settings::SupportedCongestionControl;
  configuration.proxy_cc_override = Bbr2GCongestion;
  auto settings = derived();
  // The override is set, yet the default usage ignores it.
  EXPECT_EQ(settings.congestion_control(), CwndMax);
  settings.tunnel_usage = TunnelUsage::L4Proxy;
  EXPECT_EQ(settings.congestion_control(), Bbr2GCongestion);
}

}  // namespace
}  // namespace edge_dialer

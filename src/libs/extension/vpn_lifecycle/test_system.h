// For tests: the stand-in system below a root of its own, whose tunnels go down when they are told
// to.

#pragma once

#include "async/time.h"
#include "network_extension/test_extension.h"
#include "platform/temporary_root.h"
#include "product/packet_tunnel.h"
#include "vpn_lifecycle/system.h"

namespace vpn_lifecycle {

struct TestSystem : VpnManagerOperations {
  // With the extension of build 1 enabled, and one configuration of the app's, whose id is 1.
  TestSystem() {
    network_extension::install_test_extension(extension, "1");
    network_extension::change_system([](auto& state) {
      state.user_approves = true;
      state.add({.app_installed = true});
    });
    network_extension::activate_extension(extension).value();
  }

  SystemCall<std::uint64_t> save(VpnConfiguration configuration) override {
    if (before_save) before_save();
    return VpnManagerOperations::save(std::move(configuration));
  }
  SystemCall<VpnConfiguration> reload(std::uint64_t id) override {
    if (reload_hangs) co_await async::sleep_until(async::never);
    co_return co_await VpnManagerOperations::reload(id);
  }
  async::Task<> stop(std::uint64_t id) override {
    co_await VpnManagerOperations::stop(id);
    if (!stop_hangs)
      network_extension::change_system(
          [id](auto& state) { state.find(id)->status = VpnStatus::disconnected; });
  }

  static network_extension::SystemState state() { return network_extension::read_state().value(); }

  platform::TemporaryRoot root;
  const std::string extension{product::packet_tunnel_identifier};
  SystemExtensionRequests extensions;
  std::function<void()> before_save;
  bool reload_hangs = false, stop_hangs = false;
};

}  // namespace vpn_lifecycle

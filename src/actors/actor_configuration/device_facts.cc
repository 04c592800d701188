/*
 * Gathers what the service is told about this Mac, both for later updates and for an enrolment.
 * The context of an enrolment is built from the same facts as an update, joined with the current
 * settings, and gets identifiers for several users or a hardware key if the settings ask for them.
 */
#include "actor_configuration/device_facts.h"

#include "actor_configuration/hardware_key.h"
#include "async/join.h"
#include "bus/send.h"
#include "device_info/device_info.h"
#include "device_info/identity.h"
#include "events/log.h"
#include "network_info/messages.h"
#include "settings/global_configuration.h"

namespace actor_configuration {

Task<api_endpoints::VaylApiRegistrationPatchPayload> read_device_facts() {
  // The names on the left follow the order of the joined calls, so both lists must be changed
  // together. mac_address stays unset here, because it depends on the connected tunnel.
  auto [version, extra, serial_number, manufacturer] =
      co_await async::join(device_info::get_os_semver(), device_info::get_os_version_extra(),
                           device_info::get_serial_number(), device_info::get_manufacturer_name());
  co_return {.name = device_info::get_device_name(),
             .os_version = version,
             .os_version_extra = extra,
             .serial_number = serial_number,
             .manufacturer = manufacturer,
             .model = device_info::sysctl_by_name("hw.model")};
}

Task<std::optional<std::string>> primary_mac_address(ip::Address source) {
  auto network = co_await bus::ask(network_info::GetNetworkInfo{});
  if (!network) co_return std::nullopt;
  // The first entry of the family's list counts as the primary interface. If it has no hardware
  // address, the later entries are not tried.
  const auto& interfaces = source.is_v4() ? network->v4_ifaces : network->v6_ifaces;
  if (interfaces.empty() || interfaces.front().mac_address.empty()) co_return std::nullopt;
  co_return interfaces.front().mac_address;
}

Task<Outcome<api_endpoints::RegistrationSetupContext>> build_registration_context(
    const State* state, registration::RegistrationOwner owner,
    std::optional<settings::Organization> organization) {
  auto settings = state->settings();
  auto facts = co_await read_device_facts();
  api_endpoints::RegistrationSetupContext setup{
      .name = facts.name,
      .model = facts.model,
      .manufacturer = facts.manufacturer,
      .serial_number = facts.serial_number,
      .os_version = facts.os_version,
      .os_version_extra = facts.os_version_extra,
      .config = settings->config_name,
      .tunnel_keys =
          registration::RegistrationTunnelKeys::for_protocol(settings->vayl_tunnel_protocol),
      .owner = owner,
      .compliance_environment = settings->compliance_environment,
      .multi_user = settings->multi_user_registration,
      .gateway_device_id = device_info::get_device_unique_id()};

  if (setup.multi_user) {
    registration::MultiUser identifiers;
    // Without an organisation, as for a connector, physical_device_id stays unset.
    if (organization)
      identifiers.physical_device_id =
          co_await state->storage.get_physical_device_id(*organization);
    // The colon stays even if a part is missing: "A1" and "C02" give "A1:C02", a missing serial
    // number gives "A1:", and two missing parts give ":".
    identifiers.hardware_id = (setup.gateway_device_id ? setup.gateway_device_id->to_text() : "") +
                              ":" + setup.serial_number.value_or("");
    setup.device_identifiers = identifiers;
  }
  // The key comes last: nothing after it can fail, so a key that has been made is not given up
  // here.
  if (settings->hardware_backed_registration) {
    auto key = co_await generate_registration_persistence();
    if (!key) {
      LOG_WARN("Failed to build registration context due to TPM error").with("err", key.error());
      co_return std::unexpected(IpcStatus::TpmError);
    }
    setup.persistence = *std::move(key);
  }
  co_return setup;
}

}  // namespace actor_configuration

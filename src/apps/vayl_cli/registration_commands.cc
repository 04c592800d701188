// The device's registration and what comes with it: virtual networks and root certificates.

#include "events/log.h"
#include "registration/registration_info.h"
#include "root_ca/installed_certs.h"
#include "settings/global_configuration.h"
#include "text/format.h"
#include "text/hex.h"
#include "vayl_cli/commands.h"
#include "vayl_cli/sign_in.h"

namespace vayl_cli {
namespace {

using json::Object;
using registration::RegistrationInfo;

// ---- What is shown ----

Object account_form(const registration::VaylAccount& account) {
  const auto organization = account.organization();
  Object form{{"type", organization ? "team" : "free"}, {"id", json_of(account.id())}};
  if (organization) form["organization"] = *organization;
  return form;
}

Object alternate_network_form(const managed_networks::AlternateNetwork& network) {
  const auto* tls = std::get_if<managed_networks::Tls>(&network.check);
  Object form{{"name", network.name}, {"type", tls ? "tls" : "unknown"}};
  if (tls) form["tls_endpoint"] = tls->tls_sockaddr;
  if (tls && tls->sha256) form["sha256_fingerprint"] = json_of(tls->sha256);
  return form;
}

CliOutput registration_output(const RegistrationInfo& info) {
  const auto organization = info.account.organization();
  const std::string public_key = text::to_hex(info.public_key);
  std::string text =
      fmt::format("Account type: {}\nID: {}\nDevice ID: {}\nPublic key: {}\nAccount ID: {}\n",
                  organization ? "Team" : "Free", info.id.format_uuid(), info.device_id, public_key,
                  info.account.id());
  if (organization) text += "Organization: " + *organization;

  const auto& networks = info.alternate_networks;
  return {text, Object{{"id", info.id.format_uuid()},
                       {"device_id", json_of(info.device_id)},
                       {"public_key", public_key},
                       {"managed", info.managed},
                       {"account", account_form(info.account)},
                       {"alternate_networks",
                        networks ? json_of(*networks, alternate_network_form) : json::Array()}}};
}

CliOutput devices_output(const std::vector<registration::VaylDevice>& devices) {
  std::string text;
  json::Array forms;
  for (const auto& device : devices) {
    const std::string name = device.name.value_or(""), model = device.model.value_or("");
    text += fmt::format("Device ID: {}\nOS: {}\nName: {}\nModel: {}\nActive: {}\n\n", device.id,
                        device.device_type, name, model, device.active);
    forms.push_back(Object{{"device_id", device.id},
                           {"os", device.device_type},
                           {"name", name},
                           {"model", model},
                           {"active", device.active}});
  }
  return {text, forms};
}

CliOutput virtual_networks_output(const RegistrationInfo& info) {
  const auto& selected = info.virtual_network_in_use;
  std::string text = selected ? "Currently selected: " + *selected + "\n\n" : "";
  text += "Virtual Networks:\n";
  json::Array forms;
  for (const auto& [id, name, comment, is_default] : info.virtual_networks) {
    text += fmt::format("  ID: {}\n  Name: {}\n  Comment: {}\n  Default: {}\n\n", id, name, comment,
                        is_default);
    forms.push_back(
        Object{{"id", id}, {"name", name}, {"description", comment}, {"default", is_default}});
  }
  return {text, Object{{"active_vnet_id", json_of(selected)}, {"virtual_networks", forms}}};
}

// ---- What is done ----

Task<CliResult> show_registration(Run* run, CliOutput (*show)(const RegistrationInfo&)) {
  return run->ask(request::GetRegistrationInfo{}, [show](const auto& info) -> CliResult {
    if (info) return show(*info);
    const vayl_ipc::IpcStatus missing = vayl_ipc::IpcStatus::MissingRegistration;
    return std::unexpected(CliError::ipc(vayl_ipc::IpcError::of(missing)));
  });
}

Task<CliResult> list_virtual_networks(Run* run) {
  if (auto refreshed = co_await run->client.send(request::RefreshRegistration{}); !refreshed)
    LOG_DEBUG("Couldn't refresh the registration").with("err", refreshed.error());
  co_return co_await show_registration(run, virtual_networks_output);
}

Task<CliResult> show_installed_certs(Run*) {
  auto certificates = co_await root_ca::get_installed_certs();
  if (!certificates)
    co_return std::unexpected(
        CliError::failed_to_read_installed_certs(certificates.error().to_text()));
  std::string text;
  for (const auto& certificate : *certificates) text += certificate.to_text() + "\n\n";
  co_return CliOutput{text, json_of(*certificates)};
}

Command new_command() {
  const Parameter<std::string> organization(
      {.value_name = "ORGANIZATION",
       .help = "Optional: a Gatefold organization to join. Defaults to the organization configured "
               "via MDM"});
  auto enroll = [=](Run* run) {
    if (auto named = run->given.optional(organization)) return enroll_in_organization(run, *named);
    if (!run->config) return fails_with(run->config.error());
    const auto& settings = **run->config;
    const bool has_service_token = settings.auth_client_id && settings.auth_client_secret;
    if (settings.organization && !has_service_token)
      return enroll_in_organization(run, settings.organization->name);
    return run->order(request::NewRegistration{});
  };
  return command("new", "Register this client (Must be run before first connection!)",
                 {organization}, enroll);
}

}  // namespace

Command registration_command() {
  auto organization = [](const std::string& name) {
    return CliOutput::keyed("organization", name);
  };
  return group(
      "registration", "Registration settings",
      {command("show", "Show information about the current registration",
               [](Run* run) { return show_registration(run, registration_output); }),
       new_command(),
       command("delete", "Delete current registration", orders(request::DeleteRegistration{})),
       hidden(command("delete-all", "Delete all registrations for all users and scopes",
                      orders(request::DeleteAllRegistrations{}))),
       command("organization", "Get the name of the current Guild organization",
               shows(request::GetOrganization{}, organization)),
       command("devices",
               "Display the list of devices associated with the current registration (Consumer "
               "only)",
               shows(request::GetDevices{}, devices_output)),
       hidden(command("token",
                      "Used internally by callbacks to return tokens as part of registration",
                      positional("URL"), take_callback))});
}

Command vnet_command() {
  const Parameter<std::string> vnet({.value_name = "VNET"});
  return command("vnet", "Get or specify connected virtual network", {vnet}, [=](Run* run) {
    auto chosen = run->given.optional(vnet);
    return chosen ? run->order(request::SetVirtualNetwork{*chosen}) : list_virtual_networks(run);
  });
}

Command certs_command() {
  return command("certs", "Print all account certificates installed on the device to stdout",
                 show_installed_certs);
}

}  // namespace vayl_cli

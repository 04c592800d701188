// The device's names in the organisation's mesh DNS.

#include "mesh_dns/records.h"
#include "vayl_cli/commands.h"

namespace vayl_cli {
namespace {

using mesh_dns::MeshDnsHostname;
using mesh_dns::MeshDnsOperation;

std::string line_of(const MeshDnsHostname& name) {
  return name.hostname + (name.canonical ? " (canonical)\n" : "\n");
}

CliOutput output_of(const mesh_dns::Hostnames& list) {
  std::string text = list.hostnames.empty() ? "No hostnames assigned" : "";
  for (const auto& name : list.hostnames) text += line_of(name);
  return {text, json::Object{{"hostnames", json_of(list.hostnames, wire_form<MeshDnsHostname>)}}};
}

CliOutput output_of(const mesh_dns::Hostname& one) {
  return {line_of(one.hostname), wire_form(one.hostname)};
}

CliOutput output_of(const mesh_dns::Cleared& cleared) {
  if (!cleared.hostname) return {"No hostname to clear", json::Object{{"cleared", nullptr}}};
  const std::string& name = cleared.hostname->hostname;
  return {"Cleared hostname " + name, json::Object{{"cleared", name}}};
}

// Two of the daemon's statuses say more together with what was asked.
CliError error_of(const MeshDnsOperation& operation, const vayl_ipc::IpcError& error) {
  using vayl_ipc::IpcStatus;
  const IpcStatus* status = error.status();
  const auto* update = std::get_if<mesh_dns::Update>(&operation);
  const auto* clear = std::get_if<mesh_dns::Clear>(&operation);
  const auto named = update ? update->hostname : clear ? clear->hostname : std::nullopt;

  if (status && *status == IpcStatus::NotFound && named)
    return CliError::invalid_input("Hostname \"" + *named + "\" is not assigned to this device.");
  if (status && *status == IpcStatus::InvalidUserData && clear && !named) {
    return CliError::invalid_input(
        "Multiple hostnames are assigned to this device. Specify the hostname to clear.");
  }
  return CliError::ipc(error);
}

Task<CliResult> operate(Run* run, MeshDnsOperation operation) {
  auto result = co_await run->client.send(request::MeshDns{operation});
  if (!result) co_return std::unexpected(error_of(operation, result.error()));
  co_return std::visit([](const auto& kind) { return output_of(kind); }, *result);
}

Argument canonical_flag() {
  return flag({.long_name = "canonical", .help = "Use this hostname for reverse lookups"});
}

Command set_command() {
  const auto hostname =
      positional("HOSTNAME", "Hostname label (letters, digits, and hyphens; up to 63 characters)");
  const Argument canonical = canonical_flag();
  return command("set", "Assign a hostname to this device. Succeeds if it is already assigned",
                 {hostname, canonical}, [=](Run* run) {
                   return operate(
                       run, mesh_dns::Set{run->given.one(hostname), run->given.has(canonical)});
                 });
}

Command update_command() {
  const auto hostname = positional("HOSTNAME", "Assigned hostname to update");
  const Parameter<std::string> rename(
      {.long_name = "rename", .value_name = "NEW_HOSTNAME", .help = "New hostname label"});
  const Argument canonical = canonical_flag();
  auto update = [=](Run* run) {
    return operate(run, mesh_dns::Update{run->given.one(hostname), run->given.optional(rename),
                                         run->given.has(canonical)});
  };
  Command entry = command("update", "Rename an assigned hostname or make it canonical",
                          {hostname, rename, canonical}, update);
  entry.alternatives = {.long_names = {rename.long_name, canonical.long_name}};
  return entry;
}

Command clear_command() {
  const Parameter<std::string> hostname(
      {.value_name = "HOSTNAME", .help = "Assigned hostname to remove"});
  return command(
      "clear",
      "Remove a hostname from this device. Without a hostname, removes the only assigned hostname",
      {hostname},
      [=](Run* run) { return operate(run, mesh_dns::Clear{run->given.optional(hostname)}); });
}

}  // namespace

Command hostname_command() {
  return group("hostname", "Manage Mesh DNS hostnames for this device (Gatefold only)",
               {command("list", "List the hostnames assigned to this device",
                        [](Run* run) { return operate(run, mesh_dns::List{}); }),
                set_command(), update_command(), clear_command()});
}

}  // namespace vayl_cli

#pragma once

#include "repositories/repositories.h"
#include "setting_lists/editable_list.h"

namespace setting_lists {

// The networks, then the hosts, that bypass the tunnel on a consumer's device.
class SplitTunnelList final : public EditableList {
 public:
  // The arguments must outlive this object.
  SplitTunnelList(const ipc_manager::DaemonCalls& calls, repositories::Repositories& repositories);

  Verdict check(const std::optional<std::string>& edited, std::string_view value) const override;

 private:
  async::Task<Outcome> add_entry(Entry entry) override;
  async::Task<Outcome> update_entry(Entry old, Entry changed) override;
  async::Task<Outcome> remove_entry(Entry entry) override;
  async::Task<Outcome> bring_defaults_back() override;

  async::Task<vayl_ipc::IpcResult<>> exclude(Entry entry);
  async::Task<vayl_ipc::IpcResult<>> include_again(Entry entry);
  std::optional<Outcome> refusal(const Entry& entry, const Entry* replaced) const;

  const ipc_manager::DaemonCalls& calls_;
  repositories::Repositories& repositories_;
  state::Following settings_;
};

// The rules of an organisation, which its users can only read.
struct SplitTunnelRules {
  bool is_include_mode = false;  // the entries alone go through the tunnel
  std::vector<Entry> entries;
  bool operator==(const SplitTunnelRules&) const = default;

  static SplitTunnelRules of(const repositories::ClientSplitTunnelConfig& config);
};

}  // namespace setting_lists

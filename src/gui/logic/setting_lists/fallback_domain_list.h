#pragma once

#include "repositories/repositories.h"
#include "setting_lists/editable_list.h"

namespace setting_lists {

// The domains whose names the DNS servers of the local network answer.
class FallbackDomainList final : public EditableList {
 public:
  // The arguments must outlive this object.
  FallbackDomainList(const ipc_manager::DaemonCalls& calls,
                     repositories::Repositories& repositories);

  Verdict check(const std::optional<std::string>& edited, std::string_view value) const override;

 private:
  async::Task<Outcome> add_entry(Entry entry) override;
  async::Task<Outcome> update_entry(Entry old, Entry changed) override;
  async::Task<Outcome> remove_entry(Entry entry) override;
  async::Task<Outcome> bring_defaults_back() override;

  async::Task<vayl_ipc::IpcResult<>> send_addition(Entry entry);
  async::Task<vayl_ipc::IpcResult<>> send_removal(Entry entry);

  const ipc_manager::DaemonCalls& calls_;
  repositories::Repositories& repositories_;
  state::Following domains_;
};

}  // namespace setting_lists

#pragma once

#include "bus/actor.h"
#include "tpm/messages.h"
#include "tpm/store.h"

namespace actor_tpm_storage {

// Keeps the table of hardware keys in step with the hardware. The table is all its state.
//
//   a row is    after                                  and its key is deleted
//   orphaned    AddOrphanedKey                         by the first cleanup 30 minutes later
//   in use      UpgradeTpmKey                          only by DeleteTpmKeys
//   marked      RemoveKey, or a deletion that failed   like an orphaned one
class TpmStorageActor : public bus::Actor {
 public:
  explicit TpmStorageActor(tpm::TpmStore store);

 private:
  async::Task<> run() override;

  async::Task<> handle_add_orphaned_key(tpm::AddOrphanedKey command);
  async::Task<error::Result<>> handle_upgrade_key(tpm::UpgradeTpmKey request);
  async::Task<> handle_remove_key(tpm::RemoveKey command);
  async::Task<error::Result<bool>> handle_delete_keys(tpm::DeleteTpmKeys request);
  async::Task<> run_periodic_cleanup();

  const tpm::TpmStore store_;
};

}  // namespace actor_tpm_storage

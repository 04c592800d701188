#include "actor_tpm_storage/tpm_storage_actor.h"

#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "vayl_db/database.h"
#include "vayl_db/tpm_keys.h"

namespace actor_tpm_storage {

using namespace std::chrono_literals;
using async::Task;
using error::Result;
using vayl_db::Database;
namespace tpm_keys = vayl_db::tpm_keys;

namespace {

constexpr auto cleanup_period = 30min;
constexpr std::chrono::seconds grace = 30min;

std::int64_t utc_now() {
  return std::chrono::floor<std::chrono::seconds>(async::wall_now()).time_since_epoch().count();
}

}  // namespace

TpmStorageActor::TpmStorageActor(tpm::TpmStore store)
    : Actor(bus::ActorName::TpmStorage), store_(std::move(store)) {
  inbox.handle(this, &TpmStorageActor::handle_add_orphaned_key);
  inbox.handle(this, &TpmStorageActor::handle_upgrade_key);
  inbox.handle(this, &TpmStorageActor::handle_remove_key);
  inbox.handle(this, &TpmStorageActor::handle_delete_keys);
}

Task<> TpmStorageActor::run() {
  async::Interval cleanups(async::after(cleanup_period), cleanup_period, async::MissedTicks::delay);
  while (inbox.is_open()) {
    co_await async::select_fair(inbox.next(), async::on(cleanups.tick(), [this](async::Instant) {
                                  return run_periodic_cleanup();
                                }));
  }
}

Task<> TpmStorageActor::handle_add_orphaned_key(tpm::AddOrphanedKey command) {
  const auto& key = command.key_id;
  auto database = co_await Database::open();
  if (!database) {
    LOG_ERROR("failed to open DB for AddOrphanedKey")
        .with("key_id", key)
        .with("err", database.error());
    co_return;
  }
  tpm_keys::TpmKeyRow row{key, std::nullopt, utc_now()};
  if (auto added = co_await database->run(tpm_keys::insert_if_absent, row); !added) {
    LOG_ERROR("failed to insert orphaned TPM key").with("key_id", key).with("err", added.error());
  } else {
    LOG_DEBUG("added orphaned TPM key entry (or already tracked)").with("key_id", key);
  }
}

Task<Result<>> TpmStorageActor::handle_upgrade_key(tpm::UpgradeTpmKey request) {
  auto database = CO_TRY(co_await Database::open());
  LOG_INFO("upgrading TPM key entry")
      .with("registration_id", request.registration_id)
      .with("key_id", request.key_id);
  tpm_keys::TpmKeyRow row{request.key_id, request.registration_id, std::nullopt};
  co_return co_await database.run(tpm_keys::insert_or_update, row);
}

Task<> TpmStorageActor::handle_remove_key(tpm::RemoveKey command) {
  const auto& [registration, key] = command;
  SPAN_DEBUG(span, "handle_remove_key").with("registration_id", registration).with("key_id", key);
  auto database = co_await Database::open();
  if (!database) {
    LOG_ERROR("failed to open DB for RemoveKey").with("err", database.error());
    co_return;
  }
  if (auto marked = co_await database->run(tpm_keys::mark_removed, registration, key, utc_now())) {
    LOG_DEBUG("marked TPM key entry as removed");
  } else {
    LOG_ERROR("failed to mark TPM key as removed").with("err", marked.error());
  }
}

Task<Result<bool>> TpmStorageActor::handle_delete_keys(tpm::DeleteTpmKeys request) {
  auto database = CO_TRY(co_await Database::open());
  auto rows = CO_TRY(co_await database.run(tpm_keys::list_all));
  std::erase_if(rows,
                [&](const auto& row) { return std::ranges::count(request.keys, row.key_id) == 0; });
  LOG_INFO("DeleteAllKeys: deleting all tracked TPM keys").with("count", rows.size());
  auto now = utc_now();
  bool all_are_deleted = true;
  for (auto& row : rows) {
    auto deleted = co_await store_.delete_key(row.key_id);
    if (deleted) {
      LOG_INFO("deleted TPM key")
          .with("registration_id", row.registration_id)
          .with("key_id", row.key_id);
      CO_TRY(co_await database.run(tpm_keys::delete_key, row.key_id));
      continue;
    }
    LOG_WARN("failed to delete TPM key during DeleteAllKeys; retaining for future cleanup")
        .with("registration_id", row.registration_id)
        .with("key_id", row.key_id)
        .with("err", deleted.error());
    all_are_deleted = false;
    if (row.removed_time) continue;
    row.removed_time = now;
    CO_TRY(co_await database.run(tpm_keys::insert_or_update, row));
  }
  co_return all_are_deleted;
}

Task<> TpmStorageActor::run_periodic_cleanup() {
  auto cutoff = utc_now() - grace.count();
  auto database = co_await Database::open();
  if (!database) {
    LOG_ERROR("periodic cleanup: failed to open DB").with("err", database.error());
    co_return;
  }
  auto rows = co_await database->run(tpm_keys::list_expired, cutoff);
  if (!rows) {
    LOG_ERROR("periodic cleanup: failed to list expired keys").with("err", rows.error());
    co_return;
  }
  for (const auto& [key, registration, removed_time] : *rows) {
    if (auto deleted = co_await store_.delete_key(key); !deleted) {
      LOG_WARN("periodic cleanup: failed to delete TPM key; will retry next cycle")
          .with("registration_id", registration)
          .with("key_id", key)
          .with("err", deleted.error());
      continue;
    }
    LOG_INFO("periodic cleanup: deleted TPM key")
        .with("registration_id", registration)
        .with("key_id", key);
    if (auto forgotten = co_await database->run(tpm_keys::delete_key, key); !forgotten) {
      LOG_ERROR("periodic cleanup: failed to delete row")
          .with("registration_id", registration)
          .with("key_id", key)
          .with("err", forgotten.error());
    }
  }
}

}  // namespace actor_tpm_storage

/*
 * Stores each key as a row whose ids are JSON text from record::to_json, so the updates and
 * deletions find a key by the same text that the insertion wrote. The two insertions share one
 * statement and differ in what happens on a known key_id; the two lists share one query and differ
 * in its condition. A key is inserted, marked by mark_removed, found by list_expired and then
 * dropped by delete_key, which does not itself check the mark.
 */
#include "vayl_db/tpm_keys.h"

#include "error/try.h"

namespace vayl_db::tpm_keys {

namespace {

// `on_conflict` becomes part of the SQL text, so pass only constant text here, never data.
error::Result<> insert(Connection& database, const TpmKeyRow& row, const char* on_conflict) {
  Value registration;
  if (row.registration_id) registration = record::to_json(*row.registration_id);
  return database.execute(
      std::string("INSERT INTO tpm_keys (key_id, registration_id, removed_time) "
                  "VALUES (?1, ?2, ?3) ON CONFLICT(key_id) ") +
          on_conflict,
      {record::to_json(row.key_id), registration, or_null(row.removed_time)});
}

error::Result<TpmKeyRow> row_to_entry(const Row& row) {
  auto key = TRY(row.text("key_id"));
  auto registration = TRY(row.optional_text("registration_id"));
  TpmKeyRow entry;
  entry.removed_time = TRY(row.optional_integer("removed_time"));
  entry.key_id = TRY(record::from_json<device_keys::KeyId>(key), "failed to deserialize key_id");
  if (registration) {
    entry.registration_id = TRY(record::from_json<identifiers::RegistrationId>(*registration),
                                "failed to deserialize registration_id");
  }
  return entry;
}

// `condition` follows the table name directly, so it must be empty or begin with a space. One row
// that cannot be read fails the whole list.
error::Result<std::vector<TpmKeyRow>> list(Connection& database, const std::string& condition,
                                           Connection::Parameters parameters) {
  auto rows = TRY(database.query(
      "SELECT key_id, registration_id, removed_time FROM tpm_keys" + condition, parameters));
  std::vector<TpmKeyRow> entries;
  for (const Row& row : rows) entries.push_back(TRY(row_to_entry(row)));
  return entries;
}

}  // namespace

error::Result<> insert_if_absent(Connection& database, const TpmKeyRow& row) {
  return insert(database, row, "DO NOTHING");
}

// Overwrites the mark too: a row without removed_time makes a marked key count as in use again.
error::Result<> insert_or_update(Connection& database, const TpmKeyRow& row) {
  return insert(database, row,
                "DO UPDATE SET registration_id = excluded.registration_id, "
                "removed_time = excluded.removed_time");
}

// The first mark stays: marking at 100 and again at 500 leaves 100, so a repeat does not put off
// the deletion. A key stored without a registration never matches, since NULL equals nothing in
// SQL.
error::Result<> mark_removed(Connection& database, const identifiers::RegistrationId& registration,
                             const device_keys::KeyId& key, std::int64_t time) {
  return database.execute(
      "UPDATE tpm_keys SET removed_time = ?1 "
      "WHERE key_id = ?2 AND registration_id = ?3 AND removed_time IS NULL",
      {time, record::to_json(key), record::to_json(registration)});
}

error::Result<> delete_key(Connection& database, const device_keys::KeyId& key) {
  return database.execute("DELETE FROM tpm_keys WHERE key_id = ?1", {record::to_json(key)});
}

error::Result<std::vector<TpmKeyRow>> list_expired(Connection& database, std::int64_t cutoff) {
  return list(database, " WHERE removed_time IS NOT NULL AND removed_time <= ?1", {cutoff});
}

error::Result<std::vector<TpmKeyRow>> list_all(Connection& database) {
  return list(database, "", {});
}

}  // namespace vayl_db::tpm_keys

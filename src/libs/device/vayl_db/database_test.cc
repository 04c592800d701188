#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "events/capture.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "vayl_db/dump.h"
#include "vayl_db/migrations.h"
#include "vayl_db/packet_tunnel_retirement.h"
#include "vayl_db/tpm_keys.h"
#include "vayl_db/updater.h"
#include "vayl_db/vnet_selections.h"

namespace vayl_db {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Database : testing::Test {
  Database() { EXPECT_TRUE(paths::create_data_dir()); }

  // Runs the program sqlite3, and returns what it prints.
  std::string shell(const std::string& statements) {
    FILE* program = popen(("sqlite3 '" + path + "' \"" + statements + "\" 2>&1").c_str(), "r");
    std::string output;
    for (int c; (c = fgetc(program)) != EOF;) output += static_cast<char>(c);
    pclose(program);
    return output;
  }
  Connection migrated() {
    EXPECT_TRUE(run_migrations(path));
    return open(path).value();
  }

  platform::TemporaryRoot root;
  std::string path = paths::vayl_db_path();
};

TEST_F(Database, EveryOlderSchemaMigratesAndKeepsItsRows) {
  const char* later_tables[] = {"update_request; DROP TABLE update_status", "tpm_keys",
                                "uninstall_protection_grace_windows", "packet_tunnel_retirement",
                                "vnet_selections"};
  ASSERT_TRUE(run_migrations(path));
  const char* schema =
      "PRAGMA user_version; PRAGMA journal_mode; SELECT name FROM sqlite_schema ORDER BY 1";
  auto current = shell(schema);
  EXPECT_THAT(current, testing::StartsWith("5\nwal\nidx_status_request_id\n"));
  shell("INSERT INTO tpm_keys VALUES ('k', NULL, 1)");
  for (int version = 4; version >= 0; --version) {
    for (int later = version; later < 5; ++later) {
      ASSERT_EQ(shell(std::string("DROP TABLE ") + later_tables[later]), "");
    }
    shell("PRAGMA user_version = " + std::to_string(version));
    ASSERT_TRUE(run_migrations(path));
    EXPECT_EQ(shell(schema), current);
    EXPECT_EQ(shell("SELECT key_id FROM tpm_keys"), version >= 2 ? "k\n" : "");
  }
}

TEST_F(Database, CanBeLockedByNobodyElse) {
  using std::filesystem::perms;
  const std::string files[] = {path, path + "-wal", path + "-shm"};
  {
    migrated();
  }  // its last connection takes the other two along
  for (const std::string& file : files) {
    std::ofstream(file, std::ios::app).close();
    std::filesystem::permissions(file, perms(0644));
  }
  auto older = migrated();
  for (const std::string& file : files)
    EXPECT_EQ(std::filesystem::status(file).permissions(), perms(0600)) << file;

  auto created = open(path + "2").value();
  EXPECT_TRUE(created.execute("CREATE TABLE t (x)"));
  EXPECT_EQ(std::filesystem::status(path + "2-shm").permissions(), perms(0600));
}

TEST_F(Database, AFailedMigrationLeavesNothingAndANewerSchemaStays) {
  shell("CREATE TABLE t (x); CREATE INDEX vnet_selections ON t (x)");
  EXPECT_EQ(run_migrations(path).error().message(), "failed to run database migrations");
  EXPECT_EQ(shell("PRAGMA user_version; SELECT count(*) FROM sqlite_schema"), "0\n2\n");

  events::Capture log;
  EXPECT_EQ(shell("PRAGMA user_version = 6"), "");
  EXPECT_TRUE(run_migrations(path));
  EXPECT_EQ(shell("PRAGMA user_version"), "6\n");
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Database schema is newer")));
}

TEST_F(Database, ADamagedFileIsAnError) {
  EXPECT_EQ(dump(path).error().message(), "failed to open database at " + path);
  EXPECT_FALSE(std::filesystem::exists(path));
  std::ofstream(path) << std::string(4096, 'x');
  EXPECT_EQ(run_migrations(path).error().to_text(), "file is not a database");
  EXPECT_EQ(dump(path).error().to_text(),
            "failed to read database at " + path + ": file is not a database");
}

TEST_F(Database, ADamagedFileIsReplacedWhenTheDaemonStarts) {
  auto damage = [this](std::string_view how) {
    if (how == "no database") {
      std::ofstream(path) << std::string(5000, 'x');
    } else if (how == "a folder") {
      std::filesystem::remove(path);
      std::filesystem::create_directories(path + "/occupied");
    } else if (how == "a damaged page") {
      std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
      file.seekp(4096) << std::string(4096, 'x');
    }
  };
  for (std::string_view how : {"no damage", "no database", "a folder", "a damaged page"}) {
    ASSERT_TRUE(prepare(path));
    EXPECT_EQ(shell("INSERT INTO tpm_keys VALUES ('k', NULL, 1); PRAGMA wal_checkpoint(TRUNCATE)"),
              "0|0|0\n");
    damage(how);
    EXPECT_TRUE(prepare(path)) << how;
    EXPECT_EQ(shell("SELECT count(*) FROM tpm_keys"), how == "no damage" ? "1\n" : "0\n") << how;
    EXPECT_EQ(std::filesystem::exists(path + ".damaged"), how != "no damage") << how;
    EXPECT_EQ(shell("DELETE FROM tpm_keys"), "");
  }
}

TEST_F(Database, KeysAreMarkedOnceAndByTheirOwner) {
  using namespace tpm_keys;
  auto database = migrated();
  device_keys::KeyId key(device_keys::Macos{{{1, 255}}});
  auto id = uuid::Uuid::random();
  identifiers::RegistrationId owner = identifiers::GuildRegistrationId{id};
  ASSERT_TRUE(insert_or_update(database, {key, owner, {}}));
  ASSERT_TRUE(insert_if_absent(database, {key, {}, 1}));
  ASSERT_TRUE(mark_removed(database, identifiers::ConsumerRegistrationId{id}, key, 5));
  EXPECT_TRUE(list_expired(database, 100)->empty());
  ASSERT_TRUE(mark_removed(database, owner, key, 10));
  ASSERT_TRUE(mark_removed(database, owner, key, 20));
  EXPECT_TRUE(list_expired(database, 9)->empty());
  EXPECT_EQ(list_expired(database, 10).value(), (std::vector<TpmKeyRow>{{key, owner, 10}}));
  EXPECT_EQ(shell("SELECT registration_id FROM tpm_keys"), "[\"" + id.to_text() + "\",null]\n");

  ASSERT_TRUE(insert_or_update(database, {key, {}, {}}));
  EXPECT_EQ(list_all(database).value(), (std::vector<TpmKeyRow>{{key, {}, {}}}));
  ASSERT_TRUE(delete_key(database, key));
  EXPECT_TRUE(list_all(database)->empty());
  shell("INSERT INTO tpm_keys VALUES ('{', NULL, NULL)");
  EXPECT_EQ(list_all(database).error().message(), "failed to deserialize key_id");
}

TEST_F(Database, RetirementAndSelectionsAreReplacedAndCleared) {
  using namespace packet_tunnel_retirement;
  auto database = migrated();
  ASSERT_TRUE(record_retired(database, 1) && record_retired(database, 2));
  EXPECT_TRUE(is_retired(database).value());
  ASSERT_TRUE(clear(database));
  EXPECT_FALSE(is_retired(database).value());

  ASSERT_TRUE(vnet_selections::set(database, "r", "1") && vnet_selections::set(database, "r", "2"));
  EXPECT_EQ(vnet_selections::get(database, "r").value(), "2");
  ASSERT_TRUE(vnet_selections::remove(database, "r"));
  EXPECT_EQ(vnet_selections::get(database, "r").value(), std::nullopt);
}

TEST_F(Database, AnUpdateFromRequestToStatus) {
  using namespace updater;
  auto database = migrated();
  auto id = uuid::Uuid::random(), other = uuid::Uuid::random();
  ASSERT_TRUE(create_request(database, id, "2", "1", "key"));
  EXPECT_FALSE(create_request(database, other, "3", "1", "key"));
  ASSERT_TRUE(advance_to_install(database) && cancel_request(database, other));
  EXPECT_EQ(read_request(database).value()->action, UpdateAction::Install);
  ASSERT_TRUE(cancel_request(database, id));
  EXPECT_EQ(read_request(database).value()->action, UpdateAction::Cancel);
  ASSERT_TRUE(clear_request(database));
  EXPECT_FALSE(read_request(database).value());

  const char* add = "INSERT INTO update_status VALUES (?1, ?2, ?3, '2', '1', 'p', ?4, NULL, 0)";
  ASSERT_TRUE(database.execute(add, {7, id.to_text(), "error", "timeout"}));
  ASSERT_TRUE(database.execute(add, {3, id.to_text(), "downloading", Null()}));
  ASSERT_TRUE(database.execute(add, {9, other.to_text(), "paused", Null()}));
  EXPECT_EQ(latest_status(database, id).value()->error, UpdateError::Timeout);
  EXPECT_EQ(status_history(database, id).value().at(1).id, 3);
  EXPECT_THAT(latest_status(database, other).error().to_text(), HasSubstr("`status`"));
}

TEST_F(Database, KeepsTheNewestStatusesOfAMonth) {
  using namespace updater;
  auto database = migrated();
  auto id = uuid::Uuid::random();
  auto append = [&](std::int64_t age) {
    ASSERT_TRUE(append_status(database, {.request_id = id,
                                         .status = UpdateStatus::Error,
                                         .target_version = "2",
                                         .rollback_version = "1",
                                         .installer_path = "p",
                                         .error = UpdateError::Timeout,
                                         .timestamp = now() - age}));
  };
  constexpr std::int64_t month = 30 * 24 * 3600;
  append(month + 10);
  append(month - 10);
  EXPECT_EQ(prune_status(database).value(), 1);
  for (int i = 0; i < 149; ++i) append(0);
  EXPECT_EQ(prune_status(database).value(), 50);
  auto left = status_history(database, id).value();
  ASSERT_EQ(left.size(), 100);
  EXPECT_EQ(left.front().error, UpdateError::Timeout);
  EXPECT_EQ(left.front().error_detail, std::nullopt);
}

TEST_F(Database, Dump) {
  auto database = open(path).value();
  EXPECT_EQ(dump(path).value(), "(no tables)");
  ASSERT_TRUE(database.execute_batch(R"(CREATE TABLE "a""b" (at, made_at); CREATE TABLE z (x);
      INSERT INTO "a""b" VALUES (0, 0), ('äö', 253402300800), (2.0, x'0102'), (NULL, 'text'))"));
  EXPECT_EQ(dump(path).value(),
            "=== a\"b ===\n\n"
            "at   | made_at             \n"
            "-----+---------------------\n"
            "0    | 1970-01-01T00:00:00Z\n"
            "äö   | 253402300800        \n"
            "2    | <2 bytes>           \n"
            "NULL | text                \n"
            "\n=== z ===\n\n(empty)\n");
}

}  // namespace
}  // namespace vayl_db

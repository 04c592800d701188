/*
 * Exercises the storage on real files beneath a temporary root, where the keychain's items are
 * files too. The usual course is to write a registration, disturb a file or the process, and check
 * what load() then returns. The fixture runs each task to its end before the test goes on, and
 * collects the ids whose hardware keys were to be removed. The tests for a full disk and for kills
 * call slots directly, without the pool.
 */
#include "vayl_storage/registration_storage.h"

#include <gmock/gmock.h>
#include <sys/ptrace.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "async/runtime.h"
#include "events/capture.h"
#include "fs/file.h"
#include "json/value.h"
#include "keychain/passwords.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "vayl_storage/accounts.h"
#include "vayl_storage/slots.h"

namespace vayl_storage {
namespace {

using namespace registration;
using enum StorageError::Kind;
using testing::HasSubstr;

const settings::Organization acme{"acme"}, other{"other"};

// Config and secrets share one id, since load() erases both when they differ. The id is random, so
// each call makes another registration.
Registration consumer() {
  identifiers::RegistrationId id = identifiers::ConsumerRegistrationId{uuid::Uuid::random()};
  return {.config = {.registration_id = id},
          .secrets = {.registration_id = id,
                      .api_token = {uuid::Uuid::random()},
                      .account_id = identifiers::AccountId{}}};
}

// Replaces the id in both halves by one of the other type, and adds a hardware key so that a
// deletion has something to pass to the callback.
Registration member_of(const settings::Organization& org) {
  auto made = consumer();
  made.config.registration_id = made.secrets.registration_id =
      identifiers::GuildRegistrationId{uuid::Uuid::random()};
  made.config.account = VaylAccount::Team{{uuid::Uuid::random()}, Managed::Managed, org.name};
  made.secrets.registration_persistence =
      Hardware{device_keys::KeyId(device_keys::Macos{{{1}}}),
               cert_utils::CertPem::from_der(std::vector<std::uint8_t>{1})};
  return made;
}

// Lets no file of this process grow beyond `bytes`.
class FullDisk {
 public:
  explicit FullDisk(rlim_t bytes) {
    // By default this signal ends the process at the first write beyond the limit. Ignored, it
    // leaves the write to fail with an error, as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &before_);
    // Only the soft limit is lowered. The hard one stays, so the destructor can raise the soft one
    // again without privileges.
    rlimit limit = {bytes, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before_); }

 private:
  rlimit before_ = {};
};

struct Storage : testing::Test {
  Storage() { EXPECT_TRUE(paths::create_data_dir()); }

  template <class T>
  T run(async::Task<T> task) {
    async::Runtime runtime({.threads = 1});
    return runtime.block_on(std::move(task));
  }
  Result<Registration> load() { return run(storage.load({}, {}, RegistrationKind::System)); }
  void write(const Registration& made) { ASSERT_TRUE(run(storage.write_active(made))); }

  // Members are built in this order: the root must stand before the path below is asked for, and
  // keys_to_remove before the storage whose callback fills it.
  platform::TemporaryRoot root;
  std::string config_file = paths::system_reg_config_path();
  std::vector<identifiers::RegistrationId> keys_to_remove;
  RegistrationStorage storage{[this](auto id, auto) { keys_to_remove.push_back(id); }};
};

TEST_F(Storage, KeepsARegistrationAndShowsNoSecret) {
  events::Capture log;
  auto made = member_of(acme);
  identifiers::PhysicalDeviceId device{uuid::Uuid::random()};
  made.config.device_identifiers = MultiUser{.physical_device_id = device};
  // Written without an account id. It must come back as that of the config's account, and the read
  // of the slot alone shows that the keychain holds it too.
  made.secrets.account_id.reset();
  write(made);
  EXPECT_EQ(run(storage.get_physical_device_id(acme)), device);
  made.secrets.account_id = made.config.account.id();
  EXPECT_EQ(load().value().secrets, made.secrets);
  EXPECT_EQ(run(storage.get_reg_secrets_for_user(system_account)).value(), made.secrets);
  EXPECT_TRUE(keychain::find_password("VAYL", "VAYLSecret")->starts_with("VC"));

  run(storage.delete_registration(made));
  EXPECT_EQ(load().error().kind, Keyring);
  EXPECT_EQ(keys_to_remove, std::vector{made.secrets.registration_id});
  EXPECT_FALSE(run(storage.get_active_user_from_cache()));
  EXPECT_THAT(log.lines(),
              testing::Each(testing::Not(HasSubstr(made.secrets.api_token.value.to_text()))));
}

TEST_F(Storage, WithoutAConfigTheSecretsComeWithTheErrorAndWithAWrongOneAllGoes) {
  auto made = member_of(acme);
  write(made);
  std::ofstream(config_file) << "{";
  EXPECT_THAT(load().error().to_text(), HasSubstr("Registration config file corrupted: EOF"));
  std::filesystem::remove(config_file);
  EXPECT_EQ(load().error().found->secrets, made.secrets);

  // This config has another id than the stored secrets. The first load() reports that and erases
  // both, so the second finds no secrets; one key to remove shows that the erasing happened once.
  ASSERT_TRUE(run(storage.persist_config(consumer().config)));
  EXPECT_EQ(load().error().kind, RegistrationMismatch);
  EXPECT_EQ(load().error().kind, Keyring);
  EXPECT_EQ(keys_to_remove.size(), 1);
  EXPECT_FALSE(std::filesystem::exists(config_file));
}

TEST_F(Storage, AChangedByteOfTheConfigIsNeitherAnotherRegistrationNorOrganisation) {
  auto made = member_of(acme);
  write(made);
  const std::string intact = fs::read_to_string_nofollow(config_file).value();
  // Samples every eleventh byte. Flipping the lowest bit turns '0' into '1', which can leave valid
  // JSON with another id, so that only the checksum gives it away.
  for (std::size_t at = 0; at < intact.size(); at += 11) {
    std::string text = intact;
    text[at] ^= 1;
    std::ofstream(config_file) << text;
    auto loaded = load();
    // A load may succeed only with an unchanged config, as when the flipped byte lies in the
    // checksum's own name and the file passes for one without a checksum. Otherwise the error must
    // carry the secrets.
    ASSERT_TRUE(loaded ? record::to_json(loaded->config) == record::to_json(made.config)
                       : !!loaded.error().found)
        << text;
  }
}

// As the next version may leave it on a device that goes back to this one.
TEST_F(Storage, AConfigWithUnknownSettingsKeepsTheOthersAndIsDueForARefresh) {
  auto made = member_of(acme);
  made.config.policy = {.allowed_to_leave = false};
  write(made);
  std::string text = fs::read_to_string_nofollow(config_file).value();
  const std::string mode = R"("operation_mode":null)";
  text.replace(text.find(mode), mode.size(), R"("operation_mode":"something_new")");
  // The edited text no longer fits its checksum, so that member is cut off and the brace put back.
  std::ofstream(config_file) << text.substr(0, text.rfind(R"(,"checksum")")) << "}";
  const auto loaded = load().value().config;
  EXPECT_EQ(loaded.policy->allowed_to_leave, false);
  EXPECT_TRUE(loaded.needs_refresh());
}

// A later version may have stored a value that this one does not know.
TEST_F(Storage, SecretsWithUnknownValuesAreReadWithoutThem) {
  const auto made = member_of(acme);
  for (std::string key : {"override_codes", "uninstall_protection_device_secret", "auth_method",
                          "user_id", "account_id", "spare_keys"}) {
    // Starts afresh each round, so that just one member has an unknown value.
    write(made);
    const auto text = get_from_keyring({}, system_account).value();
    auto secrets = json::Value::parse(text.reveal()).value();
    (*secrets.as_object())[key] = json::Object{{"type", "something_new"}};
    ASSERT_TRUE(save_to_keyring({}, system_account, secret::Text(secrets.to_json())));
    const auto loaded = load();
    ASSERT_TRUE(loaded) << key;
    EXPECT_EQ(loaded->secrets.registration_persistence, made.secrets.registration_persistence);
  }
}

// Nothing can be deleted from a keychain that does not answer.
TEST_F(Storage, ARegistrationThatNobodyCouldReadIsDeletedWhenTheKeychainAnswers) {
  const std::string items = platform::resolve("/var/db/platform/keychain/passwords");
  for (bool is_config_lost : {false, true}) {
    for (bool has_successor : {false, true}) {
      const auto deleted = member_of(acme), successor = member_of(acme);
      write(deleted);
      if (is_config_lost) std::filesystem::remove(config_file);
      std::filesystem::rename(items, items + ".kept");
      // A path through something that is not a directory fails with another error than a missing
      // file, and so reads as silence and not as an absent item.
      std::filesystem::create_symlink("/dev/null", items);
      EXPECT_TRUE(load().error().is_silence());
      EXPECT_FALSE(run(storage.is_unread_deleted()));
      run(storage.delete_unread());
      EXPECT_TRUE(run(storage.is_unread_deleted()));
      std::filesystem::remove(items);
      std::filesystem::rename(items + ".kept", items);

      if (has_successor) write(successor);
      auto loaded = load();
      EXPECT_EQ(loaded.has_value(), has_successor);
      EXPECT_TRUE(loaded || loaded.error().is_absence());
      EXPECT_FALSE(run(storage.is_unread_deleted()));
      // A successor has overwritten the deleted secrets, so none are left to list. Without one,
      // load() finds the marked secrets, reports an absence and hands them to the list.
      EXPECT_EQ(run(storage.list_deletions()).size(), has_successor ? 0 : 1);
      // Empties the list and the slot for the next of the four rounds.
      run(storage.remove_deletion(deleted.secrets.registration_id));
      if (has_successor) run(storage.delete_registration(successor));
    }
  }
}

TEST_F(Storage, AFullDiskLosesNoEnrolment) {
  auto before = consumer(), after = consumer();
  // Makes the config larger than the 2000 bytes allowed below, while the secrets still fit.
  after.config.public_key = std::string(4000, 'k');
  write(before);
  auto write_within = [&](rlim_t bytes) {
    // The limit ends with this call, so the load() that follows runs without it.
    FullDisk full(bytes);
    return slots::write_active(after);
  };
  EXPECT_EQ(write_within(0).error().kind, Keyring);
  EXPECT_EQ(load().value().secrets, before.secrets);
  // This checks that the Result holds a value, not the bool inside, which tells whether the config
  // was stored.
  EXPECT_TRUE(write_within(2000));  // room for the secrets, not for the config
  auto failure = load().error();
  // The old config must be gone: beside the new secrets it would be a mismatch, and load() would
  // erase both.
  ASSERT_EQ(failure.kind, ConfigFileMissing);
  EXPECT_EQ(failure.found->secrets, after.secrets);
}

// Kills a child that replaces the registration at its `calls`th stop for a system call. False when
// it had finished before.
bool is_killed_while_writing(const Registration& made, int calls) {
  pid_t child = fork();
  if (child == 0) {
    // Waits here until the parent has attached, so that no system call of the write is missed.
    std::raise(SIGSTOP);
    // Leaves without the exit handlers and destructors that the child inherited from the test
    // process.
    _exit(slots::write_active(made) ? 0 : 1);
  }
  int status = 0;
  waitpid(child, &status, WUNTRACED);
  // Attaches without stopping the child, which is stopped already; SIGCONT then sets it going.
  EXPECT_EQ(ptrace(PTRACE_SEIZE, child, 0, 0), 0);
  kill(child, SIGCONT);
  while (waitpid(child, &status, 0) == child && WIFSTOPPED(status)) {
    if (calls-- > 0) {
      // Lets the child run to its next stop, at the entry or the exit of a system call.
      ptrace(PTRACE_SYSCALL, child, 0, 0);
    } else {
      kill(child, SIGKILL);
    }
  }
  // A child that finished by itself was not ended by a signal, and this ends the caller's loop.
  return WIFSIGNALED(status);
}

TEST_F(Storage, AKillAtAnySystemCallLeavesTheOldEnrolmentOrTheNew) {
  auto before = member_of(acme), after = member_of(other);
  std::set<bool> outcomes;
  bool was_killed = true;
  // Each system call gives two stops, so a step of two moves the kill on by one call. The last
  // round is the one in which the child finishes.
  for (int calls = 0; was_killed; calls += 2) {
    ASSERT_TRUE(slots::write_active(before));
    was_killed = is_killed_while_writing(after, calls);
    auto loaded = slots::load(system_account, {}, RegistrationKind::System, {});
    ASSERT_TRUE(loaded || loaded.error().kind == ConfigFileMissing) << loaded.error().to_text();
    auto secrets = loaded ? loaded->secrets : loaded.error().found->secrets;
    // The old secrets are acceptable only after a kill; a write that finished must have left the
    // new ones.
    ASSERT_TRUE(secrets == after.secrets || (was_killed && secrets == before.secrets));
    outcomes.insert(secrets == after.secrets);
  }
  // The unkilled round always yields the new secrets, so two outcomes prove that some kill came
  // before the replacement.
  EXPECT_EQ(outcomes.size(), 2);
}

TEST_F(Storage, OrganisationsAreParkedAndDeletedById) {
  auto parked = member_of(acme), active = member_of(other);
  write(parked);
  ASSERT_TRUE(run(storage.save_reg_secrets_to_org(acme, RegistrationKind::System)));
  // Parking moves the secrets, so the active slot is empty.
  EXPECT_EQ(load().error().kind, Keyring);
  EXPECT_EQ(run(storage.pop_reg_secrets(acme, system_account, RegistrationCacheType::Cached)),
            parked.secrets);
  EXPECT_FALSE(run(storage.get_reg_secrets_for_org(acme, RegistrationKind::System)));

  write(parked);
  ASSERT_TRUE(run(storage.save_reg_secrets_to_org(acme, RegistrationKind::System)));
  write(active);
  // These two ids are stored nowhere, the second despite its familiar organisation. Nothing may be
  // deleted for them, as the list of keys shows below.
  run(storage.delete_by_id(consumer().secrets.registration_id));
  run(storage.delete_by_id(member_of(acme).secrets.registration_id));
  run(storage.delete_by_id(parked.secrets.registration_id));
  EXPECT_EQ(load().value().secrets, active.secrets);
  run(storage.delete_by_id(active.secrets.registration_id));
  EXPECT_EQ(keys_to_remove,
            (std::vector{parked.secrets.registration_id, active.secrets.registration_id}));
  // The user's entry stays in the cache file, with no organisation left in it.
  EXPECT_EQ(run(storage.enumerate_orgs_from_cache())->at({system_account}), UserRegistrations());

  // A consumer registration has no organisation for the cache to list, yet its id must be found in
  // the active slot.
  auto alone = consumer();
  write(alone);
  run(storage.delete_by_id(alone.secrets.registration_id));
  EXPECT_EQ(load().error().kind, Keyring);
}

TEST_F(Storage, ForgetsNoDeletionWhileTheKeychainIsSilent) {
  const auto first = member_of(acme).secrets, second = member_of(other).secrets;
  run(storage.add_deletion(first));
  const std::string item =
      platform::resolve("/var/db/platform/keychain/passwords/VAYL-retired/VAYLSecret");
  std::filesystem::rename(item, item + ".kept");
  std::filesystem::create_symlink(item + ".kept", item);  // can be replaced, but not read
  run(storage.add_deletion(second));
  // Still a link, so add() gave up after the failed read; a write would have put a new file in its
  // place.
  ASSERT_TRUE(std::filesystem::is_symlink(item));
  // Renaming over the link puts the real item back with the first deletion still in it.
  std::filesystem::rename(item + ".kept", item);
  run(storage.add_deletion(second));
  ASSERT_EQ(run(storage.list_deletions()).size(), 2);
  run(storage.remove_deletion(second.registration_id));
  EXPECT_EQ(run(storage.list_deletions()).at(0).api_token, first.api_token);

  // Unlike silence, damage counts as an empty list: the first deletion is lost and the second is
  // stored alone.
  ASSERT_TRUE(keychain::set_password("VAYL-retired", system_account, "damaged"));
  run(storage.add_deletion(second));
  EXPECT_EQ(run(storage.list_deletions()).size(), 1);
}

TEST_F(Storage, OlderAndDamagedItems) {
  auto made = consumer();
  write(made);
  // Pairs an item's bytes with the kind of error that load() must give. One length is spelled out
  // because a null byte would otherwise end the string early.
  const std::pair<std::string, StorageError::Kind> damaged[] = {
      {"VC\xff\xff", Io},
      {"VC", Io},
      {std::string("VC\x01\x01\0\xfe\xff\xff", 8), Utf8},
      {"\xff", Keyring},
      {"V", Json}};
  for (const auto& [item, kind] : damaged) {
    ASSERT_TRUE(keychain::set_password("VAYL", system_account, item));
    EXPECT_EQ(load().error().kind, kind);
  }
  // Plain JSON, without the prefix that a newly written item has, must still load.
  ASSERT_TRUE(keychain::set_password("VAYL", system_account,
                                     record::to_secret_json(made.secrets).reveal()));
  EXPECT_EQ(load().value().secrets, made.secrets);

  secret::Text large(std::string(100'000, 'x'));
  KeyStoreEntry entry{settings::Organization{"Zürich-1."}};
  // The two UTF-8 bytes of the "ü" become one underscore and the dot another, while the hyphen and
  // the digit stay.
  EXPECT_EQ(entry.convert_to_entry_name(), "VAYL_Z_rich-1_");
  ASSERT_TRUE(save_to_keyring(entry, "501", large));
  EXPECT_TRUE(get_from_keyring(entry, "501").value() == large);
}

TEST_F(Storage, OlderAndDamagedCacheFiles) {
  // A bare list of organisations is the older form. Reading it also rewrites the file: the names
  // become parked organisations of the system account, and nobody is active.
  std::ofstream(paths::reg_cache_path()) << R"(["acme"])";
  ASSERT_TRUE(cache::enumerate_orgs_from_cache());
  EXPECT_EQ(fs::read_to_string_nofollow(paths::reg_cache_path()).value(), R"({
  "user_registrations": {
    "VAYLSecret": {
      "cached_orgs": [
        "acme"
      ],
      "active_org": null
    }
  },
  "active_user": null,
  "org_device_ids": {}
})");
  write(member_of(other));
  std::ofstream(paths::reg_cache_path()) << "{";
  EXPECT_EQ(cache::enumerate_orgs_from_cache().error().kind(), error::IoKind::not_found);
  // load() does not need the cache file. It enters the active organisation again, which replaces
  // the unreadable file.
  EXPECT_TRUE(load());
  EXPECT_EQ(cache::enumerate_orgs_from_cache()->at({system_account}).active_org, other);
}

TEST_F(Storage, TheAccountSaysWhoseARegistrationIs) {
  auto made = consumer();
  // The user id in the secrets decides the account at writing, so the registration is then found
  // under "501".
  made.secrets.user_id = users::UserId{501};
  write(made);
  EXPECT_TRUE(run(storage.load("501", {}, RegistrationKind::MultiUser)));
  EXPECT_EQ(run(storage.load({}, {}, RegistrationKind::MultiUser)).error().to_text(),
            "Active user query error: This feature is not implemented for this operating system");
  // The account name overrules the stored user id: "502" replaces 501, and the system account
  // clears it.
  reconcile_user_id(made.secrets, "502", RegistrationKind::MultiUser);
  EXPECT_EQ(made.secrets.user_id, users::UserId{502});
  reconcile_user_id(made.secrets, system_account, RegistrationKind::System);
  EXPECT_FALSE(made.secrets.user_id);
}

}  // namespace
}  // namespace vayl_storage

/*
 * Keeps a short list of registration secrets as one JSON item under the system account, in an
 * entry of its own. Each change reads the whole list, alters it in memory and writes it back. No
 * lock is taken here, so callers must not let two changes overlap.
 */
#include "vayl_storage/deletions.h"

#include "error/io_error.h"
#include "events/log.h"
#include "keychain/passwords.h"
#include "record/describe.h"
#include "vayl_storage/secret_data.h"

namespace vayl_storage::deletions {

using registration::RegistrationSecrets;

namespace {

// With ten stored, an eleventh pushes out the first, which is the one added longest ago.
constexpr std::size_t most_registrations = 10;

const KeyStoreEntry entry{.is_for_deletions = true};

struct Deletions {
  std::vector<RegistrationSecrets> registrations;
  RECORD(Deletions);
};

DESCRIBE_RECORD(Deletions) { record.field("registrations", registrations); }

void store(const Deletions& deletions) {
  // An empty list is stored as no item at all, which read() turns back into an empty list.
  const auto stored =
      deletions.registrations.empty()
          ? delete_from_keyring(entry, system_account)
          : save_to_keyring(entry, system_account, record::to_secret_json(deletions));
  if (!stored) {
    LOG_WARN("Failed to store which registrations the service has still to delete")
        .with("err", stored.error());
  }
}

// Returns nullopt if the keychain does not answer: the item must not be overwritten then. A damaged
// one counts as empty, since nobody can ever read it.
std::optional<Deletions> read() {
  // Asked directly first, because this error code tells a missing item from a silent keychain.
  // get_from_keyring() then does the decoding.
  auto item = keychain::find_password(entry.convert_to_entry_name(), system_account);
  if (!item) {
    // Most Macs have no such item, which is nothing to log.
    if (item.error() == std::errc::no_such_file_or_directory) return Deletions();
    LOG_WARN("The keychain does not say which registrations the service has still to delete")
        .with("err", error::IoError(item.error()));
    return std::nullopt;
  }
  // This copy only proved that the item can be read.
  secret::wipe(*item);
  auto text = get_from_keyring(entry, system_account);
  if (!text) return Deletions();
  auto deletions = record::from_json<Deletions>(text->reveal());
  if (deletions) return *std::move(deletions);
  LOG_WARN("Failed to read which registrations the service has still to delete")
      .with("err", deletions.error());
  return Deletions();
}

// Leaves out the tunnel keys, which a request to delete the registration does not need.
RegistrationSecrets credentials_of(const RegistrationSecrets& secrets) {
  return {.registration_id = secrets.registration_id,
          .api_token = secrets.api_token,
          .compliance_environment = secrets.compliance_environment,
          .registration_persistence = secrets.registration_persistence,
          .account_id = secrets.account_id};
}

}  // namespace

void add(const RegistrationSecrets& secrets) {
  auto deletions = read();
  if (!deletions) return;
  auto& registrations = deletions->registrations;
  // Done before the size check, so adding one of ten again drops no other. The repeated
  // registration moves to the end and counts as the newest.
  std::erase_if(registrations,
                [&](const auto& one) { return one.registration_id == secrets.registration_id; });
  if (registrations.size() == most_registrations) registrations.erase(registrations.begin());
  registrations.push_back(credentials_of(secrets));
  store(*deletions);
}

void remove(const identifiers::RegistrationId& id) {
  auto deletions = read();
  // An id that is not listed causes no write.
  if (deletions && std::erase_if(deletions->registrations,
                                 [&](const auto& one) { return one.registration_id == id; }) > 0)
    store(*deletions);
}

std::vector<RegistrationSecrets> list() { return read().value_or(Deletions()).registrations; }

}  // namespace vayl_storage::deletions

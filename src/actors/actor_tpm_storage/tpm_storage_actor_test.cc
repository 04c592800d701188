#include "actor_tpm_storage/tpm_storage_actor.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "bus/send.h"
#include "bus/testing.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "vayl_db/migrations.h"
#include "vayl_db/tpm_keys.h"

namespace actor_tpm_storage {
namespace {

using namespace std::chrono_literals;
using namespace device_keys;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

KeyId key(std::uint8_t number) { return KeyId(Macos{{{number}}}); }
int number_of(const KeyId& key) { return std::get<Macos>(key.payload()).blob.bytes[0]; }

const identifiers::RegistrationId mine = identifiers::GuildRegistrationId{};
const identifiers::RegistrationId another = identifiers::ConsumerRegistrationId{};

// Can only delete.
struct Hardware final : tpm::TpmBackend {
  static auto refusal() { return tpm::fail(tpm::TpmError::Kind::PermissionDenied); }
  tpm::Result<> delete_key(const KeyId& key) override {
    if (number_of(key) == stuck) return refusal();
    deleted.push_back(number_of(key));
    return {};
  }
  tpm::Result<KeyId> create_key() override { return refusal(); }
  tpm::Result<> open_key(const KeyId&) override { return refusal(); }
  tpm::Result<tpm::UncompressedPoint> public_key_sec1_uncompressed(const KeyId&) override {
    return refusal();
  }
  tpm::Result<tpm::Signature> sign_digest(const KeyId&, const tpm::Digest&) override {
    return refusal();
  }
  tpm::Result<tpm::BackendInfo> backend_info() override { return refusal(); }

  int stuck = 0;
  std::vector<int> deleted;
};

struct Mac {
  Mac() {
    EXPECT_TRUE(paths::create_data_dir());
    EXPECT_TRUE(vayl_db::run_migrations(paths::vayl_db_path()));
    bus.add<TpmStorageActor>(tpm::TpmStore(hardware));
    bus.start();
  }

  static std::vector<int> listed() {
    auto database = vayl_db::open(paths::vayl_db_path()).value();
    std::vector<int> numbers;
    for (const auto& row : vayl_db::tpm_keys::list_all(database).value())
      numbers.push_back(number_of(row.key_id));
    return numbers;
  }

  platform::TemporaryRoot root;
  std::shared_ptr<Hardware> hardware = std::make_shared<Hardware>();
  bus::TestBus bus;
};

ASYNC_TEST(TpmStorage, DeletesWhatNoRegistrationHasHadForHalfAnHour) {
  Mac mac;
  co_await async::sleep(1min);
  for (std::uint8_t number : {1, 2, 3, 4}) co_await bus::send(tpm::AddOrphanedKey{key(number)});
  for (std::uint8_t number : {2, 3, 4})
    EXPECT_TRUE(co_await bus::ask(tpm::UpgradeTpmKey{mine, key(number)}));
  co_await bus::send(tpm::RemoveKey{mine, key(2)});
  co_await bus::send(tpm::RemoveKey{another, key(3)});
  co_await bus::send(tpm::AddOrphanedKey{key(4)});

  co_await async::sleep(30min);  // the first cleanup came a minute too early for them
  EXPECT_THAT(mac.hardware->deleted, IsEmpty());
  co_await async::sleep(30min);
  EXPECT_THAT(mac.hardware->deleted, UnorderedElementsAre(1, 2));
  EXPECT_THAT(mac.listed(), UnorderedElementsAre(3, 4));
}

ASYNC_TEST(TpmStorage, KeepsTryingAKeyThatCouldNotBeDeletedWithTheOthers) {
  Mac mac;
  mac.hardware->stuck = 2;
  for (std::uint8_t number : {1, 2, 3, 4})
    EXPECT_TRUE(co_await bus::ask(tpm::UpgradeTpmKey{mine, key(number)}));
  const std::vector asked = {key(1), key(2), key(3), key(9)};
  EXPECT_FALSE((co_await bus::ask(tpm::DeleteTpmKeys{asked})).value());
  co_await async::sleep(61min);
  EXPECT_THAT(mac.listed(), UnorderedElementsAre(2, 4));

  mac.hardware->stuck = 0;
  co_await async::sleep(30min);
  EXPECT_THAT(mac.hardware->deleted, UnorderedElementsAre(1, 2, 3));
  EXPECT_THAT(mac.listed(), UnorderedElementsAre(4));
  EXPECT_TRUE((co_await bus::ask(tpm::DeleteTpmKeys{asked})).value());
}

}  // namespace
}  // namespace actor_tpm_storage

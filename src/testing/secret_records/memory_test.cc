// Nothing of a secret may stay in memory that is released: looked at on its way to free().

#include <gtest/gtest.h>

#include <cstdlib>

#include "registration/registration.h"

namespace {

constexpr std::string_view secrets[] = {"5ec2e700-5ec2-4ec2-8ec2-5ec2e75ec2e7", "s3cret",
                                        "czNjcmV0"};

registration::RegistrationSecrets secrets_to_store() {
  registration::RegistrationSecrets stored;
  stored.api_token = *identifiers::ApiToken::from_text(secrets[0]);
  stored.secret_key = *registration::TunnelClientSecretKey::from_text(secrets[2]);
  stored.override_codes = registration::OverrideCodes{{.secret = secret::Text(secrets[1])}};
  stored.stored_auth_method =
      registration::ServiceToken{.id = std::string(5000, '\n'), .key = secret::Text(secrets[1])};
  return stored;
}

}  // namespace

TEST(SecretRecords, AreStoredAsTheJsonOfOthers) {
  auto stored = secrets_to_store();
  EXPECT_EQ(record::to_secret_json(stored).reveal(), record::to_json(stored));
}

// The thread sanitizer brings operators of its own.
#if !__has_feature(thread_sanitizer)

namespace {

thread_local bool is_watching = false;
thread_local int leaks = 0;

void release(void* memory, std::size_t size) {
  if (is_watching && memory) {
    std::string_view content(static_cast<const char*>(memory), size);
    for (std::string_view secret : secrets) leaks += content.contains(secret);
  }
  std::free(memory);
}

}  // namespace

void* operator new(std::size_t size) { return std::malloc(size); }
void operator delete(void* memory) noexcept { release(memory, 0); }
void operator delete(void* memory, std::size_t size) noexcept { release(memory, size); }

TEST(SecretRecords, LeaveNothingInMemoryWhenTheyAreStored) {
  auto stored = secrets_to_store();
  is_watching = true;
  std::ignore = record::to_json(stored);
  EXPECT_GT(std::exchange(leaks, 0), 0) << "the test sees nothing";
  {
    secret::Text text = record::to_secret_json(stored);
    auto loaded = record::from_json<registration::RegistrationSecrets>(text.reveal());
    EXPECT_TRUE(loaded && *loaded == stored);
    EXPECT_EQ(stored.api_token.bearer_token().reveal().substr(7), secrets[0]);
  }
  is_watching = false;
  EXPECT_EQ(leaks, 0);
}

#endif

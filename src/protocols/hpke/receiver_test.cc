/*
 * Checks the receiver and the code beneath it against results from other implementations. The
 * fixture holds one good set of key, message and additional data; its tests open it as it is and
 * then with single parts changed. The tests after it feed many generated inputs through X-Wing and
 * Keccak and fold the outputs into one digest, so a deviation anywhere changes the result, though
 * the digest does not tell where.
 */
#include "hpke/receiver.h"

#include <gmock/gmock.h>

#include <numeric>

#include "hpke/keccak.h"
#include "text/base64.h"
#include "text/bytes.h"
#include "text/hex.h"

namespace hpke {
namespace {

// Two messages for the key with the seed 1, 8, 15... which two other implementations have sealed.
struct Message {
  // Both fields are base64. This one has to decode to XWingKey::ciphertext_size bytes, or open()
  // stops at its size.
  const char* encapsulated_key;
  // Ends with the tag: a plain text of 34 characters makes 34 + 16 = 50 bytes.
  const char* cipher_text;
};
constexpr Message messages[] = {
    {"gL7Q0+cpt0huPm/PyjSgkMHSyOUjdZOGImvWLKuw8lNB9GmlrIoqK2R9UuX0OM8Jw9VKmn2wLliLgPNLvRDT1QyD"
     "f9QTruNLVfhSjnrJyxeTJWX95EWMUx/f164NO8wzakneYeJ+oaXmXtTEeE956KtRNQBuxbY/EMYCdummtMEQHM9G"
     "jNnZLQZLK0xUEVXxYh5M5n3Ow+p+718nECw3XNsQPaurXHBf2NL400R/LNSoyXLxlt0BC2sU/ikGnI535aKusMWs"
     "PhKtF2wopNg3sMzImwLAt7C+KEDaBOpERHlCQDy8XeljByKpUaBeIpPC1u0eEl6FsrJBhzVkiCHATGCBPtkX0ago"
     "jX6WAtG7GCiX/1+V+3hW3XxWLxVbHsU2c0/wjmqoC8v6eHYnE7dysSVbZutUfGOrweVnS78jgCYVZ8v2Ffwlia3r"
     "YkChTt+foO8WIUC5dfJvb4q04O/zbTN2NQmuJkNrnpt56tHFBIxJ9P+tc2Dlk+cD7Sd0/0R+un1lI0RwIJ/bds3c"
     "6BTDA45WJkHDYgiTqmfsVw2dusEECEdGNlcU/gSpgtGS0ow/1MoCpT8HUCvBnkIhHPXIAb/8EFad4C0VSUWlSEgU"
     "9qf+lFNtYPr5oEA0l++eaQCJGM9jNKDtyfv64e7jooh2jpF2M8fx5VkJVHwz5hfHmKyRxXahnTfOWjV4vB4dNuCJ"
     "p8uzC0tQvElHP5UreVKbKI0yVXI9OvNlm7Zi6OlDC+Cs7IdXuUtszFfYYUabDX6WNbGSrLhlvPFq5TrBxbduR9AV"
     "qFW3BBbCMLDtVUkep413NZwGOaLnJ+10gOF35P8ksWE6c+wjkNlL8xGYO3bReSoCYGKWZNWKuQW88hyA507INre+"
     "MJfPdzjADNtTzwEl9HOF6EEnSrruV+Dh61qhP2rgeB+yMGD0uGNJv3IV8JFr6HI3ENnATppXLexRFpOSC2xgPvJ0"
     "zSr65hPlVZ/VnNpQYFaRfHWY9RIQZ0Du996jXrUS/3+sOoRyodaQZhU5b668Gh/lunDBabMAnLrMayIfFlOFJjpW"
     "triHm0ZzEH5uHXgnZxfkZn49Q3ETEP9pNgHtvV/c2kMDYCBlyKJGr+APDCyXd5LAoULi0tiuSUtUILPazBBezLBy"
     "WicawRSXuosagp7wXCtAy51XxTbQVd6hNgo3at5ThfEfGcbOXOeKMCVT3IZIzYQ9SGUa8St/ztX01xfR8jNVIYSe"
     "l/UKGe+X1Z8NL4vE82zs2rMDgMksTKns4aHI1btax8cIEtFOsmEUjCRJv5sH+RLg1K+Bd2E3KXY5P76Z3PyAWiuc"
     "gC2zEGU68zF75V9xtEnGbj0usZ5qZkspkxqj+TI3nFwyXmPWNGyz5QPiqHTbCaf2VXur31fqJn7m2fS2FkFhPUsl"
     "692SNT10bTzazSeYrgQghjkF1QDUcH5ZL0WkQ4RXNBaUC+C4HWJHOmWZ571qBru1uckJUsJ1SdktlI6dKW07ew==",
     "wp6Pc1PiKkkmxFHBt/7DGvBR9w1ZipQsWjuMQeUmxvryFjKaSOKvA7wtMxGsW/ex1tU="},
    {"QGJwmx5X/CEu/FEuqQuYJ2oC3ZeJyGHRUYvt4bQIrdKvHS5/OmovwzpMxcM2dwkuN2shqs/WGadctS3G1XKkMGrG"
     "2z9NkoLs2HnpHF9P1RPzf+IMPIZrId1Jz+cVFXKeSDwhTFdwFgDNlYHXiOTD43HNrR/81tfo5DEFQkIEM1FgUaEd"
     "ULDyskjzlrFPPzCwoGLbV3XiHfrciGo0f1YS/TuDuammhBAFVyHUxz1erll56t8fFxP0i8sfoAscsL/K2mZ1jHtg"
     "mC2yUMzPJGZcs8QlmCcwuniuvD+kHyuPWuQVgtFU67uJm8zdMc8aAMDrpPvKeenKLSxrzvypF7UXOr1ytLjomQGc"
     "ZxddI0YuDTM2yJJhxzQIih26yM2roxnJjH0wDJisV1qhTbkF5CGJ8tS4HNxh9uh4rYjKPiFwNnqkLpB9P8TwdvMD"
     "355kPkEVLl3PXQXWFIq0BWY3rxim++BbJMqK9xmHxha0/hgmSYO2s5sbo+MhiRWvIKGADc6FYh7Ercl2/0hJSTWQ"
     "Jz6eXVB8OyWw28zdaWkDQPnn0xUfv0+jvYBCcHKwOqK9XkpQNvF+a4gG+zriA7oRLSkGoO9t9isSlFXDuA4J2E0j"
     "wYI8xZ/rGZyEvuNkh/8hqbqqFWKUF64HXTWA16A3g+GLvFVNRM74PtK08WZ3lQpqsJs+BRxuP7yfY4p8vFNUWN4L"
     "irgst8b3OEWKTrcFEQLy6yjEa/1t82P/2VanxMnqF6MlQ/YzspYxBHFjAE1keLsC0fBiHvdSt63iDScL/bCfWegI"
     "lTRbyaNjqi6tCn8YHoDO8vEK3CLM4yOZae1IxP5eS+W0UYwdkgHNiJjcmI+NaipfPFiSW5fcxO2YJt6kH1vsNhdg"
     "aBUkhDHGcOVBkCSWyihkgEGJXPbU66GCjc1wjAd3t31q0tOgReRHs0GsTKF4yAIeFwBoFwycefZP7fFAKktujgT5"
     "koGrpEXw6bKJETAQvlRZ3mEyKzfNyrA2GEnAkLq6IZAKf65BAKuaT86YxyFs1fiAPprG09XEHZFbTlfMPVg174mz"
     "Jq2YHIEcygf1yIV+eDcm3Yu21b4dHPk6CIDmJX0q57xA+JGfTrqR5plOjfWoZJgVjOP/w04ia+VXSmEiwbQAWHng"
     "lEpRdjz2mpjsqTKOd6jy5xFfltvXwIYrD1jSqZOUnXQEHokT3SYeythzCEEiDSA9UuXox45ICTC4yRRX4x4yLKnB"
     "zGLNPEoX7A+LaWW4ObJye59HWrC9NY7+rNLWng2lux/a89Gr9KRez6bvVPcX9s/pQgOeFOHNx7GkdvxvJV/QIX6t"
     "J+az7c0uMhSDwY3a+ifH4pEKfYJr8+wZmoBjbJp5Rwm3vYIQzrFnZtPPUKAlcln7uC2L8+kmFNKdWRZpTM71Z2iT"
     "nzbz1hvWm7xLVo4KvpH0u8ftdtLIE3epa3/qp5IWoAwwSlwvYlDVIfB+piIwYOzZkk5IZG9A6BfIXUz3jXuYCg==",
     "ZOf1lIlybD/+2sy8qGyxZehPqURW+YvDBUuX6pp4LBsFoJWYKEUll+chYPpNfIa+ZB8="},
};

// The messages were sealed with exactly these characters. They go into the key schedule, so
// changing one makes both messages impossible to open.
constexpr std::string_view info = "vayl dex http test secret headers v1";

// Takes valid base64 only, as the result is dereferenced without a check.
std::vector<std::uint8_t> bytes(std::string_view base64) { return *text::from_base64(base64); }

class ReceiverTest : public testing::Test {
 protected:
  static XWingKey make_key() {
    std::array<std::uint8_t, 32> seed;
    // The last byte is 7 * 31 + 1 = 218, so nothing wraps. Another seed would be another key, and
    // the messages above would not open.
    for (std::size_t i = 0; i < 32; ++i) seed[i] = static_cast<std::uint8_t>(7 * i + 1);
    return XWingKey(seed);
  }

  // Gives either the plain text or the name of the error, so that a test can compare both outcomes
  // with one string.
  std::string open_with(const XWingKey& key, std::string_view label = info) const {
    auto plain = open(key, label,
                      {.encapsulated_key = encapsulated_key_,
                       .cipher_text = cipher_text_,
                       .aad = text::bytes_of(aad_)});
    if (!plain) return std::string(to_text(plain.error()));
    return std::string(text::characters_of(plain->reveal()));
  }

  // Each test gets a new fixture, so what one test does to these members does not reach another.
  XWingKey key_ = make_key();
  std::vector<std::uint8_t> encapsulated_key_ = bytes(messages[0].encapsulated_key);
  std::vector<std::uint8_t> cipher_text_ = bytes(messages[0].cipher_text);
  // The additional data that both messages were sealed with. It is not encrypted, but the tag
  // covers it.
  std::string aad_ = "test 7";
};

TEST_F(ReceiverTest, OpensWhatOthersHaveSealed) {
  // Both messages share key, info and additional data, and differ in encapsulated key and cipher
  // text.
  for (const Message& message : messages) {
    encapsulated_key_ = bytes(message.encapsulated_key);
    cipher_text_ = bytes(message.cipher_text);
    EXPECT_EQ(open_with(key_), R"({"headers":{"x-api-key":"s3cret"}})");
  }
}

TEST_F(ReceiverTest, RefusesWhatWasNotSealedForIt) {
  // A fresh key decapsulates to some other secret without an error, so the refusal comes from the
  // tag.
  EXPECT_EQ(open_with(XWingKey::generate()), "OpenError");
  EXPECT_EQ(open_with(key_, "another label"), "OpenError");
  aad_ = "test 8";
  EXPECT_EQ(open_with(key_), "OpenError");
  // Put back before going on; otherwise the cases below would fail because of the additional data
  // and prove nothing about their own change.
  aad_ = "test 7";
  for (auto* part : {&encapsulated_key_, &cipher_text_}) {
    // One bit is flipped at either end and flipped back afterwards, so a case differs from the
    // good message in a single bit. The last byte of the cipher text belongs to the tag, the first
    // to the encrypted message.
    for (std::size_t at : {std::size_t{0}, part->size() - 1}) {
      (*part)[at] ^= 1;
      EXPECT_EQ(open_with(key_), "OpenError");
      (*part)[at] ^= 1;
    }
  }
  // One byte less than a tag, which is refused before any decryption.
  cipher_text_.resize(15);
  EXPECT_EQ(open_with(key_), "OpenError");
  // The cipher text is still too short here, so the answer also shows that the size of the
  // encapsulated key is checked first.
  encapsulated_key_.push_back(0);
  EXPECT_EQ(open_with(key_), "EncapsulatedKeySize");
}

// Takes the hash by reference and ends it: adding to it afterwards throws.
std::string digest(Keccak& hash) {
  std::array<std::uint8_t, 32> result;
  hash.take(result);
  return text::to_hex(result);
}

// The two digests below come from other implementations that went through the same inputs.

TEST(XWingKey, AgreesWithOthersOnManyKeysAndWrongCiphertexts) {
  Keccak all = Keccak::sha3_256();
  for (std::uint8_t i = 0; i < 50; ++i) {
    std::array<std::uint8_t, 32> seed;
    std::array<std::uint8_t, XWingKey::ciphertext_size> ciphertext;
    // One stream supplies both the seed and the ciphertext, in this order. The second take goes on
    // where the first ended, so swapping them would change all the inputs.
    Keccak stream = Keccak::shake256();
    stream.add(std::array{i}).take(seed);
    stream.take(ciphertext);
    XWingKey key(seed);
    // The ciphertexts are random bytes that nobody made for these keys, so this covers the secret
    // given for a wrong ciphertext. The expected digest depends on the order too: public key
    // first, then secret.
    all.add(key.public_key()).add(key.decapsulate(ciphertext).reveal());
  }
  EXPECT_EQ(digest(all), "f62bcd1e93bab5b464470a2b69ca660ee838129628a6dd4f48bb03729c9a522f");
}

TEST(Keccak, HashesMessagesOfEachLength) {
  const struct {
    // A function rather than a hash, because each message needs a new one: a hash that was taken
    // from accepts no more input.
    Keccak (*make)();
    std::size_t size;  // 0: that of the message
    const char* digest;
  } cases[] = {
      {Keccak::sha3_256, 32, "4512e14ff26d88314fd6c04add4462c7adc03c24f6fa211cd8fcd2d80208e215"},
      {Keccak::sha3_512, 64, "43fae502636e0cf63678fc77a09804e149aa4cc0f7bec2fd079be7ae1dd8bb36"},
      {Keccak::shake128, 0, "25b901ccece4f41a6128c97c63b228f5967838b3a991c766caa04f2715fca406"},
      {Keccak::shake256, 0, "1c9756bfbdf87eb918e7c2f3aa341551b6f675dd353b0fa17af8df4672f45cb8"},
  };
  std::vector<std::uint8_t> message(400);
  // The values wrap after 255, so byte 256 is 0 again and the last one, byte 399, is 143.
  std::iota(message.begin(), message.end(), std::uint8_t{0});
  for (const auto& test : cases) {
    Keccak all = Keccak::sha3_256();
    // Lengths 0 to 399 pass at least two block ends for each rate, the largest being 168. They
    // include the lengths one byte short of a block, such as 135 for a rate of 136, where both
    // padding marks share a byte.
    for (std::size_t length = 0; length < message.size(); ++length) {
      // For SHAKE the output is as long as the message, so length 0 takes nothing and the longer
      // ones read on across several blocks.
      std::vector<std::uint8_t> result(test.size ? test.size : length);
      test.make().add(std::span(message).first(length)).take(result);
      // The outputs are added in order of length, which the expected digest relies on.
      all.add(result);
    }
    EXPECT_EQ(digest(all), test.digest);
  }
}

}  // namespace
}  // namespace hpke

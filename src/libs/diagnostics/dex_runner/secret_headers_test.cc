/*
 * Checks the opening of sealed headers against texts made by another implementation, the wording
 * of each failure, and the request that carries the public key. The first two groups call
 * DexHttpSecrets directly, with a fixed key where stored texts must be opened and a generated one
 * where opening is meant to fail. The last test plays the service through a fake API and fails
 * every call, so it covers the request and the error but not a successful exchange.
 */
#include "dex_runner/secret_headers.h"

#include <gmock/gmock.h>

#include "api_client/testing.h"
#include "api_dex/dex_test_requests.h"
#include "async/spawn.h"
#include "async/testing.h"
#include "events/capture.h"
#include "text/base64.h"

namespace dex_runner {
namespace {

// Any id will do: it is not part of what was sealed and is only seen in the log line and the
// request.
const uuid::Uuid test_id = uuid::Uuid::random();

// Another implementation has sealed these for the key whose seed is zeros.
const dex::DexTestEncryptedHeadersResponse sealed_headers = {
    "WYificOk0knF1csTToxr0YOSECDRJCN6XhGfsiyTIZQP0iLleOkTnGxYTm8p47r+2MObgjI1VuiVJgA1Rn14veXO"
    "OH/+z4Xx1Bl2eBdnxOSKxJFJuMMnwhmZU5ImCDke6qXdWkaXxsEHklbeTXE0vrrlTUmN770L8FnlVOLjAspt1MwP"
    "VPydKrzq3XpmPMEOGlQ7cBLwRn3HgritXmHxK+UWMM6LzXEgoi6orXjzkn9AfoiK0zNk7tRcMoLqYkno61NnXGo/"
    "czAlcHSxxXxb1e6COm34yXGN6xIZdKhSpeV1drTMIf7EEgmA8LpsdGta9Rje06LhCepWjMTXEQUBMU7EPyUhWIlf"
    "VotHnsFv45nBrwrfM0kRDxzKFrtLhoYsthr7N+W02tXG/2ZpYPUGpQ/cFudaN0gSyODq46vbxfc/5AOo2MPp5tQb"
    "LMXQMWPc/cbUYiR6gQBfUxXsUYctURlfnXLt/F5c0KWex0v88HxGPn0/nh6DhdUivDknVYrmMPj7mwAzL0J6zPBX"
    "l1Gy+QuTzyf9ljcMi/Jjkc/Wblo95y1mhAZ1xzEo2/Y2j180V40tBd06Nulw+a9ks00iWtdVuKvI3E9bQ+dSdrTq"
    "glSPbh/uzGJN8tm5FrYv6HLQCP3O+Qm9bLCB/Su3gHYrvueUmRoeTEohkZrIgBuZLCG19ryzeicpL7yWSkOaqAHL"
    "1q5RpWoABHphtHSvogoz6y1+MGALcvNOvB6PMHULkB4IaVCXwegwlZTrz/lHI1pYTe2iDpQwXLkQ8vWSOSSsFOxW"
    "7im8zCeS07/8/X4fGdNeAlnsv24YyEqyQn3uNAImn89C6JMYXn5FprB1xoRAr+tZruOLYXFx2bNdqpSX8jTqk5OD"
    "afby8lLqNWE+NQpKTbdBMQNOF9swot07rZvJAWU6bnow5MsBpgMZvyFYBuVrYYnCXctiPG17rvQeM1sv7u1vfIOc"
    "9p/gWxi9fqjJJxvq+ZYffwZ6TnLIXvSu5sSyAuT5JtWKAKZ5kD6bkzJgqfnnNj8j6xUHgpU6KP0yZogrLI2kYRYS"
    "HiW8W1LC6n6Vrnsqm1atyj4695las02KunisRtUtyu+7hKaD59BCMM+iW+uCPIKxNHocrWS4/SmtkmGpTRz9iE78"
    "XSU6QVmRMNG/4ggK2nj7+iKfdlfVyxHAbGq59XulokgxZrWGJcyTdpQX7zjZhP92XpvmkU5kACCtZ29qgzJLzApn"
    "hXDq9QGgksBv08REYosbrCgXGc9fWiJ9PeMzrkcV4skX2el3i6P5aM1ZB4XikcIuxHG2YOvLy6emT7PzH3NpREj/"
    "1HUOCXtv/IXQyOuIBHY4voWKTuiKc/z8C0vzq0fcOXldB1NiLEU7Ed+8GdAWw62pkKUbNL2muOjy+oLVfpzJQM/T"
    "pqt6o9a9s6+FRPOx415N15zK+pgTUvefZYjg/ZzVvasyA4gQ81F2fpiixactTSbNOb3fJPnbSsBsl8omZJzGYQ==",
    "CpIg89FpBV+ZsjSlA0eKrx1jUEQHFUIPZCrhGiZCOFv9+hqDyWJh12ZqR7QxAL4yu6Ht2LWeLFME4Z3YDBdFUXQg",
    "YWFk",
};
// Sealed for the same key as the texts above, but it contains the service's list of errors in
// place of headers.
const dex::DexTestEncryptedHeadersResponse sealed_errors = {
    "wVRyNJiucgaRnhF3TPq4fYMRZ3wCOLBTzFAgMnQL2uYRpXHCRssfqGbVO3Ajw4A322lKu7Fe89DdZvcWmswt/Mcl"
    "u9++eb79uEDMnJBe8XqbCxheCay6FoNesGp3J/iUmEXYik4WJWY/p4s5q/2R5EXXdWSxV4XYVE/IMSoqG0dIpkdo"
    "XVhGonnOZDySS2PlAMG3dvJ4A8/JcG6WIMbdB69SEBvfag5U7uxqYKsLYg2FtIUtKj71bFD2D+fDGziIPwR4P/2E"
    "sccWT7EsNZWi+gWaYJ/0UL/H1uHfpaNkwigzjfLzHs4TrkSjOpTfM7jV0GEMRrg6TYFYTTiWL+E7t6leoRng3rPs"
    "b/SwVMqxY0F3cuz+n9beMwVI7brCjH4KMyDIZlB9MIUv2uutORG4p0yVjUKq6TDr3uFXbh8TRFc7tfOyIYo78l5Z"
    "2gue5fRQD+UWpVeNozmUSop1AuxASRXfzvkv9l2rbSSjlLB5t4xKcUdyj/0cVCZJhVc4o0mNvucmTKjbZAmULN/q"
    "yhIRCwlNDJ0CuijgKl9t5uc5q6sOMi2L4XXjcLWukr1RnHB8gaLaUik64o4mGGw49+c0/K+ccPrck7rNQuYMp3h8"
    "TGNxtH2e6SVCP/GF1KGh97d7QmrisNAltqBNp+p/KqDk/tc/FRheZoSXSNbCtqTTpzM5aZEA0oijaWXzf9TOXu5v"
    "stnO0CJEmfmwcbXl7vUokR7VDzPmQDrgpVW4v+x4GngxwBvqFurwMdDSaEB60rLzZZKLN6zTkzWm+28QhmUIlBdZ"
    "onCmW74Tnh68ENhQ6nAm5Wk888Eyt06n8XFOW4mgDUbmvaVJecTzk3N/Cttoft13XtFIKqSiONtWoz7N/oazt7DY"
    "fHg+PfEqluX47QuXzru2uK+ZnRJOARcyhyNOnWRY5bshsT9fSSF5WfRJkI6bzxT1YmkYRu5rvjfA1Nbo+TXXeEAZ"
    "9vX8qW7Y+2pe2YAEXyinyjYBSA9IKvfcmJjPLdtXDstbNxeRy2AxM7qzcCkLNADH2s11BCZPEBaGwP6hAOYo4urv"
    "ve0MlAdrSP6FmGUM5Cltpoke6xw3549f1lm/38PLNmHfl43L3ZKX46tAlhyJ67IsZ42ds/s2hFWkg0+Ozt/umdBC"
    "dkxuqA4ndWrtjJojPaH6TmkGYPvxAA7yr7EykPgWxSevvGzKZgWyPDYHjyKSnH+3Z5bQPE0CuwM5qrgHJSpMedGx"
    "GdWO7Iqo9foG09RdzDAV2SdfDX60yIj8l8YnXlpPsty3RK1Anoio1F8sAiBwJ0oI89n9kxKoiGZv1Q5y1AGf31Z1"
    "EZkTKTGNKtdBMGdIcbWKE3ak0dmfAeCt85wZPOnu38zpQq7v2vtuYlx9AfDEZK2ymQX+jri+R/EDzoiWdZFjU+dX"
    "8gUNeuCxcBjYDYUiG8evpOqMmcceyOY1DYnrMhxjJSb1h2wfe8obsIsfNcHWmHKzt90zDdHl7KZ6OZvLSkAeOQ==",
    "muk+KPqeGkSq9Mde4RAkYZ+pWaUOJkIfjwdCgoNMQM3eW7nkuFeKGZfv3NZ7RACu679q",
    "YWFk",
};

TEST(DexHttpSecrets, OpensWhatTheServiceHasSealed) {
  // A fixed seed yields the same key pair in every run, without which the stored texts could not
  // be opened.
  DexHttpSecrets secrets{hpke::XWingKey(std::array<std::uint8_t, 32>{})};
  auto headers = secrets.get_secret_headers(sealed_headers, test_id);
  ASSERT_TRUE(headers) << headers.error().to_text();
  // One name with two values, in their order, shows that repeated headers survive the parsing.
  EXPECT_EQ(record::to_json(*headers), R"({"x-key":["one","two"]})");

  // Created just before the call whose line it has to catch.
  events::Capture log;
  // The returned error joins the texts as they are, while the log line below has each one quoted
  // and its inner quotes escaped.
  EXPECT_EQ(secrets.get_secret_headers(sealed_errors, test_id).error().to_text(),
            "DEX headers endpoint returned errors: no test, no \"key\"");
  EXPECT_THAT(log.lines(), testing::ElementsAre(
                               testing::EndsWith("returned errors for test " + test_id.to_text() +
                                                 R"(: ["no test", "no \"key\""])")));
}

TEST(DexHttpSecrets, NamesTheTextThatIsNoSealedOne) {
  DexHttpSecrets secrets;
  auto failure = [&](dex::DexTestEncryptedHeadersResponse answer) {
    return secrets.get_secret_headers(answer, test_id).error().to_text();
  };
  // 1120 bytes is the length of an X-Wing encapsulated key: 1088 for ML-KEM-768 and 32 for X25519.
  // It gets past the size check, so the failure comes from the opening itself.
  std::string key = text::to_base64(std::vector<std::uint8_t>(1120));
  // "YQ" lacks its padding and is rejected, whereas "YQ==" decodes to a single byte. Each of the
  // three cases spoils one field and leaves the others decodable, so the message must name the
  // right one.
  EXPECT_TRUE(failure({"YQ", "YQ==", "YQ=="}).starts_with("Failed to decode encapsulated_key: "));
  EXPECT_TRUE(failure({"YQ==", "YQ", "YQ=="}).starts_with("Failed to decode ciphertext: "));
  EXPECT_TRUE(failure({"YQ==", "YQ==", "YQ"}).starts_with("Failed to decode aad: "));
  // All fields decode here, but a key of one byte has the wrong size, which is reported before any
  // decryption.
  EXPECT_EQ(failure({"YQ==", "YQ==", ""}),
            "Failed to deserialize encapsulated key: EncapsulatedKeySize");
  EXPECT_EQ(failure({key, "YQ==", ""}), "Failed to decrypt: OpenError");
}

// Each round starts a fetch, inspects the request it sent and then fails the call, so that the
// fetch can end.
ASYNC_TEST(FetchSecretHeaders, HandsOverANewKeyEachTime) {
  bus::TestBus bus;
  api_client::FakeApi api(bus);
  bus.start();
  std::string last_key;
  for (int i = 0; i < 2; ++i) {
    // Spawned rather than awaited, because the fetch cannot finish until this test has answered
    // its call.
    auto exchange = async::spawn("exchange", fetch_secret_headers({}, test_id));
    auto call = co_await api.next();
    auto request = call.request.as<api_dex::DexHttpTestSecretHeadersRequest>();
    EXPECT_EQ(request->headers.at("X-VAYL-Api-Key-Type"), "2");
    std::string key = request->headers.at("X-VAYL-Api-Public-Key");
    // An X-Wing public key has 1184 + 32 = 1216 bytes. Base64 writes each started group of three
    // as four characters, so 406 groups give 1624.
    EXPECT_EQ(key.size(), 1624u);
    // Means something from the second round on; in the first there is no earlier key to compare
    // with.
    EXPECT_NE(key, last_key);
    last_key = key;
    call.fail(api_request::ChannelClosed());
    auto result = co_await exchange.wait();
    // The task itself ends normally, hence value(); the failure is in the result that it returned.
    EXPECT_EQ(result.value().error().message(), "Failed to fetch secret headers");
  }
}

}  // namespace
}  // namespace dex_runner

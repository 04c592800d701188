#include "dns_proxy/answers.h"

#include <gmock/gmock.h>

#include "dns_testing/servers.h"

namespace dns_proxy {
namespace {

using dns::Edns;
using dns::Message;
using dns::Record;
using dns::ResponseCode;
using dns_resolver::NetError;
using dns_testing::name;
using testing::ElementsAre;
using enum dns::RecordType;

const Record address = Record::of_address(name("b."), 1, {192, 0, 2, 1});
const Record alias = Record::of_target(name("a."), CNAME, 1, name("b."));
const Record server = Record::of_target(name("b."), NS, 1, name("ns."));
const Record note = Record::of_texts(name("b."), 1, {"note"});
const Record soa = Record::of_soa(name("b."), 1, {});

Message request(std::optional<Edns> edns = Edns{.max_payload = 700, .options = {{10, "cookie"}}}) {
  Message request = Message::query({name("A."), A});
  request.header.id = 7;
  request.edns = std::move(edns);
  return request;
}

TEST(Answers, ALookupIsSortedIntoTheSections) {
  Message response = response_from_success(
      request(), {{name("a."), A}, {alias, note, soa, address}, {server}, {soa, address}});
  EXPECT_THAT(response.answers, ElementsAre(alias, address));
  EXPECT_THAT(response.authorities, ElementsAre(soa));
  EXPECT_THAT(response.additionals, ElementsAre(note, address));
  EXPECT_EQ(response.edns, request().edns);
  EXPECT_EQ(response.questions.at(0).name.to_text(), "A.");

  EXPECT_THAT(response_from_success(request(), {{name("b."), ANY}, {note, address}}).answers,
              ElementsAre(note, address));
}

TEST(Answers, ARelayedOneHasTheClientsHeaderAndTheUpstreamsRecords) {
  Message upstream;
  upstream.header = {.id = 99, .authoritative = true, .code = ResponseCode::NxDomain};
  upstream.authorities = {soa, server};
  upstream.additionals = {address, {name("key."), TSIG, dns::RecordClass::IN, 0, "signature"}};

  Message response = response_from_dns_response(request(), upstream);
  EXPECT_EQ(response.header, (dns::Header{.id = 7,
                                          .is_response = true,
                                          .authoritative = true,
                                          .recursion_desired = true,
                                          .code = ResponseCode::NxDomain}));
  EXPECT_THAT(response.authorities, ElementsAre(server, soa));
  EXPECT_THAT(response.additionals, ElementsAre(address));
  EXPECT_EQ(response.edns, request().edns);

  upstream.edns = Edns{.dnssec_ok = true, .options = {}};
  EXPECT_EQ(response_from_dns_response(request(), upstream).edns, Edns());
}

TEST(Answers, AuthenticOnlyForClientsThatAskAndDoNotCheckThemselves) {
  for (int bits = 0; bits < 16; ++bits) {
    bool authentic = bits & 1, wants_ad = bits & 2, wants_dnssec = bits & 4, checks = bits & 8;
    Message asked = request();
    asked.header.authentic_data = wants_ad;
    asked.edns->dnssec_ok = wants_dnssec;
    asked.header.checking_disabled = checks;
    Message upstream;
    upstream.header.authentic_data = authentic;
    dns_resolver::NoRecords negative{{}, ResponseCode::NxDomain, {}, authentic};

    bool expected = bits == 3 || bits == 5 || bits == 7;
    EXPECT_EQ(response_from_dns_response(asked, upstream).header.authentic_data, expected) << bits;
    EXPECT_EQ(response_from_failure(asked, negative).header.authentic_data, expected) << bits;
  }
}

TEST(Answers, EachFailureHasItsCodeAndExplanation) {
  using enum NetError::Kind;
  using enum ResponseCode;
  for (const auto& [error, code, info, text] :
       std::initializer_list<std::tuple<NetError, ResponseCode, char, std::string>>{
           {busy, ServFail, 14, "Resolver resource busy"},
           {{fixed_message, "Refused"}, Refused, 15, "Refused"},
           {{message, "Refused"}, ServFail, 0, "Refused"},
           {no_connections, ServFail, 23, "No connections"},
           {protocol, ServFail, 21, "Unsupported query"},
           {timeout, ServFail, 22, "Upstream request timed out"},
           {{tls, "bad certificate"}, ServFail, 23, "bad certificate"},
           {NotImp, NotImp, 0, ""},
           {dns_resolver::NoRecords{{}, NoError, {server, soa}}, NoError, 0, ""}}) {
    Message response = response_from_failure(request(), error);
    auto options = request().edns->options;
    if (!text.empty()) options.push_back({15, std::string{'\0', info} + text});
    EXPECT_EQ(response.header.code, code) << text;
    EXPECT_EQ(response.edns->options, options) << text;
    EXPECT_EQ(response.authorities, error.no_records() ? std::vector{soa} : std::vector<Record>());
    EXPECT_FALSE(response_from_failure(request(std::nullopt), error).edns);
  }
}

}  // namespace
}  // namespace dns_proxy

/*
 * Describes how definitions of experience tests are read from and written to records, hashes them,
 * and makes copies without secrets. Targets pass through uri_with_trim, both on reading and after
 * redaction. Test data that cannot be read goes to leave_out and becomes an UnknownTest, so the
 * definition around it survives. The hash visits the alternative that the data holds and mixes in
 * its fields.
 */
#include "dex/dex_test_definition.h"

#include "events/log.h"
#include "json/value.h"
#include "record/describe.h"
#include "text/trim.h"
#include "url/passwords.h"

namespace dex {
namespace {

std::string uri_text(const http::Uri& uri) { return uri.to_text(); }

bool has_scheme(std::string_view uri) {
  const std::size_t end = uri.find("://");
  return end != uri.npos && uri.find_first_of("/?#") > end;
}

std::expected<http::Uri, http::SyntaxError> uri_with_trim(const std::string& text) {
  auto uri = http::Uri::from_text(text::trim(text));
  // Administrators also write "site.example/page".
  if (uri == std::unexpected(http::SyntaxError::uri_format) && !has_scheme(text)) {
    uri = http::Uri::from_text("https://" + std::string(text::trim(text)));
    if (uri) uri = uri->without_scheme();
  }
  return uri;
}

// Administrators type targets, methods and headers by hand, and one that does not read must not
// cost their devices the whole registration.
DexTestDefData leave_out(json::Value unreadable) {
  // Reads the value once more, only to learn the error for the log.
  const auto read = record::from_value<DexTestDefData>(unreadable);
  LOG_WARN("Leaving out an experience test that cannot be read")
      .with("err", read ? "" : read.error().message);
  return UnknownTest();
}

class Hash {
 public:
  template <class T>
  Hash& add(const T& value) {
    // The multiplication makes the order count, so equal values in swapped fields generally give
    // different sums.
    sum_ = sum_ * 31 + std::hash<T>()(value);
    return *this;
  }
  void add(const TracerouteTest& test) { add(test.host.reveal()); }
  void add(const HttpTest& test) {
    add(test.method.to_text()).add(test.host);
    add(test.include_response_body).add(test.include_response_headers);
    add(test.follow_redirects).add(test.allow_untrusted_certs).add(test.fetch_headers);
    add(test.headers ? test.headers->headers.hash() : 1);
    // A missing body hashes like an empty one. Equality still tells them apart, and equal
    // definitions still hash alike.
    add(test.request_body ? test.request_body->reveal() : "");
  }
  void add(const UnknownTest&) {}

  std::size_t sum() const { return sum_; }

 private:
  std::size_t sum_ = 0;
};

}  // namespace

DESCRIBE_RECORD(TracerouteTest) { record.field("host", host); }

DESCRIBE_RECORD(HttpTest) {
  record.field("method", method);
  record.field("host", host).as(uri_text, uri_with_trim);
  record.field("include_response_body", include_response_body).or_default();
  record.field("include_response_headers", include_response_headers).or_default();
  record.field("follow_redirects", follow_redirects).or_default();
  record.field("allow_untrusted_certs", allow_untrusted_certs).or_default();
  record.field("fetch_headers", fetch_headers).or_default();
  record.field("headers", headers).omit_unset();
  record.field("request_body", request_body).omit_unset();
}

DESCRIBE_UNION(DexTestDefData) {
  choice.tagged_by("kind");
  choice.refuse_numbers();
  choice.variant<TracerouteTest>("traceroute").named("Traceroute");
  choice.variant<HttpTest>("http").named("Http");
  // Takes every other kind and keeps neither its name nor its fields: {"kind":"dns","host":5} is
  // written back as {"kind":"Unknown"}.
  choice.variant<UnknownTest>("Unknown").named("Unknown").or_any_other();
}

DESCRIBE_RECORD(DexTestDefinition) {
  record.field("test_id", test_id);
  record.field("name", name).or_default();
  record.field("interval", interval);
  record.field("enabled", enabled).or_default();
  record.field("data", data).or_from(leave_out);
  record.field("updated", updated);
  record.field("created", created);
}

DexTestDefData DexTestDefData::redacted() const {
  DexTestDefData copy = *this;
  if (auto* test = std::get_if<HttpTest>(&copy)) {
    // Read back in the same way as a definition, so a target without a scheme stays without one.
    // If the shortened text does not parse, an empty URI takes its place rather than the full one.
    test->host = uri_with_trim(url::without_secrets(test->host.to_text())).value_or(http::Uri());
    if (test->headers) test->headers->headers = test->headers->headers.with_names_only();
    // An unset body stays unset, so clients still see whether there is one.
    if (test->request_body) test->request_body = secret::Text("REDACTED");
  }
  return copy;
}

DexTestDefinition DexTestDefinition::redacted() const {
  DexTestDefinition copy = *this;
  copy.data = data.redacted();
  return copy;
}

}  // namespace dex

std::size_t std::hash<dex::DexTestDefinition>::operator()(
    const dex::DexTestDefinition& definition) const noexcept {
  dex::Hash hash;
  hash.add(definition.test_id).add(definition.name.reveal()).add(definition.interval);
  // The index tells the alternatives apart, which matters for UnknownTest as it adds nothing
  // itself.
  hash.add(definition.enabled).add(definition.data.index());
  std::visit([&](const auto& test) { hash.add(test); }, definition.data);
  hash.add(definition.updated.time().time_since_epoch().count());
  hash.add(definition.created.time().time_since_epoch().count());
  return hash.sum();
}

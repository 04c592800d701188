#include "dns_proxy/outcome.h"

#include "dns_proxy/answers.h"

namespace dns_proxy {

async::Task<FallbackOutcome> resolve_with_raw_fallback(const dns_resolver::Resolver* resolver,
                                                       const dns::Message* request,
                                                       dns_log::DnsResolverOrigin origin) {
  using enum dns_log::DnsResolverPath;
  const dns::Question& question = request->questions.front();
  if (!DnssecFlags(*request).any()) {
    auto result = co_await resolver->lookup(question.name.lower_cased(), question.type);
    co_return FallbackOutcome{std::move(origin), Lookup, std::move(result)};
  }

  auto response = co_await resolver->servers().send(*request);
  if (!response) {
    const auto* negative = response.error().no_records();
    if (!negative)
      co_return FallbackOutcome{std::move(origin), Raw, std::unexpected(response.error())};
    response = response_from_no_records(*negative);
  }
  auto lookup = lookup_from_raw_response(question, *response);
  co_return FallbackOutcome{std::move(origin), Raw, std::move(lookup), *std::move(response)};
}

}  // namespace dns_proxy

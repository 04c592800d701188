#include "dex_runner/collect_http.h"

#include "async/blocking.h"
#include "dex_runner/http_chain.h"
#include "dex_runner/tunneled.h"
#include "events/log.h"
#include "qz_ntp_client/clock.h"
#include "tls_utilities/tls.h"
#include "tls_utilities/unsafe_config.h"

namespace dex_runner {

async::Task<HttpTestResult> run_http_get_test(CollectHttpParams params) {
  // Read anew for each test: administrators add certificates while the daemon runs.
  auto config = co_await async::blocking(
      [untrusted = params.allow_untrusted_certs]() -> error::Result<tls::ClientConfig> {
        if (untrusted) return tls_utilities::no_client_or_fips_validation_config();
        return tls_utilities::platform_client_config();
      });

  api_dex::HttpGet test{.request = {.url = params.url.to_text(), .method = params.method.to_text()},
                        .time_start = qz_ntp_client::utc_now()};
  HttpChain chain(std::move(params), std::move(config));
  auto answer = co_await chain.run();
  test.time_end = qz_ntp_client::utc_now();
  if (answer) {
    test.request.client_ip = answer->client_ip;
    test.response = *std::move(answer);
  } else {
    LOG_WARN_TO("dex", "Collect HTTP test failed").with("err", answer.error());
    test.response = api_dex::HttpGetError{answer.error().to_text()};
  }
  bool tunneled = co_await dex_test_ip_was_tunneled(chain.first_server());
  co_return HttpTestResult{.test = std::move(test), .tunneled = tunneled};
}

}  // namespace dex_runner

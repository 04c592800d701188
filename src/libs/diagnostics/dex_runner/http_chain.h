#pragma once

#include "async/time.h"
#include "dex_runner/collect_http.h"
#include "error/error.h"
#include "http/message.h"
#include "tls/client_config.h"

namespace dex_runner {

// The requests of one HTTP test: the first one and those that follow its redirects, each on a
// connection of its own.
class HttpChain {
 public:
  // `config` holds the error if the computer's certificates could not be read.
  HttpChain(CollectHttpParams params, error::Result<tls::ClientConfig> config)
      : params_(std::move(params)), config_(std::move(config)) {}

  async::Task<error::Result<api_dex::HttpGetAnswer>> run();

  // The server of the first request, once its name was resolved.
  const std::optional<ip::Address>& first_server() const { return first_server_; }

 private:
  async::Task<error::Result<http::HeaderMap>> request();
  async::Task<error::Result<http::Response>> ask(std::unique_ptr<async::ByteStream> stream);
  async::Task<error::Result<std::unique_ptr<async::ByteStream>>> secure(
      std::unique_ptr<async::ByteStream> stream) const;
  async::Task<error::Result<>> read(http::Body body);

  bool is_encrypted() const { return url_.scheme() != "http"; }
  bool is_at_first_origin() const;
  error::Result<http::Request> make_request() const;
  error::Result<> redirect(const http::HeaderMap& headers);
  api_dex::ElapsedMillis elapsed() const { return api_dex::ElapsedMillis::since(start_); }

  const CollectHttpParams params_;
  const error::Result<tls::ClientConfig> config_;
  const async::Instant start_ = async::now();
  http::Uri first_url_;  // with its scheme
  http::Uri url_;        // of the current request
  int redirects_ = 0;
  std::optional<api_dex::ElapsedMillis> redirect_start_, redirect_end_;
  std::optional<ip::Address> first_server_, last_server_;
  api_dex::HttpGetAnswer answer_;  // to the current request, as far as it has come
};

}  // namespace dex_runner

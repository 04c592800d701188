/*
 * Makes one attempt to fetch a package over HTTPS, and sorts what goes wrong into errors worth
 * another attempt and errors that are not. download_package() empties the folder, checks the
 * version, sends the request, takes signature and file name from the headers, tells the caller the
 * path, and only then streams the body to disk. The verdict that permanent() or transient() gives
 * where a step fails reaches the caller unchanged through CO_TRY. Nothing is retried here, and the
 * signature is passed on unchecked.
 */
#include "vayl_updater/package_download.h"

#include <algorithm>
#include <cctype>

#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "http_client/client.h"
#include "platform/socket_options.h"
#include "product/service_addresses.h"
#include "product/version.h"
#include "text/trim.h"
#include "tls_utilities/tls.h"

namespace vayl_updater {

using namespace std::chrono_literals;
using async::Task;
template <class T = void>
using Result = std::expected<T, DownloadError>;

namespace {

constexpr auto connect_timeout = 30s;
constexpr auto request_timeout = 600s;
// This is 500 * 1'048'576 bytes, or 500 MiB. A package of just that size still passes, one byte
// more does not.
constexpr std::uint64_t largest_package = 524'288'000;

std::unexpected<DownloadError> permanent(error::Error error) {
  return std::unexpected(DownloadError{std::move(error)});
}
std::unexpected<DownloadError> transient(error::Error error) {
  return std::unexpected(DownloadError{std::move(error), false});
}

// One component of a path or of an URL, and nothing that leads elsewhere.
bool is_plain_name(std::string_view name, std::string_view punctuation) {
  // isalnum() is undefined for negative values other than EOF, hence the unsigned char. The bound
  // keeps bytes outside ASCII from counting as letters in some locale.
  auto is_alphanumeric = [](unsigned char c) { return c < 0x80 && std::isalnum(c); };
  // At least one letter or digit is needed, so that "", "." and ".." fail although the dot is
  // allowed. Neither caller allows a slash: "1.4.0+2" passes as a version, "../1.4.0" does not.
  return std::ranges::any_of(name, is_alphanumeric) && std::ranges::all_of(name, [&](char c) {
           return is_alphanumeric(static_cast<unsigned char>(c)) || punctuation.contains(c);
         });
}

Task<Result<>> empty_folder(std::string folder) {
  auto names = co_await fs::async_::read_dir(folder);
  if (!names)
    co_return transient(error::Error(names.error()).context("failed to read package dir"));
  for (const std::string& name : *names)
    std::ignore = co_await fs::async_::remove_file_nofollow(folder + "/" + name);
  co_return {};
}

http_client::Client make_client() {
  // The hook bounds the connecting alone at 30 seconds, apart from the 600 seconds that the client
  // gets as its timeout. A redirect must stay on TLS.
  http_client::Options options{
      .tls = tls_utilities::owned_fips_client_config(),
      .redirects = {.leaves_tls = false},
      .timeout = request_timeout,
      .socket_hook = [](async::TcpSocket& socket, const ip::SocketAddress&) {
        return platform::set_tcp_connection_timeout(socket.descriptor().get(), connect_timeout);
      }};
  std::ignore = options.default_headers.set("user-agent",
                                            "vayl-updater-macos/" + std::string(product::version));
  return http_client::Client(std::move(options));
}

std::optional<std::string> text_of(const http::HeaderMap& headers, std::string_view name) {
  const auto& values = headers.values(name);
  if (values.empty()) return std::nullopt;
  auto text = values.front().text();
  return text ? std::optional<std::string>(*text) : std::nullopt;
}

// The server's name for the file, which becomes a component of a path.
std::optional<std::string> file_name(const http::HeaderMap& headers) {
  const auto disposition = text_of(headers, "content-disposition");
  std::string_view value = disposition ? *disposition : std::string_view();
  constexpr std::string_view key = "filename=";
  // From attachment; filename="Client-1.4.pkg" the quoted name is left, and then the name without
  // its quotes. A further parameter behind it leaves a semicolon in the value, which
  // is_plain_name() refuses.
  const std::size_t begin = value.find(key);
  if (begin == value.npos) return std::nullopt;
  value = value.substr(begin + key.size());
  value = value.substr(0, value.find(key));
  while (value.starts_with('"')) value.remove_prefix(1);
  while (value.ends_with('"')) value.remove_suffix(1);
  value = text::trim(value);
  return is_plain_name(value, "-_.") ? std::optional<std::string>(value) : std::nullopt;
}

// A broken stream is transient, while trouble with the disk or the size limit is permanent. A
// failed attempt can leave a partial file, which empty_folder() is there to clear at the next one.
Task<Result<>> stream_to_disk(http::Body* body, std::string path) {
  auto file = co_await fs::async_::create_file_nofollow(path);
  if (!file) co_return permanent(error::Error(file.error()).context("failed to create " + path));
  std::uint64_t size = 0;
  while (true) {
    auto chunk = co_await body->next();
    if (!chunk)
      co_return transient(error::Error(chunk.error()).context("error reading download stream"));
    if (chunk->empty()) break;
    // Counted before the chunk is written, so the file does not grow past the limit.
    size += chunk->size();
    if (size > largest_package)
      co_return permanent("download exceeds maximum size of " + std::to_string(largest_package) +
                          " bytes");
    if (auto written = file->write_all(*chunk); !written)
      co_return permanent(error::Error(written.error()).context("failed to write to disk"));
  }
  LOG_INFO("Package downloaded").with("path", path).with("bytes", size);
  co_return {};
}

}  // namespace

Task<Result<DownloadedPackage>> download_package(
    std::string version, std::string folder,
    std::function<error::Result<>(const std::string& path)> on_accepted) {
  CO_TRY(co_await empty_folder(folder));
  if (!is_plain_name(version, "-_.+")) co_return permanent("the target version is not valid");
  auto response = co_await make_client()
                      .get("https://" + std::string(product::package_download_host) +
                           "/v1/download/macos/version/" + version)
                      .send();
  if (!response)
    co_return transient(error::Error(response.error()).context("http_client failed to send"));
  // A 503 is thus worth another attempt, while a 404 is final.
  if (response->status.is_server_error())
    co_return transient("server error: " + response->status.to_text());
  if (!response->status.is_success())
    co_return permanent("download failed with status " + response->status.to_text());

  auto signature = text_of(response->headers, "x-ed-signature");
  if (!signature) co_return permanent("X-Ed-Signature header missing from download response");
  auto name = file_name(response->headers);
  if (!name) co_return permanent("could not determine filename from Content-Disposition header");
  DownloadedPackage package{folder + "/" + *name, *std::move(signature)};
  // Comes before the file is created, so a refusal ends the attempt with nothing written.
  if (auto told = on_accepted(package.path); !told) co_return permanent(told.error());
  CO_TRY(co_await stream_to_disk(&response->body, package.path));
  co_return package;
}

}  // namespace vayl_updater

#include "http_client/test_servers.h"

#include <fmt/format.h>

#include "async/time.h"
#include "fs/file.h"
#include "platform/socket_options.h"

namespace http_client {
namespace {

const ip::Address loopback(127, 0, 0, 1);

std::string counting(std::size_t size) {
  std::string text;
  for (int number = 0; text.size() < size; ++number)
    text += std::to_string(number) + std::string(250, ' ');
  return text;
}

void write_file(const std::string& path, std::string_view bytes) {
  if (!fs::create_file_nofollow(path).value().write_all(bytes))
    throw std::runtime_error("cannot write " + path);
}

}  // namespace

TestSite::TestSite() : large(counting(6 << 20)) {
  issue("server", "DNS:site.test,DNS:other.test,IP:127.0.0.1");
  issue("device", "DNS:device.test");
  write_file(file("page"), page);
  write_file(file("large"), large);
}

tls::ClientConfig TestSite::config(bool with_certificate) const {
  bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
  SSL_CTX_load_verify_locations(context.get(), certificate().c_str(), nullptr);
  if (with_certificate) {
    SSL_CTX_use_certificate_chain_file(context.get(), file("device.crt").c_str());
    SSL_CTX_use_PrivateKey_file(context.get(), file("device.key").c_str(), SSL_FILETYPE_PEM);
  }
  return tls::ClientConfig(std::move(context));
}

TestWebServer::TestWebServer() : reservation_(async::TcpSocket::open(loopback).value()) {
  if (!platform::set_option(reservation_.descriptor().get(), SOL_SOCKET, SO_REUSEADDR, 1) ||
      !reservation_.bind({loopback, 0})) {
    throw std::runtime_error("no free port");
  }
  address_ = async::local_address(reservation_.descriptor()).value();
}

async::Task<> TestWebServer::run(std::string program, std::vector<std::string> arguments) {
  child_ = async::Child::start({.program = program,
                                .arguments = std::move(arguments),
                                .error = async::Child::Stream::inherited})
               .value();
  while (!co_await async::TcpStream::connect(address_)) {
    if (co_await async::timeout(std::chrono::milliseconds(10), child_->wait()))
      throw std::runtime_error(program + " has ended");
  }
}

async::Task<TestWebServer> TestWebServer::nginx(const TestSite* site, std::string listen,
                                                std::string directives) {
  TestWebServer server;
  const std::string config = site->file(fmt::format("nginx-{}.conf", server.address_.port));
  write_file(config, fmt::format(R"(
      daemon off; master_process off; pid {0}.pid; error_log stderr crit;
      events {{}}
      http {{
        access_log off; root .;
        client_body_temp_path tmp; proxy_temp_path tmp; fastcgi_temp_path tmp;
        scgi_temp_path tmp; uwsgi_temp_path tmp;
        ssl_certificate server.crt; ssl_certificate_key server.key; ssl_client_certificate ca.crt;
        server {{ listen {1} {2}; {3} }}
      }})",
                                 config, server.address_.to_text(), listen, directives));
  std::vector<std::string> arguments = {"-e", "stderr", "-p", site->file(""), "-c", config};
  co_await server.run("/usr/sbin/nginx", std::move(arguments));
  co_return server;
}

async::Task<TestWebServer> TestWebServer::nghttpd(const TestSite* site,
                                                  std::vector<std::string> options) {
  TestWebServer server;
  options.insert(options.end(), {"--address=127.0.0.1", "--htdocs=" + site->file(""),
                                 std::to_string(server.address_.port), site->file("server.key"),
                                 site->file("server.crt")});
  co_await server.run("/usr/sbin/nghttpd", std::move(options));
  co_return server;
}

}  // namespace http_client

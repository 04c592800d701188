#include "tls/test_server.h"

#include <stdlib.h>

#include <stdexcept>

namespace tls {
namespace {

void run(const std::string& command) {
  if (std::system((command + " 2>/dev/null").c_str()) != 0)
    throw std::runtime_error("failed: " + command);
}

const std::string new_certificate = "openssl req -x509 -nodes -days 2 -newkey ";

}  // namespace

TestAuthority::TestAuthority() {
  std::string folder = std::filesystem::temp_directory_path() / "authority-XXXXXX";
  if (!mkdtemp(folder.data())) throw std::runtime_error("no temporary folder");
  folder_ = folder;
  run(new_certificate + "ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=Authority -keyout " +
      file("ca.key") + " -out " + file("ca.crt"));
}

TestAuthority::~TestAuthority() { std::filesystem::remove_all(folder_); }

void TestAuthority::issue(const std::string& name, const std::string& subject,
                          const std::string& key) {
  run(new_certificate + key + " -subj /CN=" + name + " -addext subjectAltName=" + subject +
      " -addext basicConstraints=critical,CA:FALSE -CA " + file("ca.crt") + " -CAkey " +
      file("ca.key") + " -keyout " + file(name + ".key") + " -out " + file(name + ".crt"));
}

async::Task<TestServer> TestServer::start(const TestAuthority* authority, std::string name,
                                          std::vector<std::string> arguments) {
  std::vector<std::string> all{"s_server",    "-accept",
                               "127.0.0.1:0", "-rev",
                               "-cert",       authority->file(name + ".crt"),
                               "-key",        authority->file(name + ".key")};
  all.insert(all.end(), arguments.begin(), arguments.end());
  auto child = async::Child::start({.program = "/usr/bin/openssl",
                                    .arguments = std::move(all),
                                    .output = async::Child::Stream::pipe});
  TestServer server(std::move(child).value());

  // It says where it listens: "ACCEPT 127.0.0.1:40321".
  std::string output;
  while (!output.ends_with('\n') || !output.contains("ACCEPT ")) {
    std::uint8_t next = 0;
    if ((co_await server.child_.output.read({&next, 1})).value() == 0)
      throw std::runtime_error("openssl s_server: " + output);
    output += static_cast<char>(next);
  }
  std::string_view address = std::string_view(output).substr(output.find("ACCEPT ") + 7);
  server.address_ = ip::SocketAddress::from_text(address.substr(0, address.size() - 1)).value();
  co_return server;
}

}  // namespace tls

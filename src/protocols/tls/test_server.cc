#include "tls/test_server.h"

#include <stdlib.h>

#include <filesystem>
#include <stdexcept>

namespace tls {
namespace {

// A shell runs the command, so spaces separate its arguments. Any status but zero throws, which
// ends the test at the step that failed.
void run(const std::string& command) {
  if (std::system((command + " 2>/dev/null").c_str()) != 0)
    throw std::runtime_error("failed: " + command);
}

// Callers append the kind of key directly, hence the space at the end. With -x509 a certificate
// comes out and not a request; -nodes leaves the key without a passphrase, so a server can load it
// unattended.
const std::string new_certificate = "openssl req -x509 -nodes -days 2 -newkey ";

}  // namespace

TestAuthority::TestAuthority() {
  // mkdtemp writes the real name over the six X, so it needs a string that may be changed.
  std::string folder = std::filesystem::temp_directory_path() / "authority-XXXXXX";
  if (!mkdtemp(folder.data())) throw std::runtime_error("no temporary folder");
  // file() builds its paths on folder_, so this must come before the first command.
  folder_ = std::move(folder);
  run(new_certificate + "ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=Authority -keyout " +
      file("ca.key") + " -out " + file("ca.crt"));
}

TestAuthority::~TestAuthority() { std::filesystem::remove_all(folder_); }

void TestAuthority::issue(const std::string& name, const std::string& subject,
                          const std::string& key) {
  // -CA and -CAkey make the authority the issuer; without them the certificate would sign itself.
  // For the name "server" this writes server.crt and server.key.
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

  // The server prints where it listens: "ACCEPT 127.0.0.1:40321".
  std::string output;
  // Takes single bytes until a finished line with "ACCEPT " is there; lines before it are read
  // over. A read of 0 bytes means the program has closed its output, so no address will follow.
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

// ---- TestService ----

struct TestService::Settings {
  bssl::UniquePtr<SSL_CTX> context{SSL_CTX_new(TLS_method())};
  Serve serve;
  std::string protocols;  // as ALPN writes them
};

TestService::TestService(const TestAuthority& authority, const std::string& name, Serve serve,
                         std::vector<std::string> protocols) {
  auto settings = std::make_shared<Settings>();
  settings->serve = std::move(serve);
  // One byte of length goes before each name: "h2" and "http/1.1" become 2, "h2", 8, "http/1.1". A
  // name must therefore fit a length of one byte.
  for (const std::string& protocol : protocols)
    settings->protocols += static_cast<char>(protocol.size()) + protocol;

  SSL_CTX* context = settings->context.get();
  if (!SSL_CTX_use_certificate_chain_file(context, authority.file(name + ".crt").c_str()) ||
      !SSL_CTX_use_PrivateKey_file(context, authority.file(name + ".key").c_str(),
                                   SSL_FILETYPE_PEM))
    throw std::runtime_error("no certificate for " + name);
  // SSL_VERIFY_PEER makes the server ask for a certificate. The callback accepts whichever one is
  // sent, and a client without one gets through as well.
  SSL_CTX_set_custom_verify(context, SSL_VERIFY_PEER,
                            [](SSL*, std::uint8_t*) { return ssl_verify_ok; });
  // The context keeps a bare pointer to the list in Settings. serve() holds the settings while it
  // accepts, so the list is still there during a handshake.
  SSL_CTX_set_alpn_select_cb(
      context,
      [](SSL*, const std::uint8_t** chosen, std::uint8_t* size, const std::uint8_t* offered,
         unsigned offered_size, void* own) {
        const auto& protocols = *static_cast<const std::string*>(own);
        // The server's list goes first, so its order decides: with "h2", "http/1.1" here and the
        // reverse from the client, "h2" is chosen. Without a common name NOACK lets the handshake
        // go on with no protocol.
        int outcome =
            SSL_select_next_proto(const_cast<std::uint8_t**>(chosen), size,
                                  reinterpret_cast<const std::uint8_t*>(protocols.data()),
                                  static_cast<unsigned>(protocols.size()), offered, offered_size);
        return outcome == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_NOACK;
      },
      &settings->protocols);

  // Bound here and not in the task, so that address() is right once the constructor returns. The
  // address must be read before the listener moves away.
  auto listener = async::TcpListener::bind({ip::Address(127, 0, 0, 1), 0}).value();
  address_ = async::local_address(listener.descriptor()).value();
  task_ = async::spawn("test service", run(std::move(listener), std::move(settings)));
}

async::Task<> TestService::run(async::TcpListener listener,
                               std::shared_ptr<const Settings> settings) {
  async::TaskSet<> connections;
  for (;;) {
    // Each connection has its own task, so a slow one does not hold up the next. A failed accept
    // is passed over.
    if (auto client = co_await listener.accept())
      connections.spawn("test connection", serve(*std::move(client), settings));
  }
}

async::Task<> TestService::serve(async::TcpStream client,
                                 std::shared_ptr<const Settings> settings) {
  auto stream = co_await Stream::accept(bssl::UpRef(settings->context),
                                        std::make_unique<async::TcpStream>(std::move(client)));
  // After a failed handshake the test's function is not called; other connections go on.
  if (stream) co_await settings->serve(*std::move(stream));
}

}  // namespace tls

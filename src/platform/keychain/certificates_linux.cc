// A certificate is the file <fingerprint>.der, its private key <fingerprint>.key beside it. A
// trusted root has a PEM file in the folder that platform::trusted_roots() reads, too.

#include "keychain/certificates.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <openssl/bytestring.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs8.h>
#include <openssl/sha.h>
#include <openssl/x509.h>
#include <strings.h>

#include <algorithm>
#include <filesystem>

#include "platform/paths.h"
#include "platform/private_files.h"

namespace keychain {

namespace {

namespace files = std::filesystem;

std::string items_folder() { return platform::resolve("/var/db/platform/keychain/certificates"); }

// The fingerprint goes into the path as it is. Those from item_of() consist of hexadecimal digits;
// one from a caller has to be checked first, as delete_item() does.
std::string item_path(const std::string& fingerprint, const char* extension) {
  return items_folder() + "/" + fingerprint + extension;
}

std::string trust_path(const std::string& fingerprint) {
  return platform::resolve("/var/db/platform/trusted_roots/" + fingerprint + ".pem");
}

// The library keeps its errors in a queue for each thread. They are cleared here lest a later,
// unrelated call on this thread finds them.
std::unexpected<std::error_code> unreadable_input() {
  ERR_clear_error();
  return std::unexpected(std::make_error_code(std::errc::invalid_argument));
}

std::string_view characters(const std::uint8_t* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

// The first encoding only measures the length, the second writes the bytes. It moves the pointer
// it is given past the end, hence the separate `end`. The fingerprint is computed from the very
// bytes that are stored: 20 bytes become 40 digits, and 0x0A becomes "0A".
Item item_of(X509& certificate) {
  Item item;
  item.certificate.resize(std::max(i2d_X509(&certificate, nullptr), 0));
  std::uint8_t* end = item.certificate.data();
  i2d_X509(&certificate, &end);
  std::uint8_t digest[SHA_DIGEST_LENGTH];
  SHA1(item.certificate.data(), item.certificate.size(), digest);
  item.fingerprint = fmt::format("{:02X}", fmt::join(digest, ""));
  return item;
}

platform::Result<> store(const Item& item) {
  return platform::write_private_file(item_path(item.fingerprint, ".der"),
                                      characters(item.certificate.data(), item.certificate.size()));
}

// Null for a file that cannot be read as well as for one that is not a certificate, since an
// unreadable one counts as empty and does not parse.
bssl::UniquePtr<X509> load(const std::string& path) {
  auto der = platform::read_private_file(path).value_or("");
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(der.data());
  bssl::UniquePtr<X509> certificate(d2i_X509(nullptr, &bytes, static_cast<long>(der.size())));
  ERR_clear_error();
  return certificate;
}

// Only the first common name of the subject is compared; a subject without one never matches.
bool has_common_name(X509& certificate, const std::string& wanted) {
  X509_NAME* subject = X509_get_subject_name(&certificate);
  int place = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
  if (place < 0) return false;
  std::uint8_t* name = nullptr;
  int size =
      ASN1_STRING_to_UTF8(&name, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, place)));
  bssl::UniquePtr<std::uint8_t> owner(name);
  // The sizes come first: strncasecmp() alone would take "vpn.example" for "vpn", as it compares
  // just the first three characters. A failed conversion has a negative size, which
  // std::cmp_equal() finds unequal to any length, so `name` is not read then.
  return std::cmp_equal(size, wanted.size()) &&
         strncasecmp(reinterpret_cast<const char*>(name), wanted.c_str(), wanted.size()) == 0;
}

platform::Result<> trust(X509& root) {
  Item item = item_of(root);
  bssl::UniquePtr<BIO> pem(BIO_new(BIO_s_mem()));
  const std::uint8_t* text = nullptr;
  std::size_t size = 0;
  // The text is made before anything is written, so a failure here leaves no files. It belongs to
  // the BIO, which has to live until the text is written below.
  if (!PEM_write_bio_X509(pem.get(), &root) || !BIO_mem_contents(pem.get(), &text, &size)) {
    return unreadable_input();
  }
  // The item is stored before the trust, so that a trusted root can also be found and deleted as
  // an item.
  if (auto stored = store(item); !stored) return stored;
  auto path = trust_path(item.fingerprint);
  if (auto written = platform::write_private_file(path, characters(text, size)); !written) {
    return written;
  }
  std::error_code failure;  // the programs of all users rely on the roots
  files::permissions(path, files::perms(0644), failure);
  if (failure) return std::unexpected(failure);
  return {};
}

}  // namespace

platform::Result<std::vector<Item>> find_items(ItemClass item_class,
                                               const std::optional<std::string>& subject) {
  std::vector<Item> items;
  std::error_code failure;
  for (const auto& file : files::directory_iterator(items_folder(), failure)) {
    if (file.path().extension() != ".der") continue;
    auto certificate = load(file.path());
    if (!certificate || (subject && !has_common_name(*certificate, *subject))) continue;
    Item item = item_of(*certificate);
    // Kept apart from `failure`: a key that cannot be looked up only leaves its item out of the
    // identities and does not end the search.
    std::error_code no_key;
    if (item_class == ItemClass::certificates ||
        files::exists(item_path(item.fingerprint, ".key"), no_key)) {
      items.push_back(std::move(item));
    }
  }
  // A missing folder gives an empty loop and counts as a keychain without items.
  if (failure && failure != std::errc::no_such_file_or_directory) return std::unexpected(failure);
  // A directory lists its files in no particular order.
  std::ranges::sort(items, {}, &Item::fingerprint);
  return items;
}

platform::Result<> import_identity(std::span<const std::uint8_t> pkcs12,
                                   const std::string& password) {
  CBS input;
  CBS_init(&input, pkcs12.data(), pkcs12.size());
  bssl::UniquePtr<STACK_OF(X509)> certificates(sk_X509_new_null());
  EVP_PKEY* found_key = nullptr;
  bool is_read = PKCS12_get_key_and_certs(&found_key, certificates.get(), &input, password.c_str());
  bssl::UniquePtr<EVP_PKEY> key(found_key);
  // Only the first certificate is taken. It must belong to the key, or the import is refused;
  // further ones are not stored.
  X509* certificate = sk_X509_value(certificates.get(), 0);
  bssl::ScopedCBB der;
  if (!is_read || !key || !certificate || !X509_check_private_key(certificate, key.get()) ||
      !CBB_init(der.get(), 0) || !EVP_marshal_private_key(der.get(), key.get())) {
    return unreadable_input();
  }
  // The key first: the item shows when its certificate is there.
  Item item = item_of(*certificate);
  auto kept = platform::write_private_file(item_path(item.fingerprint, ".key"),
                                           characters(CBB_data(der.get()), CBB_len(der.get())));
  // find_items() goes by the .der files, so a key alone does not show, and a repeated import
  // writes both files again.
  return kept ? store(item) : kept;
}

platform::Result<> add_trusted_roots(const std::string& pem) {
  bssl::UniquePtr<BIO> input(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  bool found_one = false;
  // Each round reads the next certificate of the text. The end of the text is an error to the
  // library too, so found_one has to tell it from a text that held no certificate. Roots added
  // before a failure stay.
  while (bssl::UniquePtr<X509> root{PEM_read_bio_X509(input.get(), nullptr, nullptr, nullptr)}) {
    if (auto trusted = trust(*root); !trusted) return trusted;
    found_one = true;
  }
  if (!found_one) return unreadable_input();
  // The read that ended the loop has left its error in the queue.
  ERR_clear_error();
  return {};
}

platform::Result<> delete_item(const std::string& fingerprint) {
  // The text becomes part of three paths, and these digits can form neither a slash nor a dot.
  // Lower-case digits are refused as well, since the files are named in upper case.
  if (fingerprint.find_first_not_of("0123456789ABCDEF") != std::string::npos) {
    return unreadable_input();
  }
  bool was_there = false;
  // The trust goes first and the certificate last: after a failure on the way the item can still
  // be found, and the deletion can be repeated. A file that does not exist is no failure to
  // remove(), which just returns false.
  for (const auto& path :
       {trust_path(fingerprint), item_path(fingerprint, ".key"), item_path(fingerprint, ".der")}) {
    std::error_code failure;
    was_there |= files::remove(path, failure);
    if (failure) return std::unexpected(failure);
  }
  if (was_there) return {};
  return std::unexpected(std::make_error_code(std::errc::no_such_file_or_directory));
}

}  // namespace keychain

// A blob is a nonce and the private key, sealed under a secret that is made with the first key of a
// root. A file named "absent" beside the secret stands for a Mac without a Secure Enclave.

#include "secure_enclave/shim.h"

#include <openssl/aead.h>
#include <openssl/bytestring.h>
#include <openssl/ec_key.h>
#include <openssl/ecdsa.h>
#include <openssl/err.h>
#include <openssl/mem.h>
#include <openssl/nid.h>
#include <openssl/sha.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "platform/paths.h"
#include "platform/private_files.h"
#include "platform/random.h"

namespace secure_enclave {

namespace {

// XChaCha20-Poly1305 takes a key of 32 bytes and a nonce of 24. A secret file of another length
// makes EVP_AEAD_CTX_new fail, and sealer() then answers null.
constexpr std::size_t secret_size = 32;
constexpr std::size_t nonce_size = 24;

// Room for any key, blob or signature; wiped when it goes.
struct Scratch {
  // A plain memset on memory about to go could be optimized away. The whole array is wiped,
  // whatever size says.
  ~Scratch() { OPENSSL_cleanse(bytes.data(), bytes.size()); }

  std::ptrdiff_t copy_to(std::span<std::uint8_t> out) const {
    if (size > out.size()) return out_too_small;
    std::copy_n(bytes.begin(), size, out.begin());
    return static_cast<std::ptrdiff_t>(size);
  }

  std::array<std::uint8_t, 256> bytes = {};
  std::size_t size = 0;
};

std::string path_of(const char* file) {
  return platform::resolve("/var/db/platform/secure_enclave/") + file;
}

std::ptrdiff_t failure(std::ptrdiff_t code) {
  // BoringSSL queues errors per thread; left there, they could be taken for those of a later call.
  ERR_clear_error();
  return code;
}

// If several processes make a secret at once, the first wins; sealer() then tells whether any did.
void make_secret_once() {
  // A secret in place must stay: the blobs made so far are sealed under it, and a new one would
  // make them unusable.
  if (access(path_of("secret").c_str(), F_OK) == 0) return;
  Scratch secret;
  platform::fill_random(secret.bytes);
  std::ignore = platform::write_private_file(
      path_of("secret"), {reinterpret_cast<const char*>(secret.bytes.data()), secret_size},
      platform::Existing::refuse);
}

bssl::UniquePtr<EVP_AEAD_CTX> sealer() {
  auto secret = platform::read_private_file(path_of("secret"));
  if (!secret) return nullptr;
  bssl::UniquePtr<EVP_AEAD_CTX> context(EVP_AEAD_CTX_new(
      EVP_aead_xchacha20_poly1305(), reinterpret_cast<const std::uint8_t*>(secret->data()),
      secret->size(), EVP_AEAD_DEFAULT_TAG_LENGTH));
  // The context holds its own copy of the key, so the bytes from the file are wiped here, even if
  // making it failed.
  OPENSSL_cleanse(secret->data(), secret->size());
  return context;
}

bssl::UniquePtr<EC_KEY> unseal(std::span<const std::uint8_t> blob) {
  // A shorter blob has no whole nonce, and subspan() below would be undefined.
  if (!vayl_se_supported() || blob.size() < nonce_size) return nullptr;
  auto context = sealer();
  auto sealed = blob.subspan(nonce_size);
  Scratch der;
  // Opening checks the tag, so a changed blob or one sealed under another secret ends here.
  if (!context ||
      !EVP_AEAD_CTX_open(context.get(), der.bytes.data(), &der.size, der.bytes.size(), blob.data(),
                         nonce_size, sealed.data(), sealed.size(), nullptr, 0)) {
    return nullptr;
  }
  CBS input;
  CBS_init(&input, der.bytes.data(), der.size);
  // Without a group, the curve is read from the DER, where vayl_se_generate puts it by marshalling
  // with no flags.
  return bssl::UniquePtr<EC_KEY>(EC_KEY_parse_private_key(&input, nullptr));
}

}  // namespace

bool vayl_se_supported() { return access(path_of("absent").c_str(), F_OK) != 0; }

std::ptrdiff_t vayl_se_generate(std::span<std::uint8_t> out) {
  if (!vayl_se_supported()) return unavailable;
  make_secret_once();
  auto context = sealer();
  bssl::UniquePtr<EC_KEY> key(EC_KEY_new_by_curve_name(NID_X9_62_prime256v1));
  bssl::ScopedCBB der;
  Scratch blob;
  auto nonce = std::span(blob.bytes).first(nonce_size);
  auto sealed = std::span(blob.bytes).subspan(nonce_size);
  // The nonce must not repeat under one secret; with 24 random bytes, a chance repeat can be
  // neglected.
  platform::fill_random(nonce);
  if (!context || !key || !EC_KEY_generate_key(key.get()) || !CBB_init(der.get(), 0) ||
      !EC_KEY_marshal_private_key(der.get(), key.get(), 0) ||
      !EVP_AEAD_CTX_seal(context.get(), sealed.data(), &blob.size, sealed.size(), nonce.data(),
                         nonce.size(), CBB_data(der.get()), CBB_len(der.get()), nullptr, 0)) {
    return failure(operation_failed);
  }
  // Sealing counted only ciphertext and tag. The DER of a P-256 key with curve and public point
  // has 121 bytes, so a blob has 24 + 121 + 16 = 161.
  blob.size += nonce_size;
  // If out is too small, this key is lost with the scratch; another call makes a different one.
  return blob.copy_to(out);
}

std::ptrdiff_t vayl_se_public_key(std::span<const std::uint8_t> blob, std::span<std::uint8_t> out) {
  auto key = unseal(blob);
  if (!key) return failure(unusable_blob);
  Scratch point;
  point.size = EC_POINT_point2oct(EC_KEY_get0_group(key.get()), EC_KEY_get0_public_key(key.get()),
                                  POINT_CONVERSION_UNCOMPRESSED, point.bytes.data(),
                                  point.bytes.size(), nullptr);
  return point.copy_to(out);
}

std::ptrdiff_t vayl_se_sign_digest(std::span<const std::uint8_t> blob,
                                   std::span<const std::uint8_t> digest,
                                   std::span<std::uint8_t> out) {
  if (digest.size() != SHA256_DIGEST_LENGTH) return wrong_digest_size;
  auto key = unseal(blob);
  if (!key) return failure(unusable_blob);
  Scratch signature;
  // ECDSA_sign wants an unsigned, not a size_t. The length varies with the numbers in the DER, up
  // to 72 bytes for P-256.
  unsigned size = 0;
  if (!ECDSA_sign(0, digest.data(), digest.size(), signature.bytes.data(), &size, key.get())) {
    return failure(operation_failed);
  }
  signature.size = size;
  return signature.copy_to(out);
}

}  // namespace secure_enclave

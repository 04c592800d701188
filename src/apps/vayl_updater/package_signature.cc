/*
 * Checks an Ed25519 signature over a package on disk. verify_signature() decodes the key and the
 * signature and settles their lengths, then opens the file, maps it, and gives the whole mapping
 * to the library in one call. A step that fails returns at once with its reason, and success is
 * reached only through a result of 1 from ED25519_verify().
 */
#include "vayl_updater/package_signature.h"

#include <openssl/curve25519.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <vector>

#include "error/try.h"
#include "events/log.h"
#include "fs/file.h"
#include "text/base64.h"

namespace vayl_updater {

namespace {

// The length must be exact, since ED25519_verify() takes bare pointers and reads 32 bytes of key
// and 64 of signature, whatever the buffers hold.
error::Result<std::vector<std::uint8_t>> decode(const std::string& text, const std::string& name,
                                                std::size_t size) {
  auto bytes = TRY(text::from_base64(text), "invalid base64 " + name);
  if (bytes.size() == size) return bytes;
  return std::unexpected(name + " must be " + std::to_string(size) + " bytes, got " +
                         std::to_string(bytes.size()));
}

// Maps a file into memory: the library wants the message in one piece, and a package is too large
// for a copy. The file must not be shortened meanwhile.
class MappedFile {
 public:
  static platform::Result<MappedFile> map(const fs::File& file) {
    struct stat status;
    if (::fstat(file.descriptor(), &status) != 0) return platform::last_error();
    const auto size = static_cast<std::size_t>(status.st_size);
    // mmap() fails for a length of zero, so an empty file becomes an empty span, which the
    // destructor leaves alone.
    if (size == 0) return MappedFile(nullptr, 0);
    void* start = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file.descriptor(), 0);
    if (start == MAP_FAILED) return platform::last_error();
    return MappedFile(static_cast<const std::uint8_t*>(start), size);
  }
  // Leaves the source empty, or both destructors would unmap the same pages.
  MappedFile(MappedFile&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  ~MappedFile() {
    if (!bytes_.empty()) ::munmap(const_cast<std::uint8_t*>(bytes_.data()), bytes_.size());
  }

  std::span<const std::uint8_t> bytes() const { return bytes_; }

 private:
  MappedFile(const std::uint8_t* start, std::size_t size) : bytes_(start, size) {}

  std::span<const std::uint8_t> bytes_;
};

}  // namespace

error::Result<> verify_signature(const std::string& package, const std::string& signature,
                                 const std::string& public_key) {
  auto key = TRY(decode(public_key, "public key", ED25519_PUBLIC_KEY_LEN));
  auto signed_as = TRY(decode(signature, "signature", ED25519_SIGNATURE_LEN));
  auto file = TRY(fs::open_nofollow(package), "failed to open " + package);
  auto mapped = TRY(MappedFile::map(file), "failed to read " + package);
  if (ED25519_verify(mapped.bytes().data(), mapped.bytes().size(), signed_as.data(), key.data()) !=
      1)
    return std::unexpected("Ed25519 signature verification failed");
  LOG_INFO("Signature verified").with("path", package);
  return {};
}

}  // namespace vayl_updater

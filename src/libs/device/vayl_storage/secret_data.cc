// An item is "VC" and the text as a raw DEFLATE stream; earlier versions stored the text itself.

#include "vayl_storage/secret_data.h"

#include <openssl/mem.h>

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>

#include "error/io_error.h"
#include "error/try.h"
#include "events/log.h"
#include "events/log_cache.h"
#include "keychain/passwords.h"
#include "text/ascii.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace vayl_storage {

namespace {

using enum StorageError::Kind;

constexpr const char* target = "vayl_storage::registration::secret_data::keyring_helpers";
constexpr std::string_view magic = "VC";
// Reaching this size only raises the alert in alert_if_oversized(); the item is saved all the
// same.
constexpr std::size_t credential_store_limit = 2560;
constexpr std::size_t largest_secret = 16 << 20;  // what a damaged item may unfold to

// The window of zlib holds the plain text, so it gets memory that is wiped when it is freed.
z_stream stream_over(std::string_view input) {
  // The stream borrows `input`, which must outlive its use. Callers run deflateInit2 or
  // inflateInit2 on the variable that receives this value and must not copy it afterwards, since
  // zlib's state points back to its stream.
  z_stream stream = {};
  stream.zalloc = [](void*, uInt count, uInt size) {
    return OPENSSL_malloc(std::size_t{count} * size);
  };
  stream.zfree = [](void*, void* memory) { OPENSSL_free(memory); };
  stream.next_in = text::bytes_of(input).data();
  stream.avail_in = static_cast<uInt>(input.size());
  return stream;
}

void write_into(z_stream& stream, std::span<std::uint8_t> room) {
  stream.next_out = room.data();
  stream.avail_out = static_cast<uInt>(room.size());
}

void alert_if_oversized(std::size_t size) {
  static auto& alerts = *new events::LogCache(std::chrono::hours(1));
  // A size of exactly 2560 already counts as oversized. The size is tested first, so smaller items
  // never ask the cache.
  if (size < credential_store_limit || !alerts.should_log("oversized")) return;
  LOG_ERROR_TO("sentry-message",
               "compressed registration secret reached the {}-byte platform credential store limit "
               "and may not fit",
               credential_store_limit)
      .with("blob_len", size);
}

Result<secret::Bytes> compress_secret(std::string_view plain) {
  z_stream stream = stream_over(plain);
  // Negative window bits select raw DEFLATE, without header or checksum, so decompress_secret()
  // has to pass the same value.
  if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) !=
      Z_OK) {
    return fail(Io, error::IoError(error::IoKind::out_of_memory));
  }
  // deflateBound needs the stream already initialised. With room for the bound, a single Z_FINISH
  // call can complete the stream.
  secret::Bytes room(magic.size() + deflateBound(&stream, plain.size()));
  std::ranges::copy(magic, room.reveal().begin());
  write_into(stream, room.reveal().subspan(magic.size()));
  int state = deflate(&stream, Z_FINISH);
  // total_out counts only what follows the magic: 300 compressed bytes make an item of 302.
  std::size_t size = magic.size() + stream.total_out;
  deflateEnd(&stream);
  if (state != Z_STREAM_END) return fail(Io, zError(state));
  alert_if_oversized(size);
  return secret::Bytes(room.reveal().first(size));
}

// A secret cannot grow, so this starts again with more room when the text does not fit.
Result<secret::Text> decompress_secret(std::string_view compressed) {
  // Tries rooms of 16 KiB, 64 KiB, 256 KiB, 1 MiB, 4 MiB and finally 16 MiB, which is
  // largest_secret. A text of 20,000 bytes fills the first room without ending, and the second try
  // ends with 20,000 written.
  for (std::size_t size = 16 << 10; size <= largest_secret; size *= 4) {
    z_stream stream = stream_over(compressed);
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) {
      return fail(Io, error::IoError(error::IoKind::out_of_memory));
    }
    secret::Bytes room(size);
    write_into(stream, room.reveal());
    int state = inflate(&stream, Z_FINISH);
    std::size_t written = stream.total_out;
    inflateEnd(&stream);
    if (state == Z_STREAM_END) return secret::Text(secret::Bytes(room.reveal().first(written)));
    // Room was left over, so the stream itself is cut short or damaged and a larger room would not
    // help.
    if (written < size) break;
  }
  return fail(Io, error::IoError(error::IoKind::invalid_data, "corrupt deflate stream"));
}

// Hands the text on as it is. The item stays uncompressed in the keychain until save_to_keyring()
// next writes the same entry.
Result<secret::Text> legacy_secret(secret::Text item) {
  LOG_INFO_TO(target, "reading legacy uncompressed keyring secret");
  if (text::is_utf8(item.reveal())) return item;
  const char* fault = "Data is not UTF-8 encoded";
  LOG_ERROR_TO(target, "keyring error while reading legacy secret").with("e", fault);
  return fail(Keyring, fault);
}

}  // namespace

std::string KeyStoreEntry::convert_to_entry_name() const {
  if (is_for_deletions) return "VAYL-retired";
  if (is_for_trials) return "VAYL-trial";
  if (!organization) return "VAYL";
  std::string name = "VAYL_";
  for (std::string_view rest = organization->name; !rest.empty();) {
    // A character other than an ASCII letter, a digit or '-' becomes one '_', however many bytes
    // it has: "café 1" gives VAYL_caf__1. The minimum of 1 keeps the loop moving should
    // character_size() return 0.
    name += text::is_alphanumeric(rest[0]) || rest[0] == '-' ? rest[0] : '_';
    rest.remove_prefix(std::max<std::size_t>(text::character_size(rest), 1));
  }
  return name;
}

Result<secret::Text> get_from_keyring(const KeyStoreEntry& entry, const std::string& account) {
  auto data = keychain::find_password(entry.convert_to_entry_name(), account);
  if (!data) {
    LOG_ERROR_TO(target, "keyring error while getting secret").with("e", data.error());
    return fail(Keyring, data.error());
  }
  auto item = secret::Text::take(*data);
  if (!item.reveal().starts_with(magic)) return legacy_secret(std::move(item));
  auto plain = TRY(decompress_secret(item.reveal().substr(magic.size())));
  // Raw DEFLATE has no checksum, so a damaged item may still unfold without an error; this catches
  // the cases that are not valid text.
  if (!text::is_utf8(plain.reveal())) return fail(Utf8, "invalid utf-8 sequence");
  return plain;
}

Result<> save_to_keyring(const KeyStoreEntry& entry, const std::string& account,
                         const secret::Text& text) {
  // Compressing comes before the keychain is touched, so a failure here leaves the stored item as
  // it was.
  auto blob = TRY(compress_secret(text.reveal()));
  auto saved = keychain::set_password(entry.convert_to_entry_name(), account,
                                      text::characters_of(blob.reveal()));
  if (saved) return {};
  LOG_ERROR_TO(target, "keyring error while setting secret").with("e", saved.error());
  return fail(Keyring, saved.error());
}

Result<> delete_from_keyring(const KeyStoreEntry& entry, const std::string& account) {
  auto deleted = keychain::delete_password(entry.convert_to_entry_name(), account);
  if (deleted) return {};
  LOG_ERROR_TO(target, "keyring error while deleting credential").with("e", deleted.error());
  return fail(Keyring, deleted.error());
}

Result<> try_keyring() {
  // The separate entry name, VAYL-trial, keeps the trial from overwriting the registration under
  // the same account.
  const KeyStoreEntry entry{.is_for_trials = true};
  TRY(save_to_keyring(entry, system_account, secret::Text("trial")));
  return delete_from_keyring(entry, system_account);
}

}  // namespace vayl_storage

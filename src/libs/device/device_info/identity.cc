/*
 * Reads facts that identify this Mac and its system. The serial number, manufacturer and the two
 * system version facts each sit in a CachedFact that is created on first use and never freed; its
 * reader runs on the blocking pool and its answer, present or absent, is kept. The two version
 * facts share read_version_info but are cached apart, so each reads the files for itself, and both
 * are wrapped in a one-second limit. The unique id bypasses all this and is read on the calling
 * thread at each call.
 */
#include "device_info/identity.h"

#include <algorithm>
#include <mutex>

#include "async/blocking.h"
#include "async/time.h"
#include "device_info/device_info.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/file.h"
#include "platform/io_registry.h"
#include "platform/paths.h"
#include "plist/plist.h"
#include "record/describe.h"
#include "text/quote.h"
#include "text/trim.h"

namespace device_info {

namespace {

using Fact = std::optional<std::string>;

// A fact that is read once, on the blocking pool. Lives as long as the process.
class CachedFact {
 public:
  explicit CachedFact(Fact (*read)()) : read_(read) {}

  async::Task<Fact> get() {
    // Once the fact is known, a caller skips the blocking pool and takes no lock.
    if (!is_known_) co_await async::blocking([this] { fill(); });
    co_return value_;
  }

 private:
  void fill() {
    // Callers that arrive together all see an unknown fact and queue here; the check after the
    // lock lets the first one read and the rest return.
    std::lock_guard lock(reading_);
    if (is_known_) return;
    value_ = read_();
    // Must come after the write to value_: get() reads value_ without the lock, and this atomic
    // store is what makes the finished value visible to other threads.
    is_known_ = true;
  }

  Fact (*read_)();
  std::mutex reading_;
  std::atomic<bool> is_known_ = false;
  Fact value_;  // never changes once it is known
};

async::Task<Fact> within_a_second(async::Task<Fact> reading) {
  // The outer optional tells whether the task finished in time, the inner one whether the fact
  // exists. A fact that is absent but in time is returned without the warning.
  auto fact = co_await async::timeout(std::chrono::seconds(1), std::move(reading));
  if (fact) co_return *fact;
  LOG_WARN_TO("utilities::device_info", "Failed to retrieve OS version within 1s timeout");
  co_return std::nullopt;
}

error::Result<VersionInfo> parse_plist(const std::string& path) {
  auto text = TRY(fs::read_to_string_nofollow(platform::resolve(path)),
                  "Failed to read plist file: " + text::quoted(path));
  auto list = TRY(plist::parse(text), "Failed to parse plist file");
  return TRY(record::from_document<VersionInfo>(list.view()), "Failed to parse plist file");
}

}  // namespace

DESCRIBE_RECORD(VersionInfo) {
  record.field("product_version", product_version).key("ProductVersion");
  record.field("product_version_extra", product_version_extra).key("ProductVersionExtra");
}

std::string VersionInfo::semver() const {
  // Pads a version with exactly one dot: "15.1" becomes "15.1.0", while "15.1.1" and a bare "15"
  // stay as they are.
  return product_version + (std::ranges::count(product_version, '.') == 1 ? ".0" : "");
}

error::Result<VersionInfo> read_version_info() {
  // A rapid security response changes only the first of the two.
  auto info = parse_plist("/System/Cryptexes/OS/System/Library/CoreServices/SystemVersion.plist");
  // Any failure of the first file leads here, be it missing or malformed. If this one fails too,
  // its error is the one logged and returned.
  if (!info) info = parse_plist("/System/Library/CoreServices/SystemVersion.plist");
  if (!info) {
    LOG_ERROR_TO("utilities::device_info::macos",
                 "Failed to retrieve OS version from SystemVersion.plist")
        .with("err", info.error());
  }
  return info;
}

async::Task<Fact> get_serial_number() {
  static auto& serial_number =
      *new CachedFact([] { return platform::platform_expert_property("IOPlatformSerialNumber"); });
  return serial_number.get();
}

async::Task<Fact> get_manufacturer_name() {
  static auto& name =
      *new CachedFact([] { return platform::platform_expert_property("manufacturer"); });
  return name.get();
}

async::Task<Fact> get_os_semver() {
  static auto& version = *new CachedFact([] {
    auto info = read_version_info();
    return info ? Fact(info->semver()) : Fact();
  });
  return within_a_second(version.get());
}

async::Task<Fact> get_os_version_extra() {
  static auto& extra = *new CachedFact([] {
    auto info = read_version_info();
    // A file that was read but has no extra version gives an empty text; an absent fact means that
    // neither file could be read.
    return info ? Fact(info->product_version_extra.value_or("")) : Fact();
  });
  return within_a_second(extra.get());
}

std::optional<uuid::Uuid> get_device_unique_id() {
  constexpr std::string_view name = "kern.uuid";
  auto value = sysctl_by_name(std::string(name)).value_or("");
  // Trimming comes first, so that the name is at the very front when it is looked for. The result
  // is a view into value, which must outlive it.
  auto digits = text::trim(value);
  if (digits.starts_with(name)) digits.remove_prefix(name.size());
  auto id = uuid::Uuid::from_text(digits);
  if (!id) return std::nullopt;
  return *id;
}

}  // namespace device_info

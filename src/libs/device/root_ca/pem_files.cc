/*
 * Formats the account's certificates as PEM with comment lines, either joined into one text or as
 * a file for each. Both ways share one formatter, which cleans the values that the account
 * supplies.
 */
#include "root_ca/pem_files.h"

#include "events/log.h"
#include "fs/async.h"
#include "text/quote.h"

namespace root_ca {

namespace {

constexpr const char* target = "root_ca::utils";

// The text is not ours, and the file says which roots are deleted later. So it stays on its line,
// and has nothing that looks like the start of a section.
std::string comment(const std::string& label, const std::optional<std::string>& value) {
  if (!value || value->empty()) return "";
  std::string line = "# " + label + ": ";
  for (char c : *value) {
    // After four dashes a fifth becomes a space, so `-----BEGIN` is written as `---- BEGIN`. The
    // cast matters where `char` is signed: bytes from 0x80 up would be negative and taken for
    // control characters.
    bool is_harmful = static_cast<unsigned char>(c) < 0x20 || (c == '-' && line.ends_with("----"));
    line += is_harmful ? ' ' : c;
  }
  return line + "\n";
}

std::string format_cert_for_pem_file(const cert_utils::AccountCertificate& entry) {
  return comment("Fingerprint", entry.fingerprint) + comment("Issuer", entry.issuer_raw) +
         comment("Expires", entry.expires_on) + entry.certificate.to_text();
}

}  // namespace

std::string format_multiple_cert_for_pem_file(const AccountCertificates& certificates) {
  std::string text;
  for (const auto& [pem, entry] : certificates) {
    // The separator goes only between entries. The map's order makes the text the same for the
    // same certificates.
    text += (text.empty() ? "" : "\n\n") + format_cert_for_pem_file(entry);
  }
  return text;
}

// The parameters are taken by value, so the coroutine owns them while it is suspended.
async::Task<> attempt_writing_certs_as_separate_pem_files(std::string destination,
                                                          AccountCertificates certificates) {
  // A failure does not end the function; the writes are still tried, and their errors are gathered
  // below.
  if (auto made = co_await fs::async_::create_dir_all_safe(destination); !made) {
    LOG_ERROR_TO(target, "Failed to create destination dir")
        .with("err", made.error().to_debug())
        .with("destination", text::quoted(destination));
  }
  std::vector<std::string> failures;
  for (const auto& [pem, entry] : certificates) {
    auto name = (entry.id == uuid::Uuid() ? "default" : entry.id.to_text()) + ".pem";
    auto written =
        co_await fs::async_::write(destination + "/" + name, format_cert_for_pem_file(entry));
    // One failed file does not stop the others; all failures are logged together.
    if (!written) failures.push_back(name + ": " + written.error().to_debug());
  }
  if (failures.empty()) {
    LOG_INFO_TO(target, "Successfully wrote certs to separate files")
        .with("destination", text::quoted(destination));
  } else {
    LOG_ERROR_TO(target, "Failed to certs to separate files")
        .with("results", failures)
        .with("destination", text::quoted(destination));
  }
}

}  // namespace root_ca

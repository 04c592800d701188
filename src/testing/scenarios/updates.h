// Packages of the client, and the daemon's half of an update, for tests.

#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "bed/bed.h"
#include "uuid/identifier.h"
#include "vayl_db/updater.h"

namespace scenarios {

// As bed::wait_until, with more patience: packages are large, and moving one takes an overloaded
// machine minutes.
void wait_for_package(std::string_view what, const std::function<bool()>& holds);

// Packs what is installed on the bed's Mac as if it were another version, and returns the file.
std::string pack(const std::string& version);
// A file that says it is that version, and is no package otherwise.
std::string pack_nothing(const std::string& version);

// From now on "nobody" sits at the Mac's screen, and has a home.
void log_in_as_nobody();

// Of the app's bundle.
std::string installed_version();

// The daemon's request for an update, without the daemon.
class UpdateRequest {
 public:
  UpdateRequest(const std::string& target, const std::string& public_key);

  void install() const;
  void cancel() const;
  // The newest, as "downloading" or "error signature_invalid"; empty when there is none.
  std::string status() const;
  void wait_for_status(const std::string& wanted) const;

 private:
  uuid::Uuid id_ = uuid::Uuid::random();
};

}  // namespace scenarios

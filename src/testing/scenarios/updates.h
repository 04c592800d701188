// Packages of the client, and the daemon's half of an update, for tests.

#pragma once

#include <string>

#include "bed/bed.h"
#include "bed/mac.h"
#include "scenarios/patience.h"
#include "uuid/identifier.h"
#include "vayl_db/updater.h"

namespace scenarios {

// Packs what is installed on the bed's Mac as if it were another version, and returns the file.
std::string pack(const std::string& version);
// The same with a daemon that ends at once, as one that lacks a library.
std::string pack_broken(const std::string& version);
// Runs the system's installer with that package.
bed::Process start_installer(const bed::Mac& mac, const std::string& package);
// Has the devices of "acme" move to that version, which is made of what is installed.
void order_version(const bed::Bed& bed, const std::string& version);
// Has launchd run the updater, as the daemon does for a request.
void start_updater(const bed::Mac& mac);
// A file that says it is that version, and is no package otherwise.
std::string pack_nothing(const std::string& version);

// From now on "nobody" sits at the Mac's screen, and has a home.
void log_in_as_nobody();

// The version that the app's bundle states; empty while there is none.
std::string installed_version();

// The daemon's request for an update, without the daemon.
class UpdateRequest {
 public:
  UpdateRequest(const std::string& target, const std::string& public_key);

  // The updater has come this far and was lost, as in a power cut.
  void was_lost_while(vayl_db::updater::UpdateStatus status) const;
  bool exists() const;

  void install() const;
  void cancel() const;
  // The newest, as "downloading" or "error signature_invalid"; empty when there is none.
  std::string status() const;
  void wait_for_status(const std::string& wanted) const;

 private:
  uuid::Uuid id_ = uuid::Uuid::random();
};

}  // namespace scenarios

// The DNS lock file: what the user had configured, on the disk for as long as the daemon's own
// resolver addresses may be in its place. All of it blocks.

#pragma once

#include "error/io_error.h"
#include "network_info/dns_setup.h"

// Having the Mac resolve through the daemon's DNS proxy, and giving it its own resolvers back.
namespace system_dns {

std::string lock_file_path();

// A symbolic link is not accepted as a lock file.
bool dns_lock_file_exists();

// Fails for a file that anybody but root could have written.
error::Result<network_info::RestoreDNS> read_backup();
// Replaces the file as a whole. False if there is no room for it, or it cannot be written for
// another reason. That is logged.
[[nodiscard]] bool write_backup(const network_info::RestoreDNS& backup);
void remove_backup();

// Called at the daemon's start. Restores the settings that a crashed run has left changed, and logs
// the result. The file is kept until everything has been restored.
void restore_dns_after_crash();

// The same, and removes the network service and the loopback addresses of the crashed run.
void clear_after_crash();

}  // namespace system_dns

// Makes the system trust the root certificates of the organisation's account, and no longer than
// the account has them.
//
// trust_store.pem lists the roots that this store has installed. Only those are ever removed; one
// is listed before it is added, and until it is gone. installed_cert.pem and the folder
// installed_certs show the account's whole list.

#pragma once

#include <vector>

#include "async/task.h"
#include "cert_utils/certificate.h"
#include "root_ca/custom_cert_error.h"

namespace root_ca {

// Holds no state and no lock: run one operation at a time. One that has failed, also in removing a
// certificate, has done what it could; the next tries the rest again.
class AccountCertStore {
 public:
  static async::Task<Result<>> install(std::vector<cert_utils::AccountCertificate> certificates);
  static async::Task<Result<>> clear_all() { return install({}); }
};

}  // namespace root_ca

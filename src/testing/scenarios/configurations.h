#pragma once

#include <string>

#include "bed/bed.h"

namespace scenarios {

// An entry of the managed policy's list, which enrols unattended.
inline std::string configuration(const bed::Bed& bed, const std::string& name,
                                 const std::string& organization) {
  return "<dict><key>display_name</key><string>" + name +
         "</string><key>mdm_file_debounce_secs</key><integer>1</integer>" +
         bed({"managed-policy", "--org", organization}).substr(std::size("<dict>"));
}

// The keys of a managed policy that offers these configurations.
inline std::string choice_of(const std::string& configurations) {
  return "<key>configs</key><array>" + configurations + "</array>";
}

}  // namespace scenarios

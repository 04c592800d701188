#pragma once

namespace components {

// Tells screen readers what the components are that Qt takes for something else.
void install_accessibility();

}  // namespace components

#pragma once

#include <QWidget>
#include <string>
#include <vector>

namespace app_pictures {

// Finds what cannot be read in full: pages that are wider than their room, and words that are cut
// off or have less room than they need. A text that may end in an ellipsis is not among them.
std::vector<std::string> find_clipped(const QWidget& window);
// The texts that end in an ellipsis.
std::vector<std::string> find_shortened(const QWidget& window);

}  // namespace app_pictures

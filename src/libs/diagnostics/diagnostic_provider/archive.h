#pragma once

#include <string>

#include "diagnostic_provider/log_item.h"
#include "zip/writer.h"

namespace diagnostic_provider {

// Writes an entry, and those of a folder below it. A file that cannot be opened becomes the text
// that says why. One whose reading fails is cut short, and an entry beside it says why. Fails only
// when the archive itself does, which is of no use from then on. Blocks.
fs::Result<> write_zip(zip::Writer& archive, const std::string& name, const LogItem& item,
                       zip::Writer::Time modified);

}  // namespace diagnostic_provider

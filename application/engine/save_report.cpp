/*
 * Reduces a series of save results to one message for each run of failures.
 */
#include "application/engine/save_report.h"

#include "application/engine/announce.h"

namespace Ostrel {

void SaveReport::note(bool isSaved, const std::string& path, std::source_location where) {
    // With the results failed, failed, saved, failed, the first and the last are announced.
    if (!isSaved && !std::exchange(m_hasFailed, true))
        announce(Common::Log::Error,
                 m_what + " could not be saved to \"" + path +
                     "\". Make sure that the file can be written and that there is space left.",
                 where);
    if (isSaved)
        m_hasFailed = false;
}

} // namespace Ostrel

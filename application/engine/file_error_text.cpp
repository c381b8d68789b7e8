/*
 * Looks up the message for a file error code in a table.
 */
#include "application/engine/file_error_text.h"

#include <array>

QString CommonQt::fileErrorText(int error) {
    // The index is the value of QFileDevice::FileError, so the order must match that enumeration:
    // 0 is NoError, 5 is OpenError and 14 is CopyError.
    static constexpr std::array texts{
        "",
        "An error occurred when reading from the file.",
        "An error occurred when writing to the file.",
        "A fatal error occurred.",
        "A system resource error occurred.",
        "The file could not be opened.",
        "The operation was aborted.",
        "A timeout occurred.",
        "An unspecified error occurred.",
        "The file could not be removed.",
        "The file could not be renamed.",
        "The position in the file could not be changed.",
        "The file could not be resized.",
        "The file could not be accessed.",
        "The file could not be copied.",
    };
    // With 15 texts, codes from 0 to 14 are found. Others, such as -1 or 15, get the general
    // message.
    if (error < 0 || error >= int(texts.size()))
        return "An unknown file system error has occurred";
    return texts[error];
}

/*
 * Converts strings to and from the fixed-size blocks in archives, choosing the encoding by whether
 * the bytes are valid UTF-8.
 */
#include "application/engine/cameras/stored_blocks.h"

#include "common/system/text.h"

#include <QTextCodec>

namespace Ostrel {

QVQString::Block QVQString::toBlock() const {
    Block block{};
    Common::toNarrow(text.toStdU16String().c_str(), block.data(), block.size());
    return block;
}

QString QVQString::fromBlock(const Block& block) {
    // Without a terminating zero, the whole block is the text.
    const auto length = static_cast<int>(std::find(block.begin(), block.end(), 0) - block.begin());
    QTextCodec::ConverterState state;
    const QString text = QTextCodec::codecForName("UTF-8")->toUnicode(block.data(), length, &state);
    // An incomplete character at the end also counts as invalid: a Latin-1 text that ends with the
    // byte 0xE9 leaves `remainingChars` above 0.
    const bool isUtf8 = state.invalidChars == 0 && state.remainingChars == 0;
    return isUtf8 ? text : QString::fromLatin1(block.data(), length);
}

} // namespace Ostrel

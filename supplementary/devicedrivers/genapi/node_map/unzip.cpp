#include "supplementary/devicedrivers/genapi/node_map/unzip.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <QtEndian>

#include <zlib.h>

#include <algorithm>
#include <memory>

namespace GenApi {

namespace {

using GenICam_3_1::LogicalErrorException;

[[noreturn]] void damaged() {
    throw LogicalErrorException("The camera's description is a damaged ZIP file.");
}
[[noreturn]] void tooLarge() {
    throw LogicalErrorException("The camera's description is too large: more than " +
                                std::to_string(maxDescriptionSize >> 20) + " MiB.");
}

/// A record in the ZIP file. The constructor checks that the record doesn't extend beyond the end of the
/// file.
class Record {
public:
    Record(const QByteArray& file, std::int64_t offset, const char* signature, int size)
        : m_bytes(file.constData() + offset) {
        if (offset < 0 || offset > file.size() - size || !std::equal(signature, signature + 4, m_bytes))
            damaged();
    }
    std::uint16_t u16(int offset) const { return qFromLittleEndian<std::uint16_t>(m_bytes + offset); }
    std::uint32_t u32(int offset) const { return qFromLittleEndian<std::uint32_t>(m_bytes + offset); }

private:
    const char* m_bytes;
};

QByteArray inflated(const char* bytes, std::size_t size) {
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes));
    stream.avail_in = uInt(size);
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK)
        throw std::bad_alloc();
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> end(&stream, inflateEnd);

    QByteArray result;
    for (int status = Z_OK; status != Z_STREAM_END;) {
        const int filled = result.size();
        if (std::size_t(filled) >= maxDescriptionSize)
            tooLarge();
        result.resize(std::clamp<int>(2 * filled, 1 << 18, maxDescriptionSize));
        stream.next_out = reinterpret_cast<Bytef*>(result.data() + filled);
        stream.avail_out = uInt(result.size() - filled);
        status = inflate(&stream, Z_NO_FLUSH);
        result.chop(int(stream.avail_out));
        if (status != Z_OK && status != Z_STREAM_END)
            damaged();
    }
    return result;
}

} // namespace

bool isZip(const QByteArray& file) {
    return file.startsWith("PK\3\4");
}

QByteArray unzipDescription(const QByteArray& file) {
    const Record directoryEnd(file, file.lastIndexOf("PK\5\6"), "PK\5\6", 22);
    std::int64_t offset = directoryEnd.u32(16);
    for (int entries = directoryEnd.u16(10); entries > 0; --entries) {
        const Record entry(file, offset, "PK\1\2", 46);
        const int nameLength = entry.u16(28);
        const bool isXml = file.mid(int(offset) + 46, nameLength).toLower().endsWith(".xml");
        offset += 46 + nameLength + entry.u16(30) + entry.u16(32);
        if (!isXml)
            continue;

        const std::int64_t header = entry.u32(42);
        const Record local(file, header, "PK\3\4", 30);
        const std::int64_t begin = header + 30 + local.u16(26) + local.u16(28);
        const std::int64_t size = entry.u32(20);
        if (begin + size > file.size())
            damaged();
        if (entry.u32(24) > maxDescriptionSize)
            tooLarge();
        enum Method { Stored = 0, Deflated = 8 };
        const int method = entry.u16(10);
        if (method != Stored && method != Deflated)
            damaged();
        const QByteArray content = method == Stored ? file.mid(int(begin), int(size))
                                                    : inflated(file.constData() + begin, std::size_t(size));
        if (crc32(0, reinterpret_cast<const Bytef*>(content.constData()), uInt(content.size())) !=
            entry.u32(16))
            damaged();
        return content;
    }
    throw LogicalErrorException("The camera's description is a ZIP file without an XML file.");
}

} // namespace GenApi

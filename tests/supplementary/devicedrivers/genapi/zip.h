/*
 * Packs data into a ZIP file in memory. The content is compressed first, because both headers in
 * front of the name state its packed size.
 */
#pragma once

#include <QByteArray>
#include <QtEndian>

#include <zlib.h>

/// Returns a ZIP file with one entry, like the descriptions in cameras. `stated` is the unpacked size that
/// the file specifies, or -1 for the real size.
inline QByteArray zipped(const QByteArray& content, const QByteArray& name = "camera.xml",
                         qint64 stated = -1) {
    z_stream stream{};
    // Negative window bits give a raw deflate stream without zlib's header, as ZIP files need it.
    deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    // With room for the worst case, a single call of `deflate` with `Z_FINISH` completes the
    // stream.
    QByteArray packed(int(deflateBound(&stream, uLong(content.size()))), 0);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(content.constData()));
    stream.avail_in = uInt(content.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = uInt(packed.size());
    deflate(&stream, Z_FINISH);
    packed.resize(int(stream.total_out));
    deflateEnd(&stream);

    const auto number = [](auto value) {
        QByteArray bytes(sizeof value, 0);
        qToLittleEndian(value, bytes.data());
        return bytes;
    };
    const auto u16 = [&](int value) { return number(quint16(value)); };
    const auto u32 = [&](qint64 value) { return number(quint32(value)); };
    // The fields that the local header and the directory share, from the required version to the
    // length of the name. A false `stated` changes only the unpacked size here, not the data.
    const QByteArray common =
        u16(20) + u16(0) + u16(Z_DEFLATED) + u32(0) +
        u32(crc32(0, reinterpret_cast<const Bytef*>(content.constData()), uInt(content.size()))) +
        u32(packed.size()) + u32(stated < 0 ? content.size() : stated) + u16(name.size());
    const QByteArray local = "PK\3\4" + common + u16(0) + name + packed;
    // The last number is the position of the local header, 0 because the file begins with it.
    const QByteArray directory =
        "PK\1\2" + u16(20) + common + u16(0) + u16(0) + u16(0) + u16(0) + u32(0) + u32(0) + name;
    return local + directory + "PK\5\6" + u16(0) + u16(0) + u16(1) + u16(1) + u32(directory.size()) +
           u32(local.size()) + u16(0);
}

/*
 * Parses an RTSP message in one pass: the status line, the headers up to an empty line, and the
 * rest as the body. A body that is SDP, or has no stated type, is also split into its fields.
 * Malformed header and SDP lines are skipped, so errors surface only when a caller asks for a
 * required header that isn't there.
 */
#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_parser.h"

#include "common/system/raise.h"

#include <algorithm>
#include <cctype>

namespace {

bool isNameCharacter(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_';
}

/// Returns the text from `position` to the next line feed, and moves `position` to the next line.
QByteArray takeLine(const QByteArray& text, int& position) {
    const int end = text.indexOf('\n', position);
    QByteArray line = text.mid(position, end < 0 ? -1 : end - position);
    // At the end of the text, further calls return empty lines, which ends the loops below even if
    // the closing empty line is missing.
    position = end < 0 ? text.size() : end + 1;
    return line.replace('\r', "");
}

} // namespace

RtspParser::RtspParser(const QByteArray& message) {
    int position = 0;
    const QByteArray statusLine = takeLine(message, position);
    // Both are 0 if the space isn't found. In "RTSP/1.0 404 Not Found", they are 9 and 13, so the
    // code has 13 - 1 - 9 = 3 characters.
    const int code = statusLine.indexOf(' ') + 1, reason = statusLine.indexOf(' ', code) + 1;
    // A request ends with the protocol version, whereas a response begins with it.
    m_isRequest = statusLine.split(' ').last().startsWith("RTSP/");
    if (code > 0 && !m_isRequest) {
        m_statusCode = statusLine.mid(code, reason > 0 ? reason - 1 - code : -1).toInt();
        m_reasonPhrase = reason > 0 ? statusLine.mid(reason) : QByteArray();
    }

    for (QByteArray line = takeLine(message, position); !line.isEmpty(); line = takeLine(message, position))
        readHeader(line);
    m_body = message.mid(position);
    const QList<QByteArray> types = headers("Content-Type");
    if (types.isEmpty() || types.last().split(';').first().trimmed().toLower() == "application/sdp")
        readSdp();
}

void RtspParser::readHeader(const QByteArray& line) {
    // An indented line continues the header above it. If that one was rejected, its continuation
    // is dropped too, instead of being added to an earlier header.
    if (std::isspace(static_cast<unsigned char>(line[0]))) {
        if (m_isHeaderOpen)
            m_headers.back().second += ' ' + line.trimmed();
        return;
    }
    const int colon = line.indexOf(':');
    m_isHeaderOpen = colon > 0 && colon + 1 < line.size() &&
                     std::all_of(line.begin(), line.begin() + colon, isNameCharacter);
    if (m_isHeaderOpen)
        m_headers.emplace_back(line.left(colon), line.mid(colon + 1).trimmed());
}

void RtspParser::readSdp() {
    int position = 0;
    for (QByteArray line = takeLine(m_body, position); !line.isEmpty(); line = takeLine(m_body, position)) {
        if (line.size() < 3 || line[1] != '=')
            continue;
        // Only attributes have names: "a=rtpmap:96 H264/90000" gives the name "rtpmap" and the
        // value "96 H264/90000". "a=recvonly" has only a value.
        const int colon = line[0] == 'a' ? line.indexOf(':') : -1;
        const bool hasName = colon > 2 && colon + 1 < line.size();
        m_sdp.push_back({line[0], hasName ? line.mid(2, colon - 2) : QByteArray(),
                         line.mid(hasName ? colon + 1 : 2).trimmed()});
    }
}

QList<QByteArray> RtspParser::headers(const QByteArray& name) const {
    QList<QByteArray> values;
    for (const auto& [headerName, value] : m_headers)
        if (headerName.compare(name, Qt::CaseInsensitive) == 0)
            values.append(value);
    return values;
}

QByteArray RtspParser::optionalHeader(const QByteArray& name) const {
    const QList<QByteArray> values = headers(name);
    // If a header is repeated, the last one counts.
    return values.isEmpty() ? QByteArray() : values.last();
}

QByteArray RtspParser::header(const QByteArray& name) const {
    if (headers(name).isEmpty())
        Common::raiseUnlogged("Could not find header field \"" + name.toStdString() + '"');
    return optionalHeader(name);
}

QByteArray RtspParser::session() const {
    // Parameters may follow the ID: "1234;timeout=60" gives "1234".
    return header("Session").split(';').first().trimmed();
}

#pragma once

#include <QByteArray>
#include <QList>

#include <utility>
#include <vector>

/// A message from a camera: the reply to a request, or a request by the camera. Ignores everything that can't
/// be parsed.
class RtspParser {
public:
    /// A line of a stream's description. Only those of the form "a=name:value" have a name.
    struct SdpLine {
        char type;
        QByteArray attribute;
        QByteArray value;
    };

    explicit RtspParser(const QByteArray& message);

    bool isRequest() const { return m_isRequest; }
    /// Returns 0 if the message isn't a valid reply.
    int statusCode() const { return m_statusCode; }
    const QByteArray& reasonPhrase() const { return m_reasonPhrase; }
    const QByteArray& body() const { return m_body; }
    /// The lines of the stream's description. Empty if the body has another type. A body without a type is
    /// accepted.
    const std::vector<SdpLine>& sdp() const { return m_sdp; }

    /// Returns the values of all headers with this name. Upper and lower case don't matter.
    QList<QByteArray> headers(const QByteArray& name) const;
    /// Returns the last header with this name. Throws an exception if there is none.
    QByteArray header(const QByteArray& name) const;
    /// Returns the last header with this name, or an empty array if there is none.
    QByteArray optionalHeader(const QByteArray& name) const;
    /// Returns the session's identifier, without the other parameters of the header.
    QByteArray session() const;

private:
    void readHeader(const QByteArray& line);
    void readSdp();

    bool m_isRequest = false;
    int m_statusCode = 0;
    QByteArray m_reasonPhrase;
    std::vector<std::pair<QByteArray, QByteArray>> m_headers;
    /// True if a line that begins with a space continues the previous header.
    bool m_isHeaderOpen = false;
    QByteArray m_body;
    std::vector<SdpLine> m_sdp;
};

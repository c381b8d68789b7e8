#pragma once

#include <QByteArray>
#include <QList>

#include <utility>
#include <vector>

/// A camera's answer to a request, or a request of its own. Whatever can't be understood of it is left out.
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
    /// 0 when the answer is none.
    int statusCode() const { return m_statusCode; }
    const QByteArray& reasonPhrase() const { return m_reasonPhrase; }
    const QByteArray& body() const { return m_body; }
    /// Empty unless the body is a stream's description, or of no type.
    const std::vector<SdpLine>& sdp() const { return m_sdp; }

    /// Of all headers with this name, in any case.
    QList<QByteArray> headers(const QByteArray& name) const;
    /// The last one; raises when there is none.
    QByteArray header(const QByteArray& name) const;
    /// The same; empty when there is none.
    QByteArray optionalHeader(const QByteArray& name) const;
    /// The session's identifier, without what else stands there.
    QByteArray session() const;

private:
    void readHeader(const QByteArray& line);
    void readSdp();

    bool m_isRequest = false;
    int m_statusCode = 0;
    QByteArray m_reasonPhrase;
    std::vector<std::pair<QByteArray, QByteArray>> m_headers;
    /// Lines that begin with a blank continue the one before.
    bool m_isHeaderOpen = false;
    QByteArray m_body;
    std::vector<SdpLine> m_sdp;
};

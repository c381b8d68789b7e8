#include "supplementary/devicedrivers/rtspcam/camera_url.h"

#include <QHostAddress>
#include <QList>

#include <cctype>

namespace {

/// Returns the offset of the host.
int hostStart(const QByteArray& url) {
    const int slashes = url.indexOf("//");
    return slashes < 0 ? 0 : slashes + 2;
}

/// Returns the offset of the path, or the length of the URL if it has no path.
int pathStart(const QByteArray& url) {
    const int slash = url.indexOf('/', hostStart(url));
    return slash < 0 ? url.size() : slash;
}

/// Returns true if an IPv4 address, with or without a port, begins at `start` and ends before the next slash.
bool hasAddress(const QByteArray& url, int start) {
    const int slash = url.indexOf('/', start);
    const QList<QByteArray> parts = url.mid(start, slash < 0 ? -1 : slash - start).split(':');
    // Qt also accepts a single number as an address.
    return parts.first().count('.') == 3 &&
           QHostAddress(QString::fromUtf8(parts.first())).protocol() == QAbstractSocket::IPv4Protocol &&
           (parts.size() == 1 || (parts.size() == 2 && parts.last().toUShort() != 0));
}

/// Returns the offset of the at sign after the user name and the password, or -1 if there is none. Both may
/// contain other at signs, and slashes. If there is no address after any at sign, returns the last one,
/// because otherwise messages could show a part of the password.
int credentialsEnd(const QByteArray& url) {
    const int start = hostStart(url), last = url.lastIndexOf('@');
    if (last < start || hasAddress(url, start))
        return -1;
    for (int at = last; at >= start; at = at > 0 ? url.lastIndexOf('@', at - 1) : -1)
        if (hasAddress(url, at + 1))
            return at;
    return last;
}

/// Replaces codes such as "%40" for an at sign, as video players do. Other percent signs stay unchanged.
QByteArray decoded(const QByteArray& text) {
    const auto isDigit = [&](int i) {
        return i < text.size() && std::isxdigit(static_cast<unsigned char>(text[i]));
    };
    QByteArray result;
    for (int i = 0; i < text.size(); ++i) {
        const bool isCode = text[i] == '%' && isDigit(i + 1) && isDigit(i + 2);
        result += isCode ? char(text.mid(i + 1, 2).toInt(nullptr, 16)) : text[i];
        i += isCode ? 2 : 0;
    }
    return result;
}

QByteArray encoded(QByteArray text) {
    for (const char* mark : {"%", "@", ":", "/"})
        text.replace(mark, '%' + QByteArray(mark).toHex().toUpper());
    return text;
}

} // namespace

CameraUrl::CameraUrl(const QByteArray& fullUrl) : url(fullUrl.trimmed()) {
    const int start = hostStart(url), at = credentialsEnd(url);
    if (at >= start) {
        const QByteArray credentials = url.mid(start, at - start), name = credentials.split(':').first();
        user = decoded(name);
        password = decoded(credentials.mid(name.size() + 1));
        url.remove(start, at + 1 - start);
    }
    url.replace(' ', "%20"); // a space would end the URL in requests
}

QByteArray CameraUrl::hostAndPort() const {
    return url.mid(hostStart(url), pathStart(url) - hostStart(url));
}

QByteArray CameraUrl::withoutPort() const {
    const int colon = url.indexOf(':', hostStart(url)), path = pathStart(url);
    return colon < 0 || colon > path ? url : url.left(colon) + url.mid(path);
}

QByteArray CameraUrl::withoutPassword() const {
    return user.isEmpty() ? url : QByteArray(url).insert(hostStart(url), encoded(user) + '@');
}

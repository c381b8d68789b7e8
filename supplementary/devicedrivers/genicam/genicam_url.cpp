#include "supplementary/devicedrivers/genicam/genicam_url.h"

#include <QStringList>

bool GenicamUrl::parse(GenicamUrl& url, const QByteArray& text) {
    url = {};
    // The string ends at the first 0, and the register may contain other data after it. The part after "?" is
    // only a version.
    const QStringList parts = QString::fromLatin1(text.constData()).section('?', 0, 0).split(':');
    if (parts.size() < 2 || parts[0].compare("local", Qt::CaseInsensitive) != 0)
        return false;
    const QStringList file = parts[1].split(';');
    url.m_fileName = file[0].section('/', -1).section('\\', -1);
    url.m_address = file.value(1).toUInt(nullptr, 16);
    url.m_length = file.value(2).toUInt(nullptr, 16);
    const QString ending = url.m_fileName.section('.', -1).toLower();
    if (url.m_fileName.contains('.') && url.m_length != 0)
        url.m_fileType = ending == "xml" ? Xml : ending == "zip" ? Zip : Unusable;
    return url.m_fileType != Unusable;
}

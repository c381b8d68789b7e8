#pragma once

#include <QByteArray>
#include <QString>

#include <cstdint>

/// Where a GigE Vision camera keeps its description, as it says itself: "Local:Cam.zip;8000;1A2B".
class GenicamUrl {
public:
    enum FileType : int { Unusable = 0, Xml = 112, Zip = 113 };

    /// False: it names no file in the camera's memory that could be used.
    static bool parse(GenicamUrl& url, const QByteArray& text);

    /// Without a folder, whatever the camera said.
    const QString& fileName() const { return m_fileName; }
    FileType fileType() const { return m_fileType; }
    std::uint32_t address() const { return m_address; }
    std::uint32_t length() const { return m_length; }

private:
    QString m_fileName;
    FileType m_fileType = Unusable;
    std::uint32_t m_address = 0;
    std::uint32_t m_length = 0;
};

// Creates the program's icons from vector images, and the list of them for Qt's resources:
//   render_icons icons.txt <icon theme> <our own pictures> <output folder>
//
// Each line of icons.txt contains the name of a resource, the image to use and, optionally, a second image
// for its lower right corner. "actions/zoom-in" is an image of the theme. "devices/22/camera-video" is the
// theme's drawing for size 22, which is then used for all sizes. "ostrel" is one of our own images.

#include <QBuffer>
#include <QDir>
#include <QGuiApplication>
#include <QPainter>
#include <QSvgRenderer>
#include <QtEndian>

#include <cstdio>
#include <stdexcept>

namespace {

constexpr int iconSizes[] = {16, 22, 32, 48, 64, 128, 256};
/// The sizes for which the theme has separate drawings.
constexpr int themeSizes[] = {64, 48, 32, 22, 16};

struct Sources {
    QDir theme;
    QDir own;

    /// Returns the drawing for `size` or the next smaller size. If there is none, returns a larger one.
    QString find(const QString& picture, int size) const {
        const int slash = picture.indexOf('/');
        if (slash < 0)
            return own.filePath(picture + ".svg");
        if (picture.count('/') == 2)
            return theme.filePath(picture + ".svg");
        for (const bool smaller : {true, false})
            for (const int themeSize : themeSizes) {
                const QString path = theme.filePath(
                    QString("%1/%2%3.svg").arg(picture.left(slash)).arg(themeSize).arg(picture.mid(slash)));
                if ((themeSize <= size) == smaller && QFile::exists(path))
                    return path;
            }
        throw std::runtime_error("There is no picture " + picture.toStdString());
    }
};

void draw(QPainter& painter, const QString& path, const QRectF& area) {
    QSvgRenderer picture(path);
    if (!picture.isValid())
        throw std::runtime_error("Can't read " + path.toStdString());
    picture.setAspectRatioMode(Qt::KeepAspectRatio);
    picture.render(&painter, area);
}

QByteArray png(const Sources& sources, const QStringList& pictures, const QSize& size) {
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    draw(painter, sources.find(pictures[0], size.height()), image.rect());
    if (pictures.size() > 1) {
        const double badge = size.height() * 0.5;
        draw(painter, sources.find(pictures[1], int(badge)),
             {size.width() - badge, size.height() - badge, badge, badge});
    }
    painter.end();
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, "PNG");
    return bytes;
}

/// Returns an icon file with an image for each size.
QByteArray ico(const Sources& sources, const QStringList& pictures) {
    QByteArray header, images;
    const auto append = [&header](auto number) {
        number = qToLittleEndian(number);
        header.append(reinterpret_cast<const char*>(&number), sizeof number);
    };
    append(quint16(0));
    append(quint16(1));
    append(quint16(std::size(iconSizes)));
    for (const int size : iconSizes) {
        const QByteArray image = png(sources, pictures, {size, size});
        // The size 256 is stored as 0.
        append(quint8(size));
        append(quint8(size));
        append(quint16(0));
        append(quint16(1));
        append(quint16(32));
        append(quint32(image.size()));
        append(quint32(6 + 16 * std::size(iconSizes) + images.size()));
        images += image;
    }
    return header + images;
}

void write(const QString& path, const QByteArray& bytes) {
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    if (!file.open(QFile::WriteOnly) || file.write(bytes) != bytes.size())
        throw std::runtime_error("Can't write " + path.toStdString());
}

void render(const QString& table, const Sources& sources, const QDir& output) {
    QFile file(table);
    if (!file.open(QFile::ReadOnly))
        throw std::runtime_error("Can't read " + table.toStdString());
    QByteArray resources = "<RCC><qresource>\n";
    while (!file.atEnd()) {
        const QString line = QString::fromUtf8(file.readLine()).section('#', 0, 0).simplified();
        if (line.isEmpty())
            continue;
        QStringList pictures = line.split(' ');
        const QString resource = pictures.takeFirst();
        if (pictures.isEmpty())
            throw std::runtime_error("No picture for " + resource.toStdString());
        // Qt uses "name@2x.png" instead of "name.png" on screens with a scale above 100%.
        const QSize ownSize = QSvgRenderer(sources.find(pictures[0], 64)).defaultSize() *
                              (resource.endsWith("@2x.png") ? 2 : 1);
        write(output.filePath(resource), resource.endsWith(".ico")
                                             ? ico(sources, pictures)
                                             : png(sources, pictures, ownSize.expandedTo({64, 64})));
        resources += "  <file>" + resource.toUtf8() + "</file>\n";
    }
    write(output.filePath("images.qrc"), resources + "</qresource></RCC>\n");
}

} // namespace

int main(int argc, char** argv) {
    QGuiApplication application(argc, argv);
    try {
        const QStringList arguments = application.arguments();
        render(arguments.at(1), {arguments.at(2), arguments.at(3)}, arguments.at(4));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "render_icons: %s\n", error.what());
        return 1;
    }
}

// markdown_to_pdf <text.md> <output.pdf>

#include <QFile>
#include <QGuiApplication>
#include <QPdfWriter>
#include <QTextBlock>
#include <QTextDocument>

#include <cstdio>

int main(int argc, char** argv) {
    QGuiApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    // A missing argument gives an empty file name, which can't be opened, so it ends in the error
    // below.
    QFile text(arguments.value(1));
    QFile output(arguments.value(2));
    // The text comes first: if it can't be opened, `output` isn't touched, and an existing PDF
    // keeps its content.
    if (!text.open(QFile::ReadOnly) || !output.open(QFile::WriteOnly)) {
        std::fprintf(stderr, "markdown_to_pdf: can't open %s\n",
                     qPrintable(text.isOpen() ? output.fileName() : text.fileName()));
        return 1;
    }
    QTextDocument document;
    document.setDefaultFont(QFont("Liberation Sans", 11));
    document.setMarkdown(QString::fromUtf8(text.readAll()));
    QPdfWriter writer(&output);
    writer.setPageSize(QPageSize(QPageSize::A4));
    writer.setTitle(document.firstBlock().text());
    document.print(&writer);
    return 0;
}

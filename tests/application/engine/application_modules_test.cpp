/*
 * Checks which modules Application lists for each type and with which labels, and how conversion
 * filters and their settings are found by name. The first test places files in the program folder,
 * so it holds ProgramFolderLock and removes them at its end.
 */
#include "application/engine/application.h"
#include "tests/print_qt.h"
#include "tests/program_folder_lock.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>

using namespace Ostrel;
using namespace testing;

namespace {

using Module = QPair<QString, QString>;

TEST(ApplicationModules, ListsModulesWithTheirLabels) {
    const ProgramFolderLock lock;
    const QString program = QCoreApplication::applicationDirPath();
    const QString description = program + "/DeviceDrivers/bare_driver.inf";
    const QString addedFilter = program + "/FileFilters/added_later.so";
    QFile file(description);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("Name=Bare driver");
    // Closed before the listing, so that the buffered text is on disk when the label is read.
    file.close();

    const Application application;
    EXPECT_THAT(application.modules(Application::DeviceDriver),
                IsSupersetOf({Module("bare_driver.dll", "Bare driver"), Module("fake_camera.dll", "")}));
    EXPECT_THAT(application.modules(Application::CompressionFilter),
                ElementsAre(Module("bare_codec.dll", ""), Module("fake_codec.dll", "Fake codec")));
    EXPECT_THAT(application.modules(Application::ModuleType(4)), IsEmpty());

    const auto filters = application.modules(Application::FileFilter);
    EXPECT_THAT(filters, Contains(Module("fake_export_filter.dll", "fake export filter")));
    // The temporary QFile creates an empty file and closes it at once. An Application that has
    // already listed the filters repeats its list, while a new one finds the file and labels it
    // with its name, blanks instead of underscores.
    ASSERT_TRUE(QFile(addedFilter).open(QIODevice::WriteOnly));
    EXPECT_EQ(application.modules(Application::FileFilter), filters);
    EXPECT_THAT(Application().modules(Application::FileFilter),
                Contains(Module("added_later.dll", "added later")));
    QFile::remove(description);
    QFile::remove(addedFilter);
}

TEST(ApplicationModules, ListsConversionFiltersAndTheirSettings) {
    const Application application;
    const auto filters = application.conversionFilters();
    // The list has the name in small letters, yet the settings are also found under "Test filter".
    EXPECT_TRUE(filters.find("test filter") != filters.end());
    const auto settings = application.conversionFilterSettingsInfo("Test filter");
    EXPECT_TRUE(settings.find("Factor") != settings.end());
    // A name with a path in it must raise an error with some text.
    EXPECT_NE(raisedText([&] { application.conversionFilterSettingsInfo("../test filter"); }), "");
}

} // namespace

/*
 * Checks how INI settings are parsed, converted, shared and written back, and how the registry
 * format maps keys to folders. Each test has its own data folder, so the file it writes is the one
 * that the settings load. Reads through value() use a short-lived instance, which matters because
 * a living instance keeps its loaded values and hides later changes to the file.
 */
#include "common/misb/settings.h"
#include "tests/common/misb/program_data.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

using Common::Settings;

namespace {

class MisbSettings : public testing::Test {
protected:
    // The type of the fallback selects the conversion. The instance ends with the call, so the
    // next call reads the file again unless another instance is still alive.
    template <typename T>
    T value(const char* group, const char* key, const T& fallback) {
        Settings settings(Settings::misbFile(), Settings::IniFormat);
        settings.beginGroup(group);
        return settings.value(key, fallback);
    }

    ProgramData data;
};

} // namespace

TEST_F(MisbSettings, ReadsValuesOfEachSupportedType) {
    data.write("; for the lab\r\n"
               "[Decoder]\r\n"
               "EnableHardware=TRUE\r\n"
               "One=1\r\n"
               "\r\n"
               "BitStreamSize = 5 \r\n"
               "Minus=-1\r\n"
               "Commented=5 ;x\r\n"
               "Large=18446744073709551615\r\n"
               "Double=\" a b \"\r\n"
               "Single='it\\'s'\r\n"
               "[A/B]\r\n"
               "Key=nested\r\n");
    EXPECT_TRUE(value("Decoder", "EnableHardware", false));
    // A "1" doesn't count as true, and the result is false instead of the fallback.
    EXPECT_FALSE(value("Decoder", "One", true));
    EXPECT_TRUE(value("Decoder", "Missing", true));
    EXPECT_EQ(value("Decoder", "BitStreamSize", 1u), 5u);
    // For an unsigned 32-bit type, -1 wraps around to 2^32 - 1.
    EXPECT_EQ(value("Decoder", "Minus", 1u), 4294967295u);
    EXPECT_EQ(value("Decoder", "Minus", 1), -1);
    // A semicolon after a value starts no comment, so "5 ;x" is converted as a whole and rejected.
    EXPECT_THAT([&] { value("Decoder", "Commented", 1u); },
                testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr(
                    "misb.ini\" has \"5 ;x\" for \"Commented\" in [Decoder], where a number belongs.")));
    EXPECT_EQ(value("Decoder", "Large", std::uint64_t(0)), 18446744073709551615u);
    EXPECT_EQ(value("Decoder", "Double", Bastra::String()), " a b ");
    // The outer quotes are removed, but the backslash stays in the value.
    EXPECT_EQ(value("Decoder", "Single", Bastra::String()), "it\\'s");

    // Nested groups are joined to "A/B". After endGroup() the lookup is in "A", which has no
    // "Key".
    Settings settings(Settings::misbFile(), Settings::IniFormat);
    settings.beginGroup("A");
    settings.beginGroup("B");
    EXPECT_EQ(settings.value("Key", Bastra::String()), "nested");
    settings.endGroup();
    EXPECT_EQ(settings.value("Key", Bastra::String("none")), "none");
}

/// Requesting a group that the file doesn't have must not destroy anything in the file.
TEST_F(MisbSettings, RewritesTheFileOnlyIfItWasReadCompletely) {
    // A null "after" means that the file must stay byte for byte the same. The second case shows a
    // full rewrite: keys are sorted, a comment moves with the key below it, and quotes become
    // double quotes.
    const struct {
        const char *before, *after;
    } cases[] = {
        {"", "[Encoder]\n\n"},
        {"; a\n;b\n[Decoder]\nZ=1\n;c\nA=' x'\n", "; a\n; b\n[Decoder]\n; c\nA=\" x\"\nZ=1\n\n[Encoder]\n\n"},
        {"[Encoder]\nA  =  1\n", nullptr}, // nothing new
        {"A=1\n[Decoder]\n", nullptr},
        {"[Decoder]\nA=1\n B=2\nC=3\n", nullptr},
        {"[Decoder]\n_A=1\n", nullptr},
        {"[Decoder\nA=1\n", nullptr},
        {"[Decoder]\nA='1\n", nullptr},
        {"[Decoder]\nA='1' and more\n", nullptr},
        {"[Decoder]\nA\n", nullptr},
        {"[Decoder]\nA=1\nA=2\n", nullptr},
        {"[Decoder]\nA=1\n[Decoder]\nB=2\n", nullptr},
        {"[Decoder]\nA=1\n; the end\n", nullptr},
    };
    for (const auto& [before, after] : cases) {
        data.write(before);
        EXPECT_EQ(value("Encoder", "Implementation", 4u), 4u);
        EXPECT_EQ(data.read(), after ? after : before);
    }
}

TEST_F(MisbSettings, SharesLoadedValuesBetweenInstances) {
    data.write("[Decoder]\nA=1\n");
    // Has to stay alive during the second write, since its loaded values are the ones that value()
    // must find.
    Settings first(Settings::misbFile(), Settings::IniFormat);
    data.write("[Decoder]\nA=2\n");
    EXPECT_EQ(value("Decoder", "A", 0), 1);
}

TEST_F(MisbSettings, CreatesFoldersForRegistryKeys) {
    {
        Settings registry("SOFTWARE\\Ventrock/MISB", Settings::RegistryFormat);
        registry.beginGroup("Decoder");
        EXPECT_EQ(raisedText([&] { registry.value("A", 1); }), "Method not supported for registry settings");
    }
    EXPECT_TRUE(QDir(data.path() + "/SOFTWARE/Ventrock/MISB/Decoder").exists());
    QFile(data.path() + "/file").open(QIODevice::WriteOnly);
    // The message names "file", the part of the path that is in the way, and not the whole key.
    EXPECT_EQ(raisedText([] { Settings("file\\key", Settings::RegistryFormat); }),
              "Could not open registry key \"file\". Not a directory");
}

TEST_F(MisbSettings, ReportsUnsupportedFormatsKeysAndTypes) {
    EXPECT_EQ(raisedText([] { Settings("a", 2); }), "Unsupported settings format.");
    EXPECT_EQ(raisedText([] { Settings("\\/", Settings::RegistryFormat); }),
              "Invalid registry path specified.");
    EXPECT_EQ(raisedText([&] { value("Decoder", "Bit Rate", 1); }),
              "Settings key names must not contain spaces (key name used is \"Bit Rate\")");
    data.write("[Decoder]\nA=1\n");
    // The unsigned 64-bit type can be read, but the signed one is refused even for a valid number.
    EXPECT_EQ(raisedText([&] { value("Decoder", "A", std::int64_t(1)); }),
              "Value type is not supported for this operation.");
}

// An invalid description must lead to an error message, and never to a crash.

#include "every_kind.h"
#include "use_everything.h"
#include "zip.h"

#include <gmock/gmock.h>

#include <random>

using namespace GenApi;
using testing::Contains;
using testing::HasSubstr;

namespace {

// Returns the error message, or "loads" if there was none. No expected sentence occurs in "loads",
// so a file that is accepted by mistake fails the test with a readable message. Exceptions of
// other types aren't caught and fail the test as well.
std::string loadingFails(const QByteArray& file) {
    try {
        const NodeMap map(file);
        return "loads";
    } catch (const GenICam_3_1::LogicalErrorException& problem) {
        return problem.what();
    }
}

// Adds the port "Device", to which the registers in these tests refer.
QByteArray described(const QByteArray& nodes) {
    return "<RegisterDescription>" + nodes + "<Port Name=\"Device\"/></RegisterDescription>";
}

} // namespace

TEST(NodeMap, RejectsInvalidDescriptionFiles) {
    const QByteArray zip = zipped(everyKind());
    QByteArray changed = zip;
    // Flips four bits of the byte in the middle, so it differs from the original whatever it was.
    // The length of the file stays the same, unlike in the case of the truncated one.
    changed[changed.size() / 2] = char(changed[changed.size() / 2] ^ 0x55);
    // Some files are small but would grow. In the last one, `a` has 10 characters and each further
    // entity repeats the one before it 8 times, so `f` stands for 10 * 8^5 = 327,680 characters.
    // In the StructReg, a copy of the tooltip for each of the 10,000 entries would take 100
    // million characters.
    const struct {
        QByteArray file;
        const char* sentence;
    } cases[] = {
        {{}, "can't be used"},
        {"GIF89a", "can't be used"},
        {"<html></html>", "it isn't one of a camera"},
        {everyKind().left(5000), "can't be used"},
        {zip.left(zip.size() / 2), "damaged"},
        {"PK\3\4", "damaged"},
        {changed, "damaged"},
        {zipped(everyKind(), "readme.txt"), "without an XML file"},
        {zipped(everyKind(), "camera.xml", 1 << 30), "too large"},
        {zipped(QByteArray(65 << 20, ' '), "camera.xml", 1000), "too large"},
        {described("<StructReg><ToolTip>" + QByteArray(10'000, '.') + "</ToolTip>" +
                   QByteArray("<StructEntry Name=\"A\"/>").repeated(10'000) + "</StructReg>"),
         "a StructReg is too long"},
        {"<!DOCTYPE a [<!ENTITY a \"aaaaaaaaaa\"><!ENTITY b \"&a;&a;&a;&a;&a;&a;&a;&a;\">"
         "<!ENTITY c \"&b;&b;&b;&b;&b;&b;&b;&b;\"><!ENTITY d \"&c;&c;&c;&c;&c;&c;&c;&c;\">"
         "<!ENTITY e \"&d;&d;&d;&d;&d;&d;&d;&d;\"><!ENTITY f \"&e;&e;&e;&e;&e;&e;&e;&e;\">]>"
         "<RegisterDescription><Integer Name=\"A\"><Unit>&f;</Unit></Integer></RegisterDescription>",
         "can't be used"},
    };
    for (const auto& [file, sentence] : cases)
        EXPECT_THAT(loadingFails(file), HasSubstr(sentence)) << file.left(40).toStdString();
}

TEST(NodeMap, ReportsInvalidFeatureDefinitionsWhenUsed) {
    // Each of these 90 nodes uses the next one twice. There is no real circle, but calculating
    // every variable anew would need 2^90 readings of A90. The map is expected to give up with the
    // same message as for a circle.
    QByteArray doubling;
    for (int i = 0; i < 90; ++i)
        doubling += QString("<IntSwissKnife Name=\"A%1\"><pVariable Name=\"X\">A%2</pVariable>"
                            "<pVariable Name=\"Y\">A%2</pVariable><Formula>X + Y</Formula></IntSwissKnife>")
                        .arg(i ? QString::number(i) : QString())
                        .arg(i + 1)
                        .toUtf8();
    const QByteArray reg = "<Address>0</Address><AccessMode>RW</AccessMode><pPort>Device</pPort>";
    // The node with the mistake is always reachable through "A", the feature that is used below.
    // Several numbers are at the limits of their types: 0x10000000000 is 2^40, the 1099511627776
    // in the message, and -9223372036854775808 is the smallest 64-bit number, which can't be
    // negated without overflow.
    const struct {
        QByteArray nodes;
        const char* sentence;
    } cases[] = {
        {"<Integer Name=\"A\"><pValue>B</pValue></Integer><Integer Name=\"B\"><pValue>A</pValue></Integer>",
         "leads in circles"},
        {doubling + "<Integer Name=\"A90\"><Value>1</Value></Integer>", "leads in circles"},
        {"<IntSwissKnife Name=\"A\"><Expression Name=\"X\">X + "
         "X</Expression><Formula>X</Formula></IntSwissKnife>",
         "leads in circles"},
        {"<IntReg Name=\"A\"><pAddress>A</pAddress><pLength>A</pLength><pPort>Device</pPort></IntReg>",
         "leads in circles"},
        {"<Register Name=\"A\"><Length>0x10000000000</Length>" + reg + "</Register>",
         "a length of 1099511627776 bytes"},
        {"<StringReg Name=\"A\"><Length>-1</Length>" + reg + "</StringReg>", "a length of -1 bytes"},
        {"<IntReg Name=\"A\"><Length>9</Length>" + reg + "</IntReg>", "a length of 9 bytes"},
        {"<FloatReg Name=\"A\"><Length>5</Length>" + reg + "</FloatReg>", "a length of 5 bytes"},
        {"<MaskedIntReg Name=\"A\"><LSB>3</LSB><MSB>40</MSB>" + reg + "</MaskedIntReg>",
         "bits outside its register"},
        {"<MaskedIntReg Name=\"A\"><Bit>-9223372036854775808</Bit><Endianess>BigEndian</Endianess>" + reg +
             "</MaskedIntReg>",
         "bits outside its register"},
        {"<IntSwissKnife Name=\"A\"><Formula>1 / 0</Formula></IntSwissKnife>", "divides by zero"},
        {"<SwissKnife Name=\"A\"><Formula>1 % 0</Formula></SwissKnife>", "divides by zero"},
        {"<SwissKnife Name=\"A\"><Formula>LN(0)</Formula></SwissKnife>", "has no result"},
        {"<SwissKnife Name=\"A\"><Formula>1 +</Formula></SwissKnife>", "makes no sense: 1 +"},
        {"<SwissKnife Name=\"A\"><Formula>" + QByteArray(100'000, '(') + "</Formula></SwissKnife>",
         "makes no sense: (((("},
        {"<SwissKnife Name=\"A\"><Formula>" + QByteArray(10'000, '-') + "1</Formula></SwissKnife>",
         "makes no sense: ----"},
        {"<SwissKnife Name=\"A\"><Formula>X</Formula></SwissKnife>", "uses \"X\""},
        {"<SwissKnife Name=\"A\"/>", "has no formula"},
        {"<Integer Name=\"A\"><pValue>Gone</pValue></Integer>", "has no \"Gone\""},
        {"<Integer Name=\"A\"><Value>many</Value></Integer>", "\"many\" isn't a number"},
        {"<Integer Name=\"A\"><pValue>Device</pValue></Integer>", "has no value"},
        {"<Boolean Name=\"A\"/>", "has no value"},
    };
    for (const auto& [nodes, sentence] : cases) {
        // This isn't in a try block, because loading must succeed. The mistakes may be reported
        // only when the feature is used.
        NodeMap map(described(nodes));
        map.connectPort(std::make_shared<MemoryPort>(64));
        // Using a feature in every way can give several messages. One of them must have the
        // expected sentence, and others are allowed.
        const std::set<std::string> sentences = useEverything(map, {"A"});
        EXPECT_THAT(sentences, Contains(HasSubstr(sentence))) << nodes.left(100).toStdString();
    }
}

TEST(NodeMap, TimesOutIfAValueNeedsTooManySlowRegisters) {
    QByteArray registers, variables, formula = "0";
    // Makes 500 registers of 4 bytes, at the addresses 0 to 1996, and a formula that adds them
    // all: "0 + R0 + R1" and so on. A single value thus needs 500 separate readings.
    for (int number = 0; number < 500; ++number) {
        const QByteArray name = "R" + QByteArray::number(number);
        registers += "<IntReg Name=\"" + name + "\"><Address>" + QByteArray::number(4 * number) +
                     "</Address><Length>4</Length><pPort>Device</pPort></IntReg>";
        variables += "<pVariable Name=\"" + name + "\">" + name + "</pVariable>";
        formula += " + " + name;
    }
    NodeMap map(described(registers + "<IntSwissKnife Name=\"Width\">" + variables + "<Formula>" + formula +
                          "</Formula></IntSwissKnife>"));
    const auto port = std::make_shared<MemoryPort>(2000);
    // With 20 ms for each register, the sum would take 500 * 20 ms = 10 s. No single reading is
    // slow, so only a limit on the total time can end this.
    port->delay = std::chrono::milliseconds(20);
    map.connectPort(port);
    try {
        CIntegerPtr(map.GetNode("Width"))->GetValue();
        // Reached only if the value was returned in spite of the delays.
        ADD_FAILURE();
    } catch (const GenICam_3_1::LogicalErrorException& problem) {
        EXPECT_THAT(problem.what(), HasSubstr("\"Width\" takes too long"));
    }
}

/// Otherwise, loading a user set would seem to fail although it has succeeded.
TEST(NodeMap, StartsTheTimeoutAfterTheFirstResponse) {
    // Delays only the first reading after `delay` is set and answers later ones at once, like a
    // camera that is busy for a while and then works normally.
    struct BusyPort : MemoryPort {
        using MemoryPort::MemoryPort;
        void read(void* bytes, std::uint64_t address, std::size_t length) override {
            MemoryPort::read(bytes, address, length);
            delay.store({});
        }
    };
    constexpr std::uint32_t isAvailable = 0, load = 4;
    const auto reg = [](const char* name, int address) {
        // Without caching, each use must read the register from the port again. Otherwise `IsDone`
        // could be answered without any response from the port.
        return QByteArray("<IntReg Name=\"") + name + "\"><Address>" + QByteArray::number(address) +
               "</Address><Length>4</Length><Cachable>NoCache</Cachable><AccessMode>RW</AccessMode>"
               "<pPort>Device</pPort></IntReg>";
    };
    NodeMap map(described(reg("IsAvailable", isAvailable) + reg("LoadReg", load) +
                          "<Command Name=\"UserSetLoad\"><pIsAvailable>IsAvailable</pIsAvailable>"
                          "<pValue>LoadReg</pValue><CommandValue>1</CommandValue></Command>"));
    const auto port = std::make_shared<BusyPort>(8);
    port->set(isAvailable, 1);
    map.connectPort(port);
    const CCommandPtr command = map.GetNode("UserSetLoad");
    command->Execute();
    // Plays the part of the camera: the command has written 1 to this register, and another value
    // means that it is finished.
    port->set(load, 0);
    // Set only now, so that the delay affects the first reading by `IsDone` and not the execution.
    // This reading alone takes 2.2 s, and the command must still be reported as done.
    port->delay = std::chrono::milliseconds(2200);
    EXPECT_TRUE(command->IsDone());
}

TEST(NodeMap, BreaksCyclesBetweenCategories) {
    // Root names A twice, A leads back to Root, and B leads back to A. With the repetition and the
    // ways back left out, the chain Root, A, B, C remains.
    const NodeMap map(
        described("<Category Name=\"Root\"><pFeature>A</pFeature><pFeature>A</pFeature></Category>"
                  "<Category Name=\"A\"><pFeature>Root</pFeature><pFeature>B</pFeature></Category>"
                  "<Category Name=\"B\"><pFeature>A</pFeature><pFeature>C</pFeature></Category>"
                  "<Integer Name=\"C\"><Value>1</Value></Integer>"));
    const INode* node = map.GetNode("Root");
    // Follows the chain downwards. Exactly one child at each step means that neither a duplicate
    // nor a link to a category further up is left.
    for (const char* name : {"A", "B", "C"}) {
        ASSERT_EQ(node->GetChildren().size(), 1u);
        node = node->GetChildren().front();
        EXPECT_EQ(node->GetName(), name);
    }
}

TEST(NodeMap, SurvivesDamagedDescriptionFiles) {
    const QByteArray whole = everyKind();
    std::mt19937 random(1);
    int loaded = 0;
    for (int i = 0; i < 100; ++i) {
        // Replace names and numbers with others from the same file, so that most files can still be read, but
        // make no sense.
        QByteArray file = whole;
        for (int change = 1 + int(random() % 5); change > 0; --change) {
            // Picks the text between a tag and the next one, starting at a random position. In
            // "<Value>16</Value>", that would be the 16. If no ">" follows, indexOf returns -1 and
            // `begin` becomes 0, so this change is skipped.
            const int begin = file.indexOf('>', int(random() % std::uint32_t(file.size()))) + 1;
            const int end = file.indexOf('<', begin);
            if (begin <= 0 || end < 0)
                continue;
            // The new text comes from the undamaged file, so earlier changes don't pile up in it.
            // Its length can differ, which is why the size of `file` is asked for again with each
            // change.
            const int otherBegin = whole.indexOf('>', int(random() % std::uint32_t(whole.size()))) + 1;
            const int otherEnd = whole.indexOf('<', otherBegin);
            file.replace(begin, end - begin, whole.mid(otherBegin, otherEnd - otherBegin));
        }
        try {
            NodeMap map(file);
            map.connectPort(std::make_shared<MemoryPort>(4096));
            // The messages don't matter here. The test is that using all features neither crashes
            // nor throws.
            useEverything(map);
            ++loaded;
        } catch (const GenICam_3_1::LogicalErrorException&) {
        }
    }
    // Files that are rejected at once test little. More than 70 of the 100 must load and get
    // through `useEverything`.
    EXPECT_GT(loaded, 70);
}

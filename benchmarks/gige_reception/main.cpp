// Compares how the built module and Aravis receive pictures from GigE Vision cameras, alternating in the same
// run. Aravis uses its socket and its packet ring, without resending. The cameras are simulated, at the other
// end of a virtual network cable. Run the benchmark as administrator, because both sides then get what they
// request from the system. There are also measurements with a firewall. The module then receives its pictures
// through the packet filter, whose processor time counts, too.
//     benchmark_gige_reception [pairs]

#include "benchmarks/gige_reception/receivers.h"
#include "benchmarks/gige_reception/sending_camera.h"
#include "benchmarks/median.h"
#include "common/system/raise.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/gevfilter/service/filter_service.h"
#include "tests/supplementary/gevfilter/service/filter_socket.h"

#include <QApplication>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>
#include <cstdlib>
#include <deque>
#include <tuple>
#include <vector>

namespace {

constexpr int usualPairs = 5;
constexpr double secondsOfSending = 2;
// With one byte per pixel, 1920 x 1200 x 8 / 1e9 = 0.018432 Gbit.
constexpr double gigabitsOfImage = Transmission::width * Transmission::height * 8 / 1e9;

struct Run {
    const char* name;
    Transmission transmission;
    /// Maximum processor time with the packet filter, relative to that with the socket.
    double filterLimit = 2.5;
};
// The numbers in braces are cameras, Gbit/s for each camera and packet size, so {4, 1, 1500} makes
// 4 Gbit/s in total. The index of a run is also what the receiving process gets as an argument.
constexpr Run runs[] = {
    {"one camera, 1 Gbit/s", {1, 1, 1500}},
    {"one camera, 5 Gbit/s", {1, 5, 1500}},
    {"four cameras, 1 Gbit/s each", {4, 1, 1500}},
    {"one camera, 5 Gbit/s, packets of 9000", {1, 5, 9000}, 3.5},
};

struct Receiver {
    const char* name;
    Reception (*receive)(const Transmission&);
    bool isBehindFirewall = false;
};
// The order matters: `compare` takes the first receiver as the reference for all ratios and prints
// the limit of 0.6 for the second.
constexpr Receiver receivers[] = {
    {"Ostrel", receiveWithOstrel},
    {"Aravis, socket",
     [](const Transmission& from) { return receiveWithAravis(from, AravisSource::Socket); }},
    {"Aravis, ring",
     [](const Transmission& from) { return receiveWithAravis(from, AravisSource::PacketRing); }},
    {"Ostrel, filter", receiveWithOstrel, true},
};

struct Sum {
    std::uint64_t sent = 0;
    std::uint64_t complete = 0;
    // One value for each turn. Their median keeps a single disturbed turn from changing the
    // result.
    std::vector<double> secondsPerGigabit;

    double typical() const { return median(secondsPerGigabit); }
};

/// Blocks only the cameras' pictures. For this, no other socket gets any of their ports.
class Firewall {
public:
    Firewall() {
        if (std::system("echo 57979-58999 > /proc/sys/net/ipv4/ip_local_reserved_ports && "
                        "nft 'table inet closed { chain arriving { type filter hook input priority 0; "
                        "iifname ve0 udp dport 57979-58999 drop; }; }'") != 0)
            Common::raise("There is no firewall.");
    }
    ~Firewall() { std::ignore = std::system("nft delete table inet closed"); }
};

/// Receives pictures in a separate process, so that its processor time is only that of the receiver.
Reception receiveElsewhere(std::size_t receiver, std::size_t run) {
    // Starts this program again with three arguments, which `main` recognizes by their number.
    // Error messages of the new process go straight to this one's error output, so that its
    // standard output holds nothing but the two numbers.
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(QCoreApplication::applicationFilePath(),
                  {"--receive", QString::number(receiver), QString::number(run)});
    // Waits without a time limit.
    process.waitForFinished(-1);
    // The output looks like "108 0.750000", which gives two parts. Anything else counts as a
    // failure.
    const QStringList numbers = QString(process.readAllStandardOutput()).split(' ');
    if (process.exitCode() != 0 || numbers.size() != 2)
        Common::raise("A receiver has failed.");
    return {numbers[0].toULongLong(), numbers[1].toDouble()};
}

// Runs in the separate process. The format must match what `receiveElsewhere` splits: two numbers
// with one space between them and no line break.
void receiveHere(std::size_t receiver, std::size_t run) {
    const Reception reception = receivers[receiver].receive(runs[run].transmission);
    std::printf("%llu %f", static_cast<unsigned long long>(reception.images), reception.processorSeconds);
}

// The receiving process measures only its own processor time, so the time of the filter is added
// here. The filter is stopped before the firewall is removed, because local objects are destroyed
// in reverse order.
Reception receiveBehindFirewall(std::size_t receiver, std::size_t run) {
    const Firewall firewall;
    const FilterService filter;
    Reception reception = receiveElsewhere(receiver, run);
    reception.processorSeconds += filter.processorSeconds();
    return reception;
}

// Lets all receivers take turns within each pair, so that a slow change in the computer's speed
// affects them alike. Prints one line per receiver at the end.
void compare(std::size_t run, std::deque<SendingCamera>& cameras, int pairs) {
    const Transmission& transmission = runs[run].transmission;
    Sum sums[std::size(receivers)];
    for (int pair = 0; pair < pairs; ++pair)
        for (std::size_t receiver = 0; receiver < std::size(receivers); ++receiver) {
            // At 1 Gbit/s this is 2 x 1 / 0.018432 = 108.5, cut to 108 images per camera. At 5
            // Gbit/s it is 542.
            const auto images =
                std::uint64_t(secondsOfSending * transmission.gigabitsPerSecond / gigabitsOfImage);
            const bool isBehindFirewall = receivers[receiver].isBehindFirewall;
            // Sets up all cameras, even those that the run doesn't use, because this resets their
            // counts. Otherwise the run with one camera after the one with four would add the old
            // images of the other three to `sent`.
            for (SendingCamera& camera : cameras) {
                camera.setUp(images, transmission.gigabitsPerSecond);
                camera.setWaitsForFilter(isBehindFirewall);
            }
            const Reception reception =
                isBehindFirewall ? receiveBehindFirewall(receiver, run) : receiveElsewhere(receiver, run);
            // A camera adds to its count when its stream is over, so the counts are read only
            // after the receiver has ended.
            std::uint64_t sent = 0;
            for (const SendingCamera& camera : cameras)
                sent += camera.sentImages();
            Sum& sum = sums[receiver];
            sum.sent += sent;
            sum.complete += reception.images;
            // Relative to what was sent, not to what arrived. For example, 108 images are 1.99
            // Gbit, so 1 second of processor time gives 0.502.
            sum.secondsPerGigabit.push_back(reception.processorSeconds / (double(sent) * gigabitsOfImage));
        }
    std::printf("%s\n", runs[run].name);
    for (std::size_t receiver = 0; receiver < std::size(receivers); ++receiver) {
        const Sum& sum = sums[receiver];
        std::printf("  %-15s %5llu images sent, %5llu complete, %.3f processor seconds a Gbit",
                    receivers[receiver].name, static_cast<unsigned long long>(sum.sent),
                    static_cast<unsigned long long>(sum.complete), sum.typical());
        // The two kinds of ratio are the other way round. The filter's time is divided by that of
        // the first receiver, but for Aravis the first receiver's time is divided by that of
        // Aravis, so 0.3 against 0.6 seconds prints 0.50. The limits are only printed and don't
        // change the exit code.
        if (receivers[receiver].isBehindFirewall)
            std::printf(", %.2f times the socket's  (at most %.1f)", sum.typical() / sums[0].typical(),
                        runs[run].filterLimit);
        else if (receiver > 0)
            std::printf(", ratio %.2f%s", sums[0].typical() / sum.typical(),
                        receiver == 1 ? "  (at most 0.6)" : "");
        std::printf("\n");
    }
    std::fflush(stdout);
}

} // namespace

int main(int argc, char** argv) {
    // Both processes get an empty home folder of their own, so the user's settings neither
    // influence the benchmark nor are changed by it. The variables must be set before the
    // application object is created, because Qt reads the platform then.
    const QTemporaryDir home;
    qputenv("HOME", home.path().toLocal8Bit());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    try {
        // The program's name and the three arguments from `receiveElsewhere`. This process must
        // not set up the network or cameras, since the first process already has them.
        if (argc == 4) {
            const QApplication application(argc, argv);
            receiveHere(std::strtoul(argv[2], nullptr, 10), std::strtoul(argv[3], nullptr, 10));
            return 0;
        }
        // Both ends of the cable need an MTU of 9000 for the last run. The packet size includes
        // the headers of IP and UDP, so such a packet just fits.
        const CameraNetwork network;
        if (!network.problem().isEmpty() || std::system("ip link set ve0 mtu 9000") != 0 ||
            !network.runAtCameraSide("ip link set ve1 mtu 9000") || !makeSocketFolder())
            Common::raise("There is no network: " + network.problem().toStdString());
        const QCoreApplication application(argc, argv);
        // A deque, because it never moves its elements when it grows at the end. A camera can't be
        // moved: it has atomic members, and its acquisition callback holds `this`.
        std::deque<SendingCamera> cameras;
        for (int number = 0; number < Transmission::maxCameras; ++number)
            cameras.emplace_back(number);
        const int pairs = argc > 1 ? std::atoi(argv[1]) : usualPairs;
        std::printf("Medians of %d turns\n", pairs);
        for (std::size_t run = 0; run < std::size(runs); ++run)
            compare(run, cameras, pairs);
    } catch (...) {
        // In a receiving process, this text appears through the forwarded error channel, and the
        // exit code of 1 makes the first process raise its own error.
        std::fprintf(stderr, "%s\n", Common::currentExceptionText().c_str());
        return 1;
    }
}

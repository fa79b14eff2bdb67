// Watching a camera of another host, beside a loop that only takes the same packets from a socket. The sender
// is in a second network namespace and has one core; all threads of the receiver share another.
#include "drivers/sim/sim.h"
#include "tests/other_camera.h"

#include <netinet/udp.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <future>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr CameraStream kStream{.width = 1936, .height = 1216, .payload = 1464}; // fills Ethernet frames
constexpr size_t kPacketSize = kStream.payload + 8;
constexpr double kMega = 1e6;
constexpr double kGigabit = 119; // megabytes of pixels a second
constexpr Seconds kTrial = 1500ms;

Seconds ProcessorTime(clockid_t clock)
{
    timespec time{};
    clock_gettime(clock, &time);
    return Seconds(time.tv_sec + time.tv_nsec / 1e9);
}

// The first two that the process may use.
std::vector<int> Cores()
{
    cpu_set_t allowed;
    sched_getaffinity(0, sizeof allowed, &allowed);
    std::vector<int> cores;
    for (int core = 0; core < CPU_SETSIZE && cores.size() < 2; ++core) {
        if (CPU_ISSET(core, &allowed))
            cores.push_back(core);
    }
    return cores;
}

void StayOn(int core) // threads that start later inherit it
{
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(core, &one);
    sched_setaffinity(0, sizeof one, &one);
}

struct Sent
{
    double bytes = 0; // of pixels
    Seconds time{}, processorTime{};
};

// Sends at an even pace. At the speed of a gigabit line each packet goes alone, as from a camera; to be
// faster than that, the system is handed several at once, and cuts them apart.
class Sender
{
public:
    Sender(OtherCamera& camera, int core) : m_camera(camera), m_core(core)
    {
        const std::vector<Packet> packets = kStream.Packets(0);
        for (uint32_t id = 1; id < kStream.TrailerId(); ++id)
            m_payloads.insert(m_payloads.end(), packets[id].begin(), packets[id].end());
        const int size = kPacketSize;
        setsockopt(camera.host.Socket(), SOL_UDP, UDP_SEGMENT, &size, sizeof size);
    }

    Sent Run(double megabytesASecond)
    {
        StayOn(m_core);
        const size_t atOnce = megabytesASecond <= kGigabit ? 1 : 32;
        const auto start = Clock::now();
        Sent sent;
        while (Clock::now() < start + kTrial) {
            const uint32_t image = ++m_camera.lastImage;
            m_camera.Send(CameraStream::Leader(image, kStream.Info(image)));
            for (size_t at = 0; at < m_payloads.size(); at += atOnce * kPacketSize) {
                const size_t size = std::min(atOnce * kPacketSize, m_payloads.size() - at);
                SendPayloads(image, {m_payloads.data() + at, size});
                KeepPace(size / (megabytesASecond * kMega) * kStream.payload / kPacketSize);
            }
            m_camera.Send(kStream.Trailer(image, kStream.Info(image)));
            sent.bytes += kStream.Size();
        }
        sent.time = Clock::now() - start;
        sent.processorTime = ProcessorTime(CLOCK_THREAD_CPUTIME_ID);
        return sent;
    }

private:
    void SendPayloads(uint32_t image, std::span<uint8_t> packets)
    {
        for (size_t at = 0; at < packets.size(); at += kPacketSize)
            packets[at + 7] = uint8_t(image);
        m_camera.host.Send(OtherCamera::kGroup, multicast::kStreamPort, packets);
    }

    // A sender that was held up makes up for a millisecond at most: a line could not.
    void KeepPace(double seconds)
    {
        m_next = std::max(m_next, Clock::now() - 1ms);
        m_next += std::chrono::duration_cast<Clock::duration>(Seconds(seconds));
        while (Clock::now() < m_next) {
        }
    }

    OtherCamera& m_camera;
    const int m_core;
    Packet m_payloads; // with their headers, one after the other
    Clock::time_point m_next;
};

struct Result
{
    double sent, received; // megabytes a second
    double load;           // share of the receiver's core
};

// The receiver answers the bytes of pixels that came, 0 after a pause.
Result Measure(Sender& sender, double rate, auto receive)
{
    const Seconds before = ProcessorTime(CLOCK_PROCESS_CPUTIME_ID);
    std::future<Sent> sending = std::async(std::launch::async, [&] { return sender.Run(rate); });
    double received = 0;
    for (size_t bytes = 1; bytes > 0 || sending.wait_for(0s) != std::future_status::ready;) {
        bytes = receive();
        received += bytes;
    }
    const Sent sent = sending.get();
    const Seconds used = ProcessorTime(CLOCK_PROCESS_CPUTIME_ID) - before - sent.processorTime;
    const double divisor = sent.time.count() * kMega;
    return {sent.bytes / divisor, received / divisor, used / sent.time};
}

// Counts every packet that comes, and looks into none.
Result PlainLoop(Sender& sender, double rate)
{
    constexpr size_t kAtOnce = 64;
    const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
    const int bufferSize = 1 << 20; // as the library's
    const timeval timeout{0, 100'000};
    const sockaddr_in local = OtherHost::Target("0.0.0.0", multicast::kStreamPort);
    const ip_mreq group{{inet_addr(OtherCamera::kGroup)}, {inet_addr(OtherHost::kOwnAddress)}};
    setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &bufferSize, sizeof bufferSize);
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    bind(socket, reinterpret_cast<const sockaddr*>(&local), sizeof local);
    setsockopt(socket, IPPROTO_IP, IP_ADD_MEMBERSHIP, &group, sizeof group);

    static uint8_t buffers[kAtOnce][2048];
    iovec data[kAtOnce];
    mmsghdr messages[kAtOnce]{};
    for (size_t i = 0; i < kAtOnce; ++i) {
        data[i] = {buffers[i], sizeof buffers[i]};
        messages[i].msg_hdr.msg_iov = &data[i];
        messages[i].msg_hdr.msg_iovlen = 1;
    }
    const Result result = Measure(sender, rate, [&] {
        const int count = recvmmsg(socket, messages, kAtOnce, MSG_WAITFORONE, nullptr);
        size_t bytes = 0;
        for (int i = 0; i < count; ++i)
            bytes += messages[i].msg_len - 8;
        return bytes;
    });
    close(socket);
    return result;
}

// Counts only whole images that reach the application's memory.
Result Library(OtherCamera& camera, Sender& sender, double rate)
{
    if (!camera.Add(1) || !camera.Open() || !camera.StartLive(4)) {
        std::fprintf(stderr, "The camera can't be watched.\n");
        std::exit(1);
    }
    const Result result = Measure(sender, rate, [&]() -> size_t {
        char* memory = nullptr;
        int32_t id = 0, code = 0;
        do
            code = vy_WaitForNextImage(camera.handle, 100, &memory, &id);
        while (code != 0 && code != VY_ERROR_TIMEOUT); // a notice of lost images
        if (code != 0)
            return 0;
        vy_UnlockSeqBuf(camera.handle, id, memory);
        return kStream.Size();
    });
    camera.Leave();
    return result;
}

void Print(const Result& result)
{
    std::printf("%8.0f %9.0f %5.0f %%", result.sent, result.received, 100 * result.load);
}

}

int main()
{
    const std::vector<int> cores = Cores();
    StayOn(cores.back());
    const sim::World world; // without cameras
    OtherCamera camera(kStream);
    if (cores.size() < 2 || !camera.host.IsThere()) {
        std::fprintf(stderr, "This %s, and two cores.\n", OtherHost::kNeeds);
        return 1;
    }
    Sender sender(camera, cores.front());
    std::printf("MB/s     plain recvmmsg loop    |   library, whole images\n");
    std::printf("    sent  received    core      |    sent  received    core\n");
    double plainBest = 0, libraryBest = 0;
    for (const double rate : {kGigabit, 500.0, 1000.0, 1250.0, 1500.0, 2000.0, 4000.0}) {
        const Result plain = PlainLoop(sender, rate);
        const Result library = Library(camera, sender, rate);
        Print(plain);
        std::printf("      |");
        Print(library);
        std::printf("%s\n", rate == kGigabit ? "   a full gigabit line" : "");
        plainBest = std::max(plainBest, plain.received);
        libraryBest = std::max(libraryBest, library.received);
    }
    std::printf("at most %.0f MB/s by the library, %.0f by the loop: ratio %.2f\n", libraryBest, plainBest,
                libraryBest / plainBest);
}

// Starting the block camera, and what it tells of itself.
#include "camera/block_camera/fcbma130.h"

#include "camera/formats.h"
#include "link/event_record.h"
#include "platform/system.h"

using namespace camera::block_camera;

namespace camera {

namespace {

constexpr uint8_t kBusAddress = 0x1F;
constexpr CommandBus kBus{
    .busType = 1,
    .addressBytes = 1,
    .addressBits = 8,
    .dataBytes = 1,
    .dataBits = 8,
    .command = kBusAddress,
    .clock = 400'000,
    .option = 2,
};

// Ways of capture that a format allows.
constexpr uint32_t kStills = 0x10, kLive = 0x03, kBoth = kStills | kLive;

struct Format
{
    uint32_t id, modes;
};
constexpr Format kFormats[]{
    {33, kStills}, {34, kStills}, {1, kStills}, {4, kStills}, {6, kBoth},  {20, kLive},
    {8, kBoth},    {9, kBoth},    {27, kLive},  {12, kLive},  {13, kBoth},
};

}

CCameraSonyFCBMA130::CCameraSonyFCBMA130(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCamera(sensorId, device),
      m_module(*(m_requestManager = std::make_shared<CRequestManager>(device.driver, kBus)))
{
    int32_t position = 0;
    for (const Format& format : kFormats)
        m_formats->AddFormat({.id = format.id, .modeA = format.modes, .position = position++});
    if (const auto camera = dynamic_cast<const CCameraSonyFCBMA130*>(previous)) {
        m_set = camera->m_set;
        m_autofocus = camera->m_autofocus.load();
        m_focusPosition = camera->m_focusPosition.load();
        m_liveSize = kNotSent;
    }
    m_worker = std::make_unique<oslib::TimerThread>(oslib::TimerThread::kNoPeriod, [this](oslib::Reason why) {
        if (why == oslib::Reason::Triggered)
            FollowFocusRun();
    });
}

CCameraSonyFCBMA130::~CCameraSonyFCBMA130()
{
    StopWorkers();
}

void CCameraSonyFCBMA130::StopWorkers()
{
    m_stopping = true;
    m_worker->Stop();
    m_stopping = false;
    const bool isUntold = m_focusRun == kFocusRuns; // the thread ended before it came to that
    if (isUntold)
        m_focusRun = kFocusFailed;
    m_module.EndFocusRun();
    if (isUntold)
        m_device.link.Events().Signal(VY_MSG_FOCUS_DONE);
}

int CCameraSonyFCBMA130::AddFeatureIdentifiers(std::set<int>& i2cAddresses)
{
    i2cAddresses.insert(kBusAddress);
    return kSuccess;
}

int CCameraSonyFCBMA130::GetSensorInfo(SensorInfoRecord* info)
{
    return FillSensorInfo(info, {.model = "VY1303KF", .width = kWidth, .height = kHeight, .pixelSize = 140});
}

// ---- Start

// The module has just got its power.
int CCameraSonyFCBMA130::PrepareDevice()
{
    constexpr uint32_t kStartMs = 1260, kPatienceMs = 5000;
    constexpr uint8_t kStartByte = 64; // the module keeps it, and starts by it
    return Guarded([&] {
        platform::SleepMs(kStartMs);
        m_module.WaitFor(Report::Started, kPatienceMs);
        if (m_module.ReadStartByte() != kStartByte) {
            m_module.WriteStartByte(kStartByte);
            Check(m_device.SetSwitchState(true));
            platform::SleepMs(20);
            Check(m_device.SetSwitchState(false));
            platform::SleepMs(kStartMs);
            m_module.WaitFor(Report::Started, kPatienceMs);
        }
        for (const Report report : {Report::State, Report::StartedOptics, Report::StartedLast})
            m_module.WaitFor(report, kPatienceMs);
    });
}

int CCameraSonyFCBMA130::InitSensor(uint32_t keep)
{
    return Guarded([&] {
        m_module.Write(Register::LongestShutter, 0);
        m_module.Write(Register::Start0C17, 60);
        m_module.Write(Register::Start0C18, 1);
        m_worker->Start();
        if (keep) {
            if (!IsLive()) // it may have been taking a still
                m_set.state = static_cast<uint8_t>(Ready + m_set.stabilised);
            // The module starts without stabilisation, which it takes up from the same state only.
            if (m_set.stabilised && m_set.state == Ready + 1)
                m_module.ChangeState(Command::PrepareStills, 0, Ready, 5000);
            ApplyMode(m_set.state);
            Check(SetIoMode(m_set.flash));
        } else {
            m_set.state = Live;
            ReadExposure();
            Check(SetAntiFlicker(kUsualAntiFlicker));
            m_module.Write(Register::FaceSearch, m_set.faceSearch);
        }
        m_module.Write(Register::Start0B0A, 5);
        for (const Register start : {Register::Start0FA0, Register::Start0FA1, Register::Start0FA2})
            m_module.Write(start, 0xFF);
        m_module.Send(Command::ApplyFaceMarks, 0);
        m_module.Send(Command::SetFocusMode, m_autofocus ? kFocusContinuously : kFocusByHand);
    });
}

}

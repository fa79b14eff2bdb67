// Everything that is asked of the driver around image capture.
#pragma once

#include "base/now.h"
#include "devicedriver/requests.h"
#include "img/conversion_request.h"
#include "link/board.h"
#include "link/capture_turns.h"
#include "oslib/nt_status.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

class CColormodeInf;
class CDriver;
class CEventHandler;
class EepromFpnCorrectionAccess;
class TransferControl;
struct DeviceHost;
class ImageMemoryPool;
struct ImageSlot;
namespace CapEng {
class CaptureControl;
class CTimeoutControl;
class ImgGeometryClass;
}

struct ValueRange
{
    uint32_t minimum, maximum, increment, standard, reserved;
};

// Counts of what went wrong since the last reset; vy_CaptureStatus hands it out whole.
struct CaptureStatusRecord
{
    static constexpr uint8_t kLostImages = 229;
    static bool IsCounted(uint8_t code); // as one failure; lost images count each

    uint32_t total;
    uint32_t reserved4[15];
    uint32_t counts[256]; // by failure code
};
static_assert(sizeof(CaptureStatusRecord) == 1088);

// Describes a chip of the application's on the camera's bus. Byte 2: its address, times two.
using BusDeviceRecord = std::array<uint8_t, 22>;

// Unless stated otherwise an operation returns an internal code, kFailure while the link is not open. Those
// that return bool and fill an output answer false, with 0 in the output, when there is nothing to ask.
class CDrvQueueMgr : CaptureTurns::Camera
{
public:
    CDrvQueueMgr(CDriver& driver, CEventHandler& events, DeviceHost& host);
    ~CDrvQueueMgr();

    // ---- Opening and closing
    [[nodiscard]] bool InitCapture();
    void CloseCapture();
    [[nodiscard]] int ReloadCaptureControl(); // the camera came back, or its sensor starts anew
    void CloseCaptureControl();
    bool IsOpen() const { return m_open; }
    [[nodiscard]] int InitSensorGeometry(const SensorInfoRecord& sensor, uint32_t xPadding, uint32_t yPadding,
                                         bool keepColorModes, uint32_t lookupEntries);

    const Board& board; // answers at any time
    [[nodiscard]] int LearnBoard() { return m_board.Learn(m_driver); }
    void ReadMachineSettings() { m_board.ReadMachineSettings(); }
    void SetBoardType(uint8_t type) { m_board.type = type; }
    void SetSensorId(uint16_t id) { m_board.sensorId = id; }
    bool IsNetworkCamera() const;

    // ---- What the camera can do
    [[nodiscard]] int ReadCapabilities(); // asks the camera again
    int ReadCapabilityTriple(uint32_t* a, uint32_t* b, uint32_t* c);
    bool GetFormatMask(uint64_t* pixelTypes, bool force); // force: also while not open
    void SetFormatMask(uint64_t pixelTypes) { m_pixelTypes = pixelTypes; }
    bool IsWriteFpgaRegisterAllowed();

    // ---- Starting and stopping
    // flags: number of images, 0 endless. The sequence number is known before the first image arrives.
    [[nodiscard]] int StartCapture(uint32_t* sequence, uint32_t flags);
    // VY_DONT_WAIT: leaves what has arrived; VY_WAIT, VY_STOP_NOW: awaits it
    [[nodiscard]] int StopLive(uint32_t mode);
    [[nodiscard]] int EnterCaptureHold(); // holds are counted; CaptureHold in control.h does it by scope
    [[nodiscard]] int ReleaseCaptureHold();
    bool IsCapturing(uint32_t* live);   // a capture runs, of any number of images
    bool IsLiveEndless(uint32_t* live); // an endless capture runs; start it again after an interruption
    bool HasSingleImage() const;        // a capture of one image has that, or has failed
    bool IsRunningOrThrow();
    [[nodiscard]] int SetCaptureStopMode(uint32_t standby); // 1: the camera is in standby
    uint32_t GetStandbyState() const;                       // 0 while not open
    int GetBoardStatusWord(uint32_t* standby) const;

    // ---- Trigger
    [[nodiscard]] int SetImagesPerTrigger(uint32_t count); // throws kInvalidParameter
    int GetImagesPerTrigger(uint32_t* count);
    int GetImagesPerTriggerRange(ValueRange* range);
    [[nodiscard]] int ApplyTriggerMode(uint32_t mode, bool low16Only);
    uint32_t GetTriggerMode(); // 0 while not open, 0xFFFFFFFF when it can't be read
    bool TestTriggerBits(uint32_t mask, uint32_t* any);
    bool IsTriggerActive(uint32_t* active);
    int IsOneShotTrigger(uint32_t* result);
    int HasTrigger(uint32_t* has);
    [[nodiscard]] int SetTriggerDelay(uint32_t microseconds);
    uint32_t GetMinTriggerDelay() const { return IsNetworkCamera() ? 1 : 15; } // 0 is possible, too
    int GetTriggerDelay(uint32_t* microseconds);
    uint32_t GetTriggerDelayValue(); // 0xFFFFFFFF when it can't be read
    [[nodiscard]] int SetGlobalResetTime(uint32_t microseconds);
    int GetGlobalResetTime(uint32_t* microseconds);
    [[nodiscard]] int SetTriggerInput(uint32_t value);
    int GetTriggerInput(uint32_t* value);
    [[nodiscard]] int TellShutterMode(bool on);   // bit 0x20000 of the trigger mode
    [[nodiscard]] int TellGlobalShutter(bool on); // bit 0x10000: global shutter
    // Each 1 to 64; throws kInvalidParameter.
    [[nodiscard]] int SetTriggerPrescalers(uint32_t frames, uint32_t lines);
    void RestoreTriggerPrescalers(); // after a new start of the camera, which has 1 and 1 until it is told
    int GetTriggerPrescalers(uint32_t* frames, uint32_t* lines);
    int GetTriggerPrescalerRange(ValueRange* range);
    int ReadTriggerPrescalers(uint32_t* frames, uint32_t* lines); // asks the camera
    [[nodiscard]] int TriggerDebounce(uint32_t command, void* parameter, uint32_t size);

    // ---- Flash and I/O; times in microseconds
    [[nodiscard]] int SetFlashParams(uint32_t delay, uint32_t duration, uint32_t period);
    [[nodiscard]] int SetFlashDelayDuration(uint32_t delay, uint32_t duration, uint32_t offset);
    int GetFlashTimes(uint32_t* flashDelay, uint32_t* flashDuration);
    uint32_t GetFlashDelayMin() const; // of the board, as the next two
    uint32_t GetFlashDurationMin() const { return 40; }
    uint32_t GetFlashTimeMax() const { return board.lacksTrigger ? 1000000 : 4000000; }
    [[nodiscard]] int SetIoModeBits(uint32_t bits);
    int GetIoModeBits(uint32_t* bits);
    void SetIoModeNibble(uint32_t value); // what gets lost is told by the next start
    [[nodiscard]] int PushIoBlock();      // again, after the camera came back
    uint32_t GetIoExtensionState() const;
    bool IsIoFlag2() const;
    [[nodiscard]] int RefreshIoState(); // boards of family 0xE0

    // ---- Other words of the capture configuration
    [[nodiscard]] int SetCaptureAoiMode(uint32_t mode);
    int GetCaptureAoiMode(uint32_t* aoiMode);
    [[nodiscard]] int SetCaptureFormat(uint8_t value);
    int GetCaptureFormat(uint32_t* value);
    [[nodiscard]] int SetReadoutDelay(uint32_t microseconds); // sent at once
    [[nodiscard]] int SetExtraDataWords(uint8_t value);

    // ---- Time-outs
    std::shared_ptr<CapEng::CTimeoutControl> GetTimeoutControl() const { return m_timeouts; }
    uint32_t GetFramePeriod() const; // 10 microseconds
    uint32_t GetFramePeriodMs() const;
    [[nodiscard]] int UpdateCaptureTimeout(uint32_t mode);
    [[nodiscard]] int SetUserTimeout(uint32_t ms);
    int GetUserTimeout(uint32_t* ms);
    void SetFrameRate(double framesPerSecond); // 0, not known: the last one stays
    void SetFramePeriodUnits(uint32_t tenMicroseconds);
    void SetTimeoutParameter(uint32_t ms); // the shortest time-out
    uint32_t GetWantedTimeout();           // milliseconds

    // ---- Image geometry
    [[nodiscard]] int SetCaptureAoiSize(const Rect& area);
    int GetSensorGeometry(Rect* area);
    int GetCaptureSize(uint32_t* width, uint32_t* height, bool fullWidth, bool fullHeight);
    void SetAoiRect(const Rect& area); // of the sensor, as the next
    void SetSize(uint32_t width, uint32_t height);
    void ReapplyBinning(uint32_t mode); // mode bits of the C interface, as the next
    void ReapplySubsampling(uint32_t mode);
    void SetExtraColumns(uint32_t columns);
    uint32_t GetPixelTypeIndex();
    [[nodiscard]] int RebuildMemoryLayout(uint32_t xPadding);
    const SensorInfoRecord& GetSensorInfo() const { return m_sensor; }

    // ---- Colour modes
    int GetConverterInfo(uint32_t mode, uint32_t* supported, uint32_t* selected, uint32_t* standard);
    [[nodiscard]] int SetColorMode(uint32_t mode); // refuses unknown modes, and those that the camera lacks
    int CheckColorMode(uint32_t mode) const;       // whether it would
    bool CanPackTenBits() const;
    [[nodiscard]] int SetConverter(uint32_t mode, uint32_t converter);
    bool IsDirectColorMode(uint32_t mode); // the camera delivers the mode itself
    void UpdateDirectFlag(uint32_t mode);
    bool ConvertsInCamera() const { return m_directColorMode; } // the present mode
    CColormodeInf& ColorModes() { return *m_colorModes; }

    // ---- Device features, forwarded to the camera
    [[nodiscard]] int RestoreBoardFeatures(); // and the debounce: what a camera forgets without power
    [[nodiscard]] int SetCapabilities(uint32_t value);
    [[nodiscard]] int SetFirmwareRgbGains(double red, double green, double blue);
    [[nodiscard]] int ClearHorizontalCrop();
    [[nodiscard]] int SetHorizontalCrop(uint16_t a, uint16_t b);
    [[nodiscard]] int SetAreaMerge(uint32_t a, uint32_t b, uint32_t c, uint32_t d);
    [[nodiscard]] int SendMultiExposures(uint32_t command, const uint8_t* buffer, uint32_t size);
    [[nodiscard]] int SetFeature40000(uint64_t mode, int32_t option);
    int GetFeature40000(uint64_t* mode, int32_t* option);
    [[nodiscard]] int ClearVerticalCrop();
    [[nodiscard]] int SetVerticalCrop(uint16_t a, uint16_t b);
    [[nodiscard]] int SetBusDevice(const BusDeviceRecord& record);
    const BusDeviceRecord& GetBusDevice() const { return m_busDevice; } // the last that was accepted
    [[nodiscard]] int SetMemoryMode(uint32_t value);
    uint32_t GetMemoryMode() const { return m_memoryMode; }

    // ---- Transfer parameters of network cameras
    [[nodiscard]] NtStatus StartTransfer(bool keep);
    void StopTransfer();
    [[nodiscard]] int Transfer(uint32_t command, void* parameter, uint32_t size);

    // ---- The driver's image buffers
    uint32_t GetImageMemoryCount() const; // blocks
    uint32_t GetImageMemoryCountDefault() const;
    void SetImageMemoryCount(uint32_t blocks);    // throws kCaptureRunning while capturing, as the next
    void SetImageMemoryTarget(uint32_t mib);      // memory to aim at
    uint32_t GetImageMemoryTarget() const;        // MiB now
    uint32_t GetImageMemoryTargetDefault() const; // MiB by default

    // ---- What went wrong
    bool GetCaptureStatus(void* record, uint32_t size) const; // the size must be that of the record
    bool ResetCaptureStatus();
    void CountCaptureError(uint8_t code, uint32_t count);

    // ---- The turns of the capture thread, which are also its own wait for images
    CaptureTurns turns;
    [[nodiscard]] int HandleBufferRequest(); // the driver wants its buffers: see LendSlots

    // ---- For the capture thread alone
    // Waits until a start that is under way knows its sequence number.
    void WaitRequestIdle(uint32_t timeoutMs);
    void PollCompletions();
    // The oldest completion. No slot for failures, events and when nothing waits (tag NothingWaits).
    bool PeekCompletion(CompletionRecord* record, ImageSlot** slot);
    renderer::ConversionRequest GetLayout(const ImageSlot& slot) const; // of the image in the slot
    // Hands the slot of the peeked completion back to the driver and collects what is new.
    bool TakeCompletion(uint32_t* remaining);
    uint32_t GetWaitingCompletions() const;
    void OnStopAcknowledged(uint32_t sequence); // a completion with the tag NewTimeout
    // False while a stop is under way. Unlock after use.
    bool TryLockStop();
    void UnlockStop();
    bool GetCaptureState(uint32_t* state, uint32_t* sequence); // CaptureCode, number of the last request

    // ---- Words that other parts write and read
    // Sensor core
    uint32_t pixelClock = 0;          // MHz
    uint32_t boardBinning = 0;        // mode that the board does
    uint32_t mergeMode = 0;           // 0 off, 1 runs freely, 2 by software triggers, 3 to 6 by an input
    std::atomic<uint32_t> mirror = 0; // what the conversion turns: left-right 0x80, up-down 8
    uint32_t sensorBinning = 0, sensorSubsampling = 0; // modes that the sensor does itself
    std::atomic<uint32_t> rawStart = 0;                // pixels to skip at the start of the raw data
    std::atomic<uint32_t> embeddedLines = 0;           // that the sensor adds while it merges two areas
    // Capture
    std::atomic<uint32_t> colorMode = 1;
    std::atomic<bool> packsTenBits = false; // the camera sends three samples of 10 bits in 32

    void SetPixelClock(uint32_t mhz) { pixelClock = m_open ? mhz : pixelClock; }
    uint32_t GetPixelClock() const { return m_open ? pixelClock : 0; }
    std::shared_ptr<EepromFpnCorrectionAccess> GetFpnCorrectionAccess() const { return m_fpnCorrection; }

    // ---- For the parts of the link
    CapEng::CaptureControl* Control() const { return m_control.get(); }
    CDriver& Driver() const { return m_driver; }
    DeviceHost& Host() const { return m_host; }
    CEventHandler& Events() const { return m_events; }
    uint32_t LookupEntries() const { return m_lookupEntries; }
    [[nodiscard]] int ApplyMemoryArea(const Rect& area);
    renderer::ConversionRequest LargestLayout() const; // of the slots, for the whole sensor

private:
    static constexpr uint32_t kCameraConverts = 8;
    static constexpr uint32_t kMaxDebounceDelay = 16000; // microseconds

    // For the turns
    void AwaitTransfers() override;
    void WakeCaptureThread() override;
    bool IsGone() override;
    bool IsImageOnItsWay() const override;
    bool HasWaitingImages() const override;
    void LoseWaitingImages() override;

    void CloseParts();
    bool CanCorrectHotPixels() const;
    [[nodiscard]] int ReadSupportedFactors();
    [[nodiscard]] int EditConfig(auto change);
    template <class Value>
    int ReadConfig(Value* value, auto read);
    int CheckTrigger(); // kNotSupported: the board has none
    [[nodiscard]] int ChangeTriggerBit(uint32_t bit, bool on);
    [[nodiscard]] int StoreFlash(uint32_t delay, uint32_t duration, uint32_t period);
    bool IsDebounceAvailable() const;
    bool HasDebounceDelay() const { return board.IsGigE() || board.IsUsb3() || board.IsZent(); }
    [[nodiscard]] int SetDebounceMode(uint32_t mode);
    [[nodiscard]] int SetDebounceDelay(uint32_t microseconds);
    [[nodiscard]] int SendDebounce(uint8_t mode, uint32_t rawDelay);
    [[nodiscard]] int ApplyColorMode(uint32_t mode);
    // Of what the camera has to send, and who converts it.
    int FindPixelType(uint32_t mode, uint32_t* converter, uint32_t* index) const;
    uint32_t FirstPixelType(uint8_t colour) const;
    uint32_t RawPixelType(uint32_t mode, uint32_t standardConverter) const;
    bool IsDelivered(uint32_t pixelType) const;
    int CheckDelivered(uint32_t* index) const;

    CDriver& m_driver;
    CEventHandler& m_events;
    DeviceHost& m_host;
    Board m_board;
    std::atomic<bool> m_open = false;
    std::atomic<uint32_t> m_standby = 0;

    // Made once and kept, so that other threads may ask while the link closes.
    const std::shared_ptr<CapEng::CTimeoutControl> m_timeouts;
    const std::unique_ptr<CapEng::ImgGeometryClass> m_geometry;
    const std::unique_ptr<CapEng::CaptureControl> m_control;
    const std::unique_ptr<ImageMemoryPool> m_pool;
    const std::unique_ptr<TransferControl> m_transfer;
    const std::unique_ptr<CColormodeInf> m_colorModes;
    const std::shared_ptr<EepromFpnCorrectionAccess> m_fpnCorrection;

    ImageSlot* m_peeked = nullptr; // the image in hand

    mutable std::mutex m_statusLock;
    CaptureStatusRecord m_status{};

    SensorInfoRecord m_sensor{};
    Rect m_area{};
    uint32_t m_xPadding = 0, m_yPadding = 0, m_lookupEntries = 1024;
    std::atomic<bool> m_directColorMode = false;
    bool m_countForced = false;

    uint64_t m_pixelTypes = 0;
    uint32_t m_triggerPrescalers[2] = {1, 1};
    uint64_t m_feature40000 = 0;
    int32_t m_feature40000Option = 0;
    uint32_t m_memoryMode = 0;
    BusDeviceRecord m_busDevice{};
    uint32_t m_ioExtension = 0, m_ioFlags = 0; // boards of family 0xE0
    bool m_debounceWasSent = false;
    uint8_t m_debounceMode = 0;
    uint32_t m_debounceRaw = 62, m_debounceDelay = 1; // the latter in microseconds
    std::optional<bool> m_fpgaWriteAllowed;
};

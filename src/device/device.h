// An open camera: its parts, and what concerns more than one of them.
#pragma once

#include "base/errors.h"
#include "link/driver_base.h"

#include <vyra/vyra.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <tuple>
#include <vector>

namespace renderer {
class CEngine;
}
namespace event_mgr {
class Event_manager;
}
namespace sequencer {
class ISequencerControl;
}
class CAutoContrastCtrl;
class CAutoWBCtrl;
enum class FitToLink : bool;
class CBoard;
class CCaptureEngine;
class CDigitalIO;
class CDisplay;
class CDisplayManager;
class CEEProm;
class CFunctions;
class CMemory;
class CSensorBase;
class CSequence;
class LevelMonitor;

// Every operation answers an internal return code unless a comment says otherwise.
class CDevice : DeviceHost
{
    struct Parts;
    std::unique_ptr<Parts> parts;

public:
    CDevice(uint8_t boardType, uint16_t sensorId);
    ~CDevice();

    // ---- open and close (device.cpp); identifiers come with bit 0x8000
    [[nodiscard]] int InitDevice(uint32_t& deviceId, const CameraInfoRecord& camera);
    void CloseDevice(uint32_t flag); // not 0: the camera is gone, the capture engine can be resumed
    [[nodiscard]] int ReopenDevice(uint32_t deviceId, const CameraInfoRecord& camera);
    void OnDeviceRemoved();
    [[nodiscard]] int CheckPresence(); // kCameraRemoved also when the library hasn't heard of the removal yet
    uint32_t GetDeviceId() const { return m_deviceId; } // 0 when closed
    const CameraInfoRecord& GetCameraInfo() const { return m_camera; }
    uint16_t GetSensorId() { return ReportedSensorId(); } // as the board reports it
    int QueryDeviceInfoRecord(DeviceInformationRecord* out);
    VYRA_HEED int RefreshBoardInfo() override;
    void WithCameraLocked(const std::atomic<bool>& cancelled, const std::function<void()>& work) override;
    [[nodiscard]] int RefreshEepromImage();
    int CopyBoardInfo(BoardEepromRecord* out) const;
    int
    GetTemperatureValue(uint32_t* level); // 0 to 2; kNotSupportedByCamera when the camera doesn't measure it
    std::shared_ptr<sequencer::ISequencerControl> GetSequencerControl() const { return m_sequencer; }

    event_mgr::Event_manager& GetEventManager() { return *m_eventManager; } // events that the library makes

    [[nodiscard]] int LeaveStandby();
    [[nodiscard]] int RestartSensor(FitToLink fit); // with a fresh capture control; the settings survive

    // After a call that the camera has missed a part of: half programmed, a sensor may send nothing. It gets
    // all settings anew before the next images start. Live images that run, or are due, start anew for that.
    void RecoverLater();
    [[nodiscard]] int Recover(); // between settings; does nothing for a camera that has heard all

    [[nodiscard]] int DeviceFeatureCommand(uint32_t command, void* buffer, uint32_t size);
    int GetDefaultHardwareGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue);
    uint32_t GetEdgeEnhancement();
    uint32_t SetEdgeEnhancement(uint32_t level);
    [[nodiscard]] int StealVideo(uint32_t wait);

    // ---- power_delivery.cpp; the getters throw
    bool IsPowerDeliverySupported();
    uint32_t GetPowerDeliveryCapabilities();
    uint32_t GetPowerDeliveryState();
    [[nodiscard]] int SetPowerDeliveryProfile(uint32_t profile);

    // ---- aoi_mirror.cpp
    [[nodiscard]] int ApplyImageAoi(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t keepSize);
    [[nodiscard]] int SetAoiSequence(uint32_t on);
    int GetRopEffect(uint32_t* flags); // 0x40 horizontal, 8 vertical
    [[nodiscard]] int SetRopEffect(uint32_t effect);

    // ---- color_mode.cpp
    bool IsColorCamera() const { return link.board.IsColor(); }
    int32_t GetColorMode() const; // with VY_CM_PACKED_TRANSFER, which the next takes, too
    [[nodiscard]] int SetColorMode(int32_t mode,
                                   uint32_t force); // 0x8000 and 0x9000 answer mode and bits per pixel
    // A display may have a colour mode of its own: this is the one that images have without it.
    int32_t GetApplicationsColorMode() const;
    [[nodiscard]] int SetApplicationsColorMode(int32_t mode);
    [[nodiscard]] int SetSensorColorMode(int32_t mode);
    [[nodiscard]] int SetColorModeFromDesktop(uint32_t displayMode);
    [[nodiscard]] int SetColorModeForDisplayMode(uint32_t displayMode);
    [[nodiscard]] int SetColorConverter(int32_t colorMode, uint32_t converterMode);
    [[nodiscard]] int ChooseSensorPixelType(int32_t colorMode, uint32_t converter);
    [[nodiscard]] int SetColorCorrection(int32_t mode, const double* factor);
    [[nodiscard]] int ReapplyColorCorrection();
    bool UsesSecondOrderCorrection() const { return m_keptGamma.has_value(); }
    double GetGamma() const; // the application's, which that correction then applies
    [[nodiscard]] int SetGamma(double gamma);
    [[nodiscard]] int InitColorCorrection();

    // ---- gpio.cpp; refusals of the GPIO calls are thrown
    int GetGpioConfig(VY_GPIO* record);
    [[nodiscard]] int SetGpioConfig(const VY_GPIO* record);
    [[nodiscard]] int SetPwmGpios(uint32_t mask);
    [[nodiscard]] int SetPwmParams(double frequency, double dutyCycle);
    void RemapGpioMask(uint32_t* mask);
    void RemapGpioNibble(uint32_t* word, uint32_t highHalf);
    uint32_t GetSupportedTriggerModes();

    // ---- hot_pixels.cpp
    static constexpr uint32_t kAdaptiveDefaultEnable = 0, kAdaptiveDefaultMode = 0, kAdaptiveDefaultLevel = 3;
    static constexpr uint32_t kAdaptiveMinLevel = 1, kAdaptiveMaxLevel = 5;

    uint32_t GetAdaptiveHotPixelEnable() const { return m_adaptiveEnable; }
    uint32_t GetAdaptiveHotPixelMode() const { return m_adaptiveMode; }
    uint32_t GetAdaptiveHotPixelLevel() const { return m_adaptiveLevel; }
    [[nodiscard]] int SetAdaptiveHotPixelEnable(uint32_t enable);
    [[nodiscard]] int SetAdaptiveHotPixelMode(uint32_t mode);
    [[nodiscard]] int SetAdaptiveHotPixelLevel(uint32_t level);
    uint64_t GetAdaptiveHotPixelCount();
    uint64_t GetAdaptiveHotPixelCount2();
    int GetAdaptiveHotPixelList(std::span<uint32_t> room); // count, then x and y of each
    int GetAdaptiveHotPixelList2(std::span<uint32_t> room);
    void RequestAdaptiveHotPixelDetection();
    void ResetAdaptiveHotPixelDetection();

    // Modes 0x8000 to 0x8002 answer the mode, the threshold and 0, with 0 in out.
    [[nodiscard]] int SetHotPixelCorrection(int32_t mode, uint32_t threshold, uint32_t* out, uint32_t force);
    [[nodiscard]] int ApplyHotPixelMode(uint32_t mode);
    int GetHotPixelTable(uint16_t* out); // count, then x and y of each
    [[nodiscard]] int UpdateHotPixelGeometry();
    [[nodiscard]] int InitHotPixelCorrection();

    // ---- user_eeprom.cpp
    // 64 user bytes; count -2 is the BoardEepromRecord, -4 the camera's number, others see CEEProm.
    int ReadEeprom(int32_t offset, uint8_t* buffer, int32_t count);
    [[nodiscard]] int WriteEeprom(int32_t offset, const uint8_t* data, int32_t count);
    [[nodiscard]] int SetCameraId(uint32_t deviceId, uint8_t cameraId);

    CEventHandler& events;           // what the application is told, and how
    CDriverBase& base;               // the four that follow, together as sensors get them
    CDriver& driver;                 // all requests to the driver
    CDrvQueueMgr& link;              // capture: its configuration, its raw images, and what the board can do
    CDrvMessageIO& messages;         // to the camera's processor
    CDrvRegisterIO& bus;             // the chips in the camera
    renderer::CEngine& conversion;   // raw images to colours
    CMemory& memory;                 // the application's image memories
    CSequence& sequence;             // those that live images go to, in order
    CDisplay& display;               // draws them into windows
    CDisplayManager& surfaces;       // live images in a window, with the application's overlay
    CCaptureEngine& capture;         // starts and stops images, and the thread that takes them
    CFunctions& functions;           // the camera's memories: their blocks, revisions, counters
    CEEProm& eeprom;                 // bytes and registers that applications read and write themselves
    CDigitalIO& io;                  // GPIO pins, LED, PWM, trigger input
    CSensorBase& sensor;             // exposure, gains, area and all else that the sensor does
    CBoard& controls;                // what follows every image: automatic controls, focus
    CAutoContrastCtrl& autoContrast; // exposure, gain and frame rate by brightness
    CAutoWBCtrl& autoWhiteBalance;   // colour gains

    int32_t lastError = 0;
    std::atomic<uint32_t> busSpeed = VY_BUS_USB_2;
    std::vector<uint32_t> lockedForDrawing; // memories that vy_LockDDMem has locked, the last one last
    bool allowNonHighSpeed = false;
    bool keepSettingsOnLoad = false; // the last parameter file changed only what it names
    bool removed = false;            // the camera is gone, the object waits for its return
    bool liveAtRemoval = false;
    std::function<void()> atReturn; // gives back what a call had changed for itself when the camera went
    bool autoClose = false;         // close the camera when it is removed
    bool reapplyAoi = false;        // the next ApplyImageAoi sends the area even when it is the same
    std::atomic<bool> missedSettings = false;   // see RecoverLater
    std::optional<uint32_t> displacedColorMode; // the application's, until a watched stream allows it again

private:
    int GetSensorInfo(SensorInfoRecord& out) override;
    uint16_t ReportedSensorId() override { return link.board.information.sensorId; }
    uint16_t ReadSensorRegisterWord() override;
    void SetSourceFormat(uint16_t format, uint32_t colorMode, uint32_t converter) override;
    uint32_t ExternalTrigger() override;
    uint32_t GetLongExposure() override;
    double GetLongestExposure() override;
    VYRA_HEED int CaptureVideo(int wait, int mode) override;

    void ReadEepromImage(uint32_t deviceId);
    [[nodiscard]] int ReadNetworkEepromImage(uint32_t deviceId);
    void StartTemperatureMonitor();
    void StopTemperatureMonitor();
    uint32_t LinkSpeed();
    uint32_t ReadNetworkSpeed();
    void Restore();
    void SendSettings();
    void RestoreSetting(const std::function<void()>& restore);
    void RestoreMirror();
    void RestoreCcdExposure();
    void RestoreHotPixels();
    void RestoreIo();
    void RestoreDriverEvents();
    void RestartLive();
    void SetInUse(uint32_t inUse);

    [[nodiscard]] int UpdateCaptureFormat(uint32_t colorMode);
    [[nodiscard]] int Mirror(uint32_t effect);
    void RememberColorMode();
    [[nodiscard]] int RestoreColorMode();
    void SwitchSecondOrderCorrection(bool on);
    void ApplyGamma();
    uint32_t GetMultiExposure();
    uint32_t GetPinCapabilities(uint32_t gpio);
    uint32_t GetPinConfiguration(uint32_t gpio);
    bool IsTakenByTrigger(uint32_t gpio, uint32_t use) const;
    void RequireStopped();
    [[nodiscard]] int SetAdaptiveHotPixels(uint32_t enable, uint32_t mode, uint32_t level);
    [[nodiscard]] int UseHotPixelsInCamera(uint32_t mode);
    [[nodiscard]] int SendHotPixels(uint32_t mode);

    uint32_t m_deviceId = 0;
    CameraInfoRecord m_camera{};
    BoardEepromRecord m_eeprom{};
    int32_t m_rememberedColorMode = -1; // -1: none
    std::optional<double> m_keptGamma;  // while the colour correction needs a linear lookup table
    uint32_t m_adaptiveEnable = kAdaptiveDefaultEnable, m_adaptiveMode = kAdaptiveDefaultMode;
    uint32_t m_adaptiveLevel = kAdaptiveDefaultLevel;
    bool m_missedHotPixels = false; // a camera that corrects them: the same wish has to be sent again
    std::recursive_mutex m_mutex;   // open, close and reopen
    std::shared_ptr<sequencer::ISequencerControl> m_sequencer;
    std::shared_ptr<LevelMonitor> m_temperature;
    std::shared_ptr<event_mgr::Event_manager> m_eventManager;
};

// Stops live capture for a change of settings and starts it again: by Resume, or when it goes.
class PausedLive
{
public:
    explicit PausedLive(CDevice* device, bool waitForFirstImage = false) // stops nothing yet
        : m_device(device), m_wait(waitForFirstImage)
    {
    }
    PausedLive(PausedLive&& other) noexcept;
    PausedLive& operator=(PausedLive&&) = delete;
    ~PausedLive() { std::ignore = Resume(); } // for who has a failure to tell already

    [[nodiscard]] int Stop(); // succeeds also when nothing runs; kInvalidParameter without a device
    void Pause();             // the same, failures are thrown
    [[nodiscard]] int Resume();

private:
    CDevice* m_device;
    bool m_stopped = false;
    bool m_wait;
};

inline void Awake(CDevice& device) // throws kStandby while the camera is in standby
{
    Require(device.link.GetStandbyState() == 0, kStandby);
}

// Makes a change that live images can't go through. The first failure is the answer.
int WhilePaused(CDevice& device, auto change)
{
    PausedLive live(&device);
    if (const int code = live.Stop())
        return code;
    const int code = change();
    const int restarted = live.Resume();
    return code != kSuccess ? code : restarted;
}

int GetPowerDeliveryInfo(CDriverBase& base, uint32_t* capabilities, uint32_t* state, uint32_t* third);
int SetPowerDeliveryValue(CDriverBase& base, uint32_t value);

bool IsSequencerActive(CDevice& device);

// The tone curve: of the application or a preset, with gamma; applied by the camera or by the conversion.
#pragma once

#include "renderer/tone_curve.h"

#include <cstdint>
#include <filesystem>
#include <mutex>

class CDevice;

// The table that a camera has of its own.
enum class HardwareLutKind
{
    None,
    OfSensor,
    OneForAll, // colours
    PerColorOfUsbBoard,
    PerColorOfGigEBoard,
};

constexpr bool HasTableForEachColor(HardwareLutKind kind) // while the camera converts the colours
{
    return kind == HardwareLutKind::PerColorOfUsbBoard || kind == HardwareLutKind::PerColorOfGigEBoard;
}

namespace lut_place { // VY_LUT_INFO.place

enum Bit : uint32_t
{
    Unavailable = 0x1,
    InCamera = 0x10,
    InConversion = 0x20,
    WithGamma = 0x100,
    WithCurve = 0x200,
};

}

class CLut
{
public:
    // Mode in which the camera takes the curve and the conversion only the gamma.
    static constexpr uint32_t kCameraLutMode = 1000;

    CLut();

    int Attach(CDevice* device);
    int Apply();
    int SetEnabled(uint32_t on);
    uint32_t IsEnabled() const { return m_enabled; }
    int SetMode(uint32_t mode);
    void EnterCameraLutMode();
    int SetGamma(double gamma);
    double GetGamma() const { return m_gamma; }
    int SetUserLut(const LutDefinition* definition);
    int LoadCameraLutFile(const std::filesystem::path& file);
    int SaveCameraLutFile(const std::filesystem::path& file);
    LutDefinition GetUserLut() const;
    LutDefinition GetCombinedLut() const;
    const VY_LUT_STATE& GetSupportInfo() const { return m_support; }
    const VY_LUT_INFO& GetState() const { return m_state; }
    int GetLutTables(uint32_t selector, uint32_t entries, double* red, double* green, double* blue) const;
    void SetPerColorCameraLut(uint32_t on) { m_perColorCameraLut = on; }
    int WriteHardwareLut(uint32_t flags);
    HardwareLutKind GetHardwareKind() const { return m_hardwareKind; }

    // For the conversion engine.
    bool IsForStoredImages() const;
    void CopyUserTable(LutTable* table) const;

private:
    std::unique_lock<std::recursive_mutex> LockConversion() const;
    void Rebuild();
    void FindSupport();
    int Decide();
    uint32_t CompatiblePlace(uint32_t active) const;
    bool LeavesImageRaw() const;
    int SwitchHardwareLutOff();
    int SendSwitchOffRecord();

    CDevice* m_device = nullptr; // borrowed: the device owns this object
    HardwareLutKind m_hardwareKind = HardwareLutKind::None;
    uint32_t m_mode = 0;
    uint32_t m_enabled = 0;
    uint32_t m_perColorCameraLut = 0;
    bool m_cameraHasCurve = false; // which it keeps until it has heard that it shall not
    double m_gamma = 1.0;
    VY_LUT_INFO m_state{};
    VY_LUT_STATE m_support{};
    LutTable m_user, m_combined, m_gammaTable;
};

int ProbeHardwareLutKind(CDevice* device, HardwareLutKind* kind);

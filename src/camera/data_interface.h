// The link on which a sensor's pixels reach the camera's FPGA: its set-up, power-up and power-down.
#pragma once

#include "base/return_codes.h"

#include <cstdint>

struct CDriverBase;

namespace camera::data_interface {

// All operations answer a return code.
struct iDataInterface
{
    virtual ~iDataInterface() = default;
    virtual int PowerUp() = 0;
    virtual int PowerDown() = 0;
};

enum class DataFormat : uint32_t
{
    Other = 0,
    Bits8 = 1,
    Bits10 = 2,
    Bits12 = 4,
};

// What a sensor wants of the LVDS receiver: it edits the receiver's two control words.
struct iLvdsInterfaceConfig
{
    virtual ~iLvdsInterfaceConfig() = default;
    virtual int BuildControlWord(uint32_t& word) const = 0;
    virtual int BuildExtendedWord(uint32_t& word) const = 0;
};

struct CLvdsInterfaceConfig : iLvdsInterfaceConfig
{
    CLvdsInterfaceConfig(uint32_t clockMHz, uint8_t lanes, bool twoChannels, bool fourChannels,
                         DataFormat format, uint8_t boardType);
    int BuildControlWord(uint32_t& word) const override;
    int BuildExtendedWord(uint32_t& word) const override;

    uint32_t clock; // MHz
    uint8_t lanes;
    bool twoChannels, fourChannels;
    DataFormat format;
    uint8_t boardType;
};

struct CLvdsInterfaceConfig_OnSemi_Python : CLvdsInterfaceConfig
{
    CLvdsInterfaceConfig_OnSemi_Python(const CLvdsInterfaceConfig& link, uint16_t extension, bool firstOption,
                                       bool secondOption, uint32_t wordWidth);
    int BuildControlWord(uint32_t& word) const override;
    int BuildExtendedWord(uint32_t& word) const override;

    uint16_t extension;
    bool firstOption, secondOption;
    uint32_t wordWidth; // 8 or 16
};

struct CLvdsInterfaceConfigAptina : iLvdsInterfaceConfig
{
    CLvdsInterfaceConfigAptina(double clockMHz, uint8_t lanes, uint8_t channels, uint8_t bitsPerPixel);
    int BuildControlWord(uint32_t& word) const override;
    int BuildExtendedWord(uint32_t& word) const override;

    double clock; // MHz
    uint8_t lanes, channels, bitsPerPixel;
};

// Starts in an unknown power state: power it down once before the first configuration.
class CLvdsInterface : public iDataInterface
{
public:
    explicit CLvdsInterface(CDriverBase& device) : m_device(device) {}

    int PowerUp() override;
    int PowerDown() override;
    int Configure(const iLvdsInterfaceConfig& configuration); // only while powered down
    void SetRetryDelay(uint32_t milliseconds) { m_retryDelay = milliseconds; }

private:
    enum class Power
    {
        Down,
        Up,
        Unknown,
    };

    uint32_t ReadFpga(uint16_t address);
    void ChangeControl(uint32_t clear, uint32_t set);
    void WaitForStatus(uint32_t mask, uint32_t busy, uint32_t timeoutMs);
    uint32_t Synchronise();

    CDriverBase& m_device;
    Power m_power = Power::Unknown;
    uint32_t m_retryDelay = 10; // milliseconds
};

struct CMipiInterfaceConfigAptina
{
    uint32_t linkWord;
    uint32_t clock; // MHz
    uint8_t bitsPerPixel;

    uint32_t GetLineUnit() const; // pixels; lines are filled up to a multiple of it
};

class CMipiInterface : public iDataInterface
{
public:
    explicit CMipiInterface(CDriverBase& device) : m_device(device) {}

    int PowerUp() override { return kSuccess; }
    int PowerDown() override { return kSuccess; }
    int Configure(const CMipiInterfaceConfigAptina& configuration);

private:
    CDriverBase& m_device;
};
}

// The one place where a camera talks to its driver.
#pragma once

#include "devicedriver/driver.h"
#include "devicedriver/requests.h"
#include "link/recording.h"

#include <cstdint>
#include <memory>
#include <mutex>

class CDriver
{
public:
    explicit CDriver(std::unique_ptr<devicedriver::CDriver> attached = nullptr);
    ~CDriver();
    CDriver(const CDriver&) = delete;
    CDriver& operator=(const CDriver&) = delete;

    [[nodiscard]] int OpenDevice(uint32_t& deviceId); // 0 opens the first camera that is free
    void CloseDevice();
    bool IsOpen() const;
    bool IsGone(); // asks the driver: the camera was unplugged since it was opened
    bool IsNetworkCamera() const { return m_network; }
    uint32_t GetDeviceId() const { return m_deviceId; } // of the camera that was opened last
    uint32_t GetDeviceIndex() const { return m_driver ? m_driver->GetDeviceIndex() : 0; } // the driver's own

    // Every request but messages and command buffers goes through here; the buffer receives the answer.
    [[nodiscard]] int DeviceIoRequest(uint32_t code, void* buffer, uint32_t size,
                                      uint32_t* returned = nullptr, uint32_t* systemError = nullptr);

    // Features of the camera's firmware, by the groups of requests.h. The camera gets the parameters' bytes
    // as they are; a question is answered in them, and for some groups also in the identifier.
    template <class Parameters>
    [[nodiscard]] int SetFeature(uint32_t group, uint32_t id, const Parameters& parameters)
    {
        FeatureRecord<Parameters> record{{group, id, sizeof parameters}, parameters};
        return SendDevFeature(request::SetFeature, record);
    }
    template <class Parameters>
    int GetFeature(uint32_t group, Parameters& parameters, uint32_t* id = nullptr)
    {
        FeatureRecord<Parameters> record{{group, id ? *id : 0, sizeof parameters}, parameters};
        const int result = SendDevFeature(request::GetFeature, record);
        parameters = record.parameters;
        if (id)
            *id = record.header.id;
        return result;
    }

    [[nodiscard]] int ExchangeMessage(CameraMessage* message, uint32_t p1, uint32_t p2, uint32_t p3);
    [[nodiscard]] int SendMessage(CameraMessage* message, uint32_t length);
    [[nodiscard]] int ExchangeShortMessage(CameraMessage* message, uint8_t length);
    [[nodiscard]] int SendModuleMessage(uint8_t* message); // its first 16 bits hold its length
    [[nodiscard]] int SendCommandBuffer(uint8_t* buffer);  // CommandBufferHeader and records

    // Bits 28 and 29 of a bus address are flags of the request.
    int ReadI2C(uint8_t device, uint32_t address, uint32_t length, uint8_t* out, uint16_t sensorId);
    [[nodiscard]] int WriteI2C(uint8_t device, uint32_t address, uint32_t length, const uint8_t* data,
                               uint32_t flag, uint16_t sensorId);

    int ReadRegister(uint16_t address, uint32_t* value);
    [[nodiscard]] int SendRegisterList(RegisterListRequest* list);
    int ReadRegisterBlock(uint16_t deviceId, uint32_t kind, uint32_t address, uint32_t* out, uint16_t bytes);
    [[nodiscard]] int WriteRegisterBlock(uint16_t deviceId, uint32_t kind, uint32_t address, uint32_t* data,
                                         const uint8_t* mask,
                                         uint16_t bytes); // data receives what the camera answers

    int DeviceRead(uint32_t kind, uint32_t address, void* buffer, uint32_t size, uint32_t deviceIndex = 0);
    [[nodiscard]] int DeviceWrite(uint32_t kind, uint32_t address, const void* buffer, uint32_t size,
                                  uint32_t deviceIndex = 0, uint32_t verify = 1);

    NtStatus RegisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState);
    NtStatus UnregisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t mode);
    int QueryDriverValue(uint32_t id, uint32_t* value); // of a memory kind: its size

    sequencer::SequencerObserver& GetSequencerObserver() { return m_observer; }

private:
    template <class Parameters>
    struct FeatureRecord
    {
        static_assert(alignof(Parameters) <= alignof(FeatureHeader), "they follow without a gap");

        FeatureHeader header;
        Parameters parameters;
    };

    template <class Parameters>
    [[nodiscard]] int SendDevFeature(uint32_t code, FeatureRecord<Parameters>& record)
    {
        return DeviceIoRequest(code, &record, sizeof record.header + sizeof record.parameters);
    }

    [[nodiscard]] int OpenById(uint32_t deviceId);
    void Attach(std::shared_ptr<devicedriver::CDriver> driver);
    [[nodiscard]] int SendDirectly(uint32_t code, void* buffer, uint32_t size);
    void Observe(uint32_t code, const void* buffer, uint32_t size);
    [[nodiscard]] int TransferRegisterList(uint16_t address, uint32_t* values, uint16_t bytes, bool write);

    std::shared_ptr<devicedriver::CDriver> m_driver;
    std::mutex m_changing; // of m_driver: forced triggers are sent without the camera's lock
    bool m_network = false;
    uint32_t m_deviceId = 0;
    sequencer::SequencerObserver m_observer;
};

// The tagged blocks in a camera's memories, its revisions, its load and its counters.
#pragma once

#include "camera/legacy_ccd/register_set.h"
#include "correction/hot_pixels.h"
#include "link/driver_base.h"

#include <vyra/vyra.h>

#include <cstdint>

struct CameraParameterRecord;

// Memory blocks that hold parameter sets.
enum ParameterBlock : uint32_t
{
    ParameterSet1 = 1025,
    ParameterSet2 = 1026,
    ParameterExtension = 1027,
};

class CFunctions : public IHotPixelStore
{
public:
    explicit CFunctions(CDriverBase& base) : m_base(base) {}

    int OpenDevice(uint32_t& deviceId); // with VY_BY_DEVICE, else kNotSupported
    void CloseDevice();
    void SetXOffset(uint32_t offset) { m_xOffset = offset; } // of stored hot pixels, columns

    int WriteFactoryList(const HotpixelList& list);
    std::optional<HotpixelList> ReadFactoryList() override;
    std::optional<HotpixelList> ReadCameraUserList() override;
    int GetBadCount(); // -1: no list, as the next
    int GetUbpCount();
    int WriteSecondHotPixelList(const HotpixelList& list);
    int ClearSecondHotPixelList();
    int GetSecondHotPixelCapacity();

    int ReadSerialNumber(char serial[12]);
    int WriteSerialNumber(const char serial[12], bool clearTag);
    int ReadCcdRecord(CcdRecord* record, uint32_t size);
    int WriteCcdRecord(CcdRecord* record, uint32_t size); // sets its check sum

    bool HasEepromBlock(uint32_t block);
    int ReadEepromBlockRaw(uint32_t block, uint8_t* buffer);
    int DeleteEepromBlock(uint32_t block);
    int ReadEepromSet(uint32_t block, CameraParameterRecord& record); // marks what is there
    // The extension lies where the second set does: it is left out while there is one, unless that may go.
    int WriteEepromSet(uint32_t block, const CameraParameterRecord& record, bool overSecondSet);

    int GetRevisionInfo(VY_REVISION_INFO* record, bool readSpi, uint32_t deviceId);
    int WriteRevisionInfo(const VY_REVISION_INFO* record, uint32_t deviceId);
    uint32_t GetUsedBandwidth();       // bytes a second
    int ReadBoardStatus(uint32_t* ms); // the driver's time-out
    int GetEventCounters(uint32_t* first, uint32_t* second);
    int ResetEventCounters();

private:
    CDriverBase& m_base;
    uint32_t m_xOffset = 0;
    uint32_t m_lostCounter = 0;
};

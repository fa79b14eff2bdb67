/*
 * Checks how a register cache spares traffic to a chip, and when it must distrust what it
 * remembers. The fixture puts the cache on a Transport, which hands requests to a Chip: a map of
 * registers that counts them and fails on demand. Tests prepare the chip, call the cache and
 * compare counters and registers.
 */
#include "base/errors.h"
#include "camera/register_cache.h"

#include <gtest/gtest.h>

#include <map>

namespace {

using RegisterIO::CRegisterCache;
using RegisterIO::TemporaryModification;

struct Chip
{
    std::map<uint32_t, uint32_t> registers;
    int reads = 0, writes = 0;
    int readResult = 0, writeResult = 0, flushResult = 0;
};

struct Transport : RegisterIO::RegisterIO_Intf
{
    explicit Transport(Chip& chip) : chip(chip) {}
    int Read(uint32_t address, uint32_t* value) override
    {
        ++chip.reads;
        *value = chip.registers[address];
        return chip.readResult;
    }
    int Write(uint32_t address, uint32_t value) override
    {
        ++chip.writes;
        // A refused write leaves the register alone but is counted, so tests can tell an attempt
        // from a change.
        if (chip.writeResult == 0)
            chip.registers[address] = value;
        return chip.writeResult;
    }
    int BeginBatch() override { return 0; }
    int FlushBatch(uint8_t) override { return chip.flushResult; }
    Chip& chip;
};

struct RegisterCache : testing::Test
{
    // Must stand before the cache, whose transport keeps a reference to it.
    Chip chip;
    CRegisterCache cache{std::make_unique<Transport>(chip)};
    uint32_t value = 0;
};

TEST_F(RegisterCache, AsksOnlyForWhatItDoesNotKnow)
{
    chip.registers[1] = 7;
    EXPECT_EQ(cache.Read(1, &value), 0);
    EXPECT_EQ(cache.Read(1, &value), 0);
    EXPECT_EQ(value, 7u);
    EXPECT_EQ(chip.reads, 1);
    cache.Invalidate(1);
    cache.Read(1, &value);
    cache.Read(1, &value, true);
    EXPECT_EQ(chip.reads, 3);
}

TEST_F(RegisterCache, WritesOnlyWhatChanges)
{
    EXPECT_EQ(cache.Write(1, 0), 0); // unknown until now
    EXPECT_EQ(cache.Write(1, 0), 0);
    EXPECT_EQ(chip.writes, 1);
    cache.Write(1, 0, true);
    cache.SetRegisterCached(1, false);
    cache.Write(1, 0);
    EXPECT_EQ(chip.writes, 3);
}

TEST_F(RegisterCache, ChangesTheBitsOfAMask)
{
    chip.registers[1] = 0xF0;
    // The value comes before the mask: 0xF0 keeps its bits outside 0x3C and becomes 0xFC, and
    // without 0x80 that is 0x7C.
    EXPECT_EQ(cache.WriteMasked(1, 0xFF, 0x3C), 0);
    EXPECT_EQ(cache.SetBits(1, 0x80, false), 0);
    EXPECT_EQ(chip.registers[1], 0x7Cu);
    chip.readResult = kTimeout;
    // Register 2 is unknown, so its other bits have to be read first; when that fails, nothing may
    // be written.
    EXPECT_EQ(cache.SetBits(2, 1, true), kTimeout);
    EXPECT_EQ(chip.registers[2], 0u);
}

TEST_F(RegisterCache, DoesNotBelieveInAFailedWrite)
{
    chip.writeResult = kIoFailed;
    EXPECT_EQ(cache.Write(1, 5), kIoFailed);
    chip.writeResult = 0;
    EXPECT_EQ(cache.Write(1, 5), 0);
    EXPECT_EQ(chip.writes, 2);
}

TEST_F(RegisterCache, DoesNotBelieveInAFailedBatch)
{
    cache.BeginBatch();
    // Inside a batch an unknown register cannot be read, hence its bits cannot be changed either.
    EXPECT_EQ(cache.Read(1, &value), kNotSupported);
    EXPECT_EQ(cache.SetBits(1, 1, true), kNotSupported);
    cache.Write(1, 5);
    chip.flushResult = kIoFailed;
    EXPECT_EQ(cache.FlushBatch(2), kIoFailed);

    // The same value goes out again, because the failed flush made the cache forget it. The read
    // after it shows that the batch has ended too.
    cache.Write(1, 5);
    EXPECT_EQ(chip.writes, 2);
    EXPECT_EQ(cache.Read(1, &value), 0);
}

TEST_F(RegisterCache, PutsKnownValuesBackAfterAReset)
{
    cache.Write(1, 5);
    cache.Write(2, 6);
    cache.Invalidate(2);
    chip.registers.clear();
    EXPECT_EQ(cache.WriteBackAll(), 0);
    EXPECT_EQ(chip.registers, (std::map<uint32_t, uint32_t>{{1, 5}}));

    chip.registers[1] = 9;
    uint32_t changed = 0;
    EXPECT_EQ(cache.RefreshAll(&changed), 0);
    // Register 1 went from 5 to 9; the invalidated register 2 reads 0 and counts as well.
    EXPECT_EQ(changed, 2u);
}

TEST_F(RegisterCache, DumpsALineARegister)
{
    cache.Write(0x10, 0x1234);
    cache.Invalidate(0x20);
    EXPECT_EQ(cache.Dump(), "(0x00000010):  0x00001234  \n(0x00000020):  0x00000000 D\n");
}

TEST_F(RegisterCache, ModifiesForAWhile)
{
    chip.registers[1] = 3;
    {
        TemporaryModification modification(cache, 1, 8);
        EXPECT_EQ(chip.registers[1], 8u);
    }
    EXPECT_EQ(chip.registers[1], 3u);

    chip.readResult = kIoFailed;
    {
        TemporaryModification modification(cache, 2, 8);
        EXPECT_EQ(modification.GetError(), kIoFailed);
    }
    // These are the 8 and the 3 of register 1: a modification that could not read the old value
    // writes neither at its start nor at its end.
    EXPECT_EQ(chip.writes, 2);
}

}

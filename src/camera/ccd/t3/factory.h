// Brings a camera's T3 timing core from any state to running free with the timing of its sensor.
#pragma once

#include "camera/ccd/t3/entity.h"

#include <memory>

namespace ccd {

inline constexpr uint32_t kSettlingMs = 11; // of the core's clocks, around a reset of its timing generator

class CT3Factory
{
public:
    // Throws the code of the step that fails; kNotSupportedByCamera for a board that has no such core.
    static std::unique_ptr<CT3Entity> Build(const CCcdTimingStructure& timing, uint32_t boardFamily,
                                            CSPI& spi);

private:
    CT3Factory(const CCcdTimingStructure& timing, CSPI& spi);

    void InitTimingCore(uint32_t boardFamily) const;
    void ResetCore() const;
    void CloseMasks(CT3RegBankFieldHor field) const;
    void SelectOutputs(uint32_t bus, std::span<const VBusMember> outputs) const;
    void ProgramSequences() const;
    void StartTimingCore() const;

    const CCcdTimingStructure& m_timing;
    CRegisterMapT3Access m_registers;
};

}

// Automatic exposure that keeps a share of the pixels at white, with a configuration of its own.
#pragma once

#include "img/captured_image.h"

#include <vyra/vyra.h>

#include <cstdint>
#include <functional>
#include <memory>

class CDevice;

namespace AutoImageControl {

constexpr uint32_t kVersion = 1; // of VY_PEAK_WHITE and its ranges

enum Evaluation : uint32_t
{
    WhiteLevel = 1,
    MeanLevel = 2, // leaves the exposure to CAutoContrastCtrl
};

class AutoImageController
{
public:
    explicit AutoImageController(CDevice& device);
    ~AutoImageController();

    void ProcessImage(const CapturedImage& image);

    uint32_t GetMode() const;
    void SetMode(uint32_t mode); // 0 off
    uint32_t GetSubMode() const;
    void SetSubMode(uint32_t once);
    void SelectEvaluation(uint32_t evaluation); // throws kInvalidParameter for an unknown one
    uint32_t GetSelectedEvaluation() const;
    void SetFinishedCallback(std::function<void()> call);
    uint32_t GetSkipFrames() const;
    void SetSkipFrames(uint32_t count); // throws kInvalidParameter outside the range
    VY_PEAK_WHITE GetConfiguration() const;
    int SetConfiguration(VY_PEAK_WHITE wanted); // whole or not at all
    static VY_PEAK_WHITE GetDefaultConfiguration();
    VY_PEAK_WHITE_RANGES GetRanges() const;

private:
    struct State;
    std::unique_ptr<State> m_state;
};

}

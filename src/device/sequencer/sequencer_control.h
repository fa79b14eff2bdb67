// The sequencer of a camera that has one, with the library's copy of its sets.
#pragma once

#include "device/sequencer/control.h"

#include <array>
#include <cstdint>
#include <map>
#include <set>

namespace sequencer {

// The getters for the two modes, the current set, the start set and the selected feature answer
// from members and send nothing to the camera. Whoever changes one of these has to keep the member
// and the camera in step, or callers get stale answers.
class SequencerControl : public ISequencerControl
{
public:
    explicit SequencerControl(CDevice& device);

    bool IsSupported() override { return true; }
    void SetSequencerEnabled(bool on) override;
    bool IsSequencerEnabled() override { return m_running; }
    void SetConfigurationMode(bool on) override;
    bool IsConfigurationMode() override { return m_editing; }
    uint32_t GetFirmwareStatus() override;
    uint32_t GetCapabilities() override;
    void Reset() override;

    void SelectSet(uint32_t index) override;
    uint32_t GetCurrentSet() override { return m_current; }
    void SetStartSet(uint32_t index) override;
    uint32_t GetStartSet() override { return m_startSet; }
    void SendCurrentSetCommand() override;
    void SaveCurrentSet() override;
    // kSets is also the size of m_sets, so valid indices run from 0 to kSets - 1.
    uint32_t GetMaxSets() override { return kSets; }

    void SelectFeature(uint64_t feature) override;
    uint64_t GetSelectedFeature() override { return m_selectedFeature; }
    void SetFeatureEnabled(bool on) override;
    bool IsFeatureEnabled() override;
    FeatureValue GetFeatureValue() override;
    uint64_t GetSupportedFeatures() override;
    uint64_t GetEnabledFeatures() override;

    void SetPath(uint32_t index, const Path& path) override;
    Path GetPath(uint32_t index) override;
    uint32_t GetMaxPaths() override { return kPaths; }

    void RestoreToCamera() override;
    void SaveConfiguration(const wchar_t* file) override; // file.cpp, as the next
    void LoadConfiguration(const wchar_t* file) override;

private:
    // The values are written out one by one, so a name put in between doesn't shift the others.
    // SetPathField takes one of them too, to tell which field of a path is meant.
    enum Command : uint32_t
    {
        kReset = 0,
        kRun = 1,
        kEdit = 2,
        kSelectFeature = 3,
        kSwitchFeature = 4,
        kSelectSet = 5,
        kStoreSet = 6,
        kCurrentSet = 7,
        kGetStatus = 8,
        kStartSet = 9,
        kSelectPath = 10,
        kNextIndex = 11,
        kTriggerSource = 12,
        kTriggerActivation = 13,
        kGetCapabilities = 14,
    };

    // What the registers of a set depend on besides its values.
    struct Readout
    {
        double rowTime = 0, scaler = 0;
        uint32_t clock = 0, width = 0, height = 0, binning = 0, subsampling = 0, gainBoost = 0, mirror = 0;
        // The defaulted comparison takes in each field, the doubles exactly. A field added here
        // joins it without further work, and even a tiny change of rowTime makes two readouts
        // differ.
        bool operator==(const Readout&) const = default;
    };

    struct Set
    {
        bool valid = false;                      // stored by the application
        std::map<int32_t, FeatureValue> stored;  // by it; places are in pixels of the sensor
        std::map<int32_t, FeatureValue> reached; // in the camera, where less may be possible now
        std::array<Path, kPaths> paths;
        Readout sentFor; // zeros: not in the camera
    };
    class Recorder;
    struct FileContent;

    void Send(Command command, uint32_t value);
    uint32_t Ask(Command command);
    void SetPathField(uint32_t path, Command field, uint32_t value);
    void Clear();
    void Replay(const FileContent& content);
    void RequireConfigurationMode() const;
    bool CanBeUsed();
    void SwitchFeature(int32_t feature, bool on);
    void StoreSet();
    void RestoreSets();
    void RestoreSet(uint32_t index);
    void RecordSet();
    void RepeatSettings();
    bool AreSetsOutdated();
    Readout CurrentReadout();
    double PixelsOf(int32_t feature) const;
    FeatureValue InImage(int32_t feature, const FeatureValue& stored) const;
    FeatureValue NearestPossible(int32_t feature, const FeatureValue& stored);
    FeatureValue ReadFeature(int32_t feature);
    void ApplyFeature(int32_t feature, const FeatureValue& value);
    // The index isn't checked, so m_current has to stay below kSets.
    Set& Current() { return m_sets[m_current]; }

    // Held by reference, so the device has to outlive this object.
    CDevice& m_device;
    bool m_running = false, m_editing = false;
    // Kept outside Set, so choosing another set leaves it alone.
    std::set<int32_t> m_enabledFeatures; // for all sets
    // At first each entry has valid false and sentFor zero, so none counts as stored or as present
    // in the camera.
    std::array<Set, kSets> m_sets;
    uint32_t m_current = 0, m_startSet = 0;
    // The public calls pass features in 64 bits, the maps and private helpers in 32, so a feature
    // has to fit into int32_t before it serves as a key.
    uint64_t m_selectedFeature = 0;
};

}

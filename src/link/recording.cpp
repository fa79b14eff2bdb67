/*
 * Keeps the latest bytes written to each register that was added to a feature beforehand; an
 * observer forwards writes to this store once attached.
 */
#include "link/recording.h"

#include <stdexcept>

namespace camera::sequencer {

RegisterStore& Sequencer::AddFeature(int32_t feature)
{
    m_mask |= static_cast<uint64_t>(int64_t{feature});
    return m_features[feature];
}

void Sequencer::Record(RegisterKind kind, uint32_t address, std::span<const uint8_t> data)
{
    for (auto& [feature, store] : m_features) {
        const auto place = store.find({kind, address});
        // Registers not added before are skipped, and one shared by two features is updated in
        // both.
        if (place != store.end())
            place->second.assign(data.begin(), data.end());
    }
}

RegisterStore& Sequencer::GetRegisterStore(int32_t feature)
{
    const auto place = m_features.find(feature);
    if (place == m_features.end())
        throw std::out_of_range("Invalid feature");
    return place->second;
}

}

namespace sequencer {

void SequencerObserver::Attach(std::shared_ptr<camera::sequencer::Sequencer> store)
{
    m_store = std::move(store);
    m_enabled = true;
}

void SequencerObserver::AttachWithMask(std::shared_ptr<camera::sequencer::Sequencer> store, uint32_t mask)
{
    // Attach leaves the mask alone; at its initial 0, Wants refuses any nonzero request.
    m_mask = mask;
    Attach(std::move(store));
}

}

// Images that were on their way when a setting was made may still have the former one: sensors wait until
// they have passed.
#pragma once

#include <cstdint>

class CDriver;

void LetImagesPass(uint32_t ms);

// Many settings that this thread makes while no images are taken. There is one wait for all, at the end, in
// place of one after each: with long exposures these would last for half a minute.
class SettingsTogether
{
public:
    explicit SettingsTogether(CDriver& driver);
    ~SettingsTogether();
    SettingsTogether(const SettingsTogether&) = delete;

private:
    CDriver& m_driver;
};

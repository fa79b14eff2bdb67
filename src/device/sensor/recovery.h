// Brings a sensor back that was out of reach in the middle of a setting: half programmed, it may send
// nothing.
#pragma once

class CDevice;

// After a call in which that has happened: the sensor starts anew before the next images do. Live images that
// are running, or due, begin again for it, once this call is over.
void RecoverLater(CDevice& device);

// Before images start, and only between settings. Does nothing for a sensor that has heard all.
int RecoverSensor(CDevice& device);

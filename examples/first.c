#include <vyra/vyra.h>
int main(void)
{
    uint32_t camera = 0; /* 0: the first free camera */
    char* memory;
    int32_t id;
    VY_SENSOR_INFO sensor;
    double ms = 20;
    if (vy_InitCamera(&camera, 0))
        return 1;
    vy_GetSensorInfo(camera, &sensor);
    vy_SetColorMode(camera, VY_CM_MONO8); /* 8 bits a pixel */
    vy_AllocImageMem(camera, (int32_t)sensor.width, (int32_t)sensor.height, 8, &memory, &id);
    vy_SetImageMem(camera, memory, id);
    vy_Exposure(camera, VY_EXPOSURE_SET, &ms, sizeof ms); /* ms becomes the value reached */
    vy_FreezeVideo(camera, VY_WAIT);
    vy_SaveImage(camera, "first.bmp");
    return vy_ExitCamera(camera);
}

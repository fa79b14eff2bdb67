/* Opens the first free camera, takes a picture, watches live images for a second, and saves picture.png. */
#include <vyra/vyra.h>

#include <stdio.h>
#include <time.h>

enum { MEMORIES = 4 };

static double seconds(void)
{
    struct timespec now;
    timespec_get(&now, TIME_UTC);
    return (double)now.tv_sec + 1e-9 * (double)now.tv_nsec;
}

static int failed(uint32_t camera, const char* what)
{
    int32_t code = 0;
    const char* text = "no camera found";
    vy_GetError(camera, &code, &text);
    fprintf(stderr, "Can't %s: %s\n", what, text);
    return 1;
}

int main(void)
{
    uint32_t camera = 0; /* 0: the first free camera */
    if (vy_InitCamera(&camera, 0))
        return failed(camera, "open a camera");

    VY_SENSOR_INFO sensor;
    vy_GetSensorInfo(camera, &sensor);
    printf("%s, %u x %u pixels\n", sensor.model, sensor.width, sensor.height);

    /* Images go into these memories in turn; a queue keeps them until they are fetched. */
    vy_SetColorMode(camera, VY_SET_CM_RGB24);
    for (int i = 0; i < MEMORIES; i++) {
        char* memory;
        int32_t id;
        vy_AllocImageMem(camera, (int32_t)sensor.width, (int32_t)sensor.height, 24, &memory, &id);
        vy_AddToSequence(camera, memory, id);
    }

    double milliseconds = 40;
    vy_Exposure(camera, VY_EXPOSURE_SET, &milliseconds, sizeof milliseconds); /* becomes the value reached */
    if (vy_FreezeVideo(camera, VY_WAIT))
        return failed(camera, "take a picture");
    printf("one picture, exposed for %.2f ms\n", milliseconds);
    if (vy_SaveImageEx(camera, "picture.png", VY_FILE_PNG, 0))
        return failed(camera, "save picture.png");
    printf("saved as picture.png\n");

    char* memory;
    int32_t id;
    int images = 0;
    vy_InitImageQueue(camera, 0);
    vy_CaptureVideo(camera, VY_DONT_WAIT);
    const double start = seconds();
    while (seconds() < start + 1 && vy_WaitForNextImage(camera, 1000, &memory, &id) == 0) {
        images++; /* the image is yours until you give the memory back */
        vy_UnlockSeqBuf(camera, id, memory);
    }
    printf("%.1f live images a second\n", images / (seconds() - start));
    vy_StopLiveVideo(camera, VY_WAIT);
    return vy_ExitCamera(camera);
}

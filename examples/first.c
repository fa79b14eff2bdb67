/* Opens the first free camera, lets it find exposure and white balance, saves picture.png, and watches live
 * images for a second. */
#include <vyra/vyra.h>

#include <stdio.h>
#include <time.h>

enum
{
    MEMORIES = 4,
    MOST_TRIES = 100
};

static double seconds(void)
{
    struct timespec now;
    timespec_get(&now, TIME_UTC);
    return (double)now.tv_sec + 1e-9 * (double)now.tv_nsec;
}

static int failed(uint32_t camera, const char* what, int32_t error)
{
    const char* text = "which vyra/vyra.h explains"; /* a camera that isn't open has no text */
    vy_GetError(camera, NULL, &text);
    fprintf(stderr, "Can't %s: error %d, %s\n", what, (int)error, text);
    return 1;
}

static void set_automatic(uint32_t camera, int32_t command, double value)
{
    vy_SetAutoParameter(camera, command, &value, NULL);
}

static int is_on(uint32_t camera, int32_t question)
{
    double on = 0;
    vy_SetAutoParameter(camera, question, &on, NULL);
    return on != 0;
}

int main(void)
{
    uint32_t camera = 0; /* 0: the first free camera */
    int32_t error = vy_InitCamera(&camera, 0);
    if (error)
        return failed(camera, "open a camera", error);

    VY_SENSOR_INFO sensor;
    vy_GetSensorInfo(camera, &sensor);
    printf("%s, %u x %u pixels\n", sensor.model, sensor.width, sensor.height);

    /* Images go into these memories in turn; a queue keeps them until they are fetched. */
    VY_PAIR size; /* some cameras begin with less than the whole sensor */
    vy_AOI(camera, VY_AOI_GET_SIZE, &size, sizeof size);
    vy_SetColorMode(camera, VY_CM_BGR8_PACKED);
    for (int i = 0; i < MEMORIES; i++) {
        char* memory;
        int32_t id;
        vy_AllocImageMem(camera, size.x, size.y, 24, &memory, &id);
        vy_AddToSequence(camera, memory, id);
    }

    /* Both automatics learn from every picture, and switch themselves off when they are content. */
    set_automatic(camera, VY_AUTO_SET_SKIP, 0);
    set_automatic(camera, VY_AUTO_SET_ONCE, 1);
    set_automatic(camera, VY_AUTO_SET_EXPOSURE, 1);
    set_automatic(camera, VY_AUTO_SET_WB_SKIP, 0);
    set_automatic(camera, VY_AUTO_SET_WB_ONCE, 1);
    set_automatic(camera, VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
    int tries = 0;
    do {
        error = vy_FreezeVideo(camera, VY_WAIT);
        if (error)
            return failed(camera, "take a picture", error);
    } while (++tries < MOST_TRIES && (is_on(camera, VY_AUTO_GET_EXPOSURE) || is_on(camera, VY_AUTO_GET_WB)));

    double milliseconds = 0;
    vy_Exposure(camera, VY_EXPOSURE_GET, &milliseconds, sizeof milliseconds);
    printf("exposure and white balance found in %d pictures: %.2f ms\n", tries, milliseconds);
    error = vy_SaveImageEx(camera, "picture.png", VY_FILE_PNG, 0);
    if (error)
        return failed(camera, "save picture.png", error);
    printf("saved as picture.png\n");

    char* memory;
    int32_t id;
    int images = 0;
    vy_InitImageQueue(camera, 0);
    vy_CaptureVideo(camera, VY_DONT_WAIT);
    const double start = seconds();
    while (seconds() < start + 1) {
        const int32_t code = vy_WaitForNextImage(camera, 1000, &memory, &id);
        if (code == VY_ERROR_OPEN)
            continue; /* an image was lost, the next ones come */
        if (code)
            break;
        images++; /* the image is yours until you give the memory back */
        vy_UnlockSeqBuf(camera, id, memory);
    }
    printf("%.1f live images a second\n", images / (seconds() - start));
    vy_StopLiveVideo(camera, VY_WAIT);
    return vy_ExitCamera(camera);
}

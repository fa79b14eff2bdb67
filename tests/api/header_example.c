/* The program at the top of the header, which saves its image here before it closes the camera. */
#include <vyra/vyra.h>

static int32_t save_and_exit(uint32_t camera)
{
    const int32_t saved = vy_SaveImageEx(camera, "picture.png", VY_FILE_PNG, 0);
    return vy_ExitCamera(camera) || saved;
}
#define vy_ExitCamera return save_and_exit

int main(void)
{
#include "header_example.inc"
}

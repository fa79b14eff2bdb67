// The C functions of producers, systems, interfaces, devices, streams and buffers.
#include "drivers/zent_sdk/sdk/exports.h"

using namespace zent_sim;

namespace {

constexpr int32_t kPfnc32Namespace = 4;

std::string FileNameOf(const std::string& path)
{
    return path.substr(path.rfind('/') + 1);
}

template <class Item>
Object::Handle OnlyOne(Item* item, size_t index)
{
    if (!item || index != 0)
        throw Failure(ZENT_RETURN_CODE_OUT_OF_RANGE, "The list is shorter");
    return item->ToHandle();
}

void FlushStream(Stream& stream, uint32_t mode)
{
    if (mode != ZENT_FLUSH_MODE_DISCARD_ALL)
        throw Failure(ZENT_RETURN_CODE_NOT_IMPLEMENTED, "This mode is not simulated");
    stream.Flush();
}

}

// clang-format off
GET_TEXT(ProducerLibrary_GetKey, it.system.file.path)
GET(ProducerLibrary_GetSystem, it.system.ToHandle())
DESTRUCT(ProducerLibrary)

VIEW(SystemDescriptor_ToModuleDescriptor)
GET_TEXT(SystemDescriptor_GetKey, it.key)
GET_TEXT(SystemDescriptor_GetVendorName, it.file.vendor)
GET_TEXT(SystemDescriptor_GetCTIFileName, FileNameOf(it.file.path))
GET_TEXT(SystemDescriptor_GetCTIFullPath, it.file.path)
GET(SystemDescriptor_OpenSystem, Open<System>("System", it))

VIEW(System_ToModule)
VIEW(System_ToEventSupportingModule)
GET_TEXT(System_GetKey, it.key)
DO_WITH(System_UpdateInterfaces, it.UpdateInterfaces())
EVENT(System, InterfaceFound, Found)
EVENT(System, InterfaceLost, Lost)
DESTRUCT(System)

VIEW(InterfaceDescriptor_ToModuleDescriptor)
GET_TEXT(InterfaceDescriptor_GetKey, it.key)
GET(InterfaceDescriptor_OpenInterface, Open<Interface>("Interface", it))

VIEW(Interface_ToModule)
VIEW(Interface_ToEventSupportingModule)
GET_TEXT(Interface_GetKey, it.key)
GET_TEXT(Interface_GetID, it.ID())
DO_WITH(Interface_UpdateDevices, it.UpdateDevices())
EVENT(Interface, DeviceFound, Found)
EVENT(Interface, DeviceLost, Lost)
EVENT(Interface, DeviceDisconnected, Disconnected)
EVENT(Interface, DeviceReconnected, Reconnected)
EVENT(Interface, DeviceListChanged, ListChanged)
DESTRUCT(Interface)

VIEW(DeviceDescriptor_ToModuleDescriptor)
GET_TEXT(DeviceDescriptor_GetKey, it.key)
GET_TEXT(DeviceDescriptor_GetVendorName, it.camera->options.vendor)
GET_TEXT(DeviceDescriptor_GetModelName, it.camera->options.modelName)
GET_TEXT(DeviceDescriptor_GetTLType, TransportLayerType(it.camera->options.transport))
GET_TEXT(DeviceDescriptor_GetUserDefinedName, it.UserDefinedName())
GET_TEXT(DeviceDescriptor_GetSerialNumber, it.camera->options.serial)
GET(DeviceDescriptor_GetAccessStatus, it.AccessStatus())
GET_WITH(DeviceDescriptor_OpenDevice, Open<Device>("Device", it, given))
EVENT(DeviceDescriptor, InformationChanged, Changed)

VIEW(Device_ToModule)
VIEW(Device_ToEventSupportingModule)
GET_TEXT(Device_GetKey, it.key)
GET_TEXT(Device_GetDisplayName, it.camera.options.modelName + '-' + it.camera.options.serial)
GET_TEXT(Device_GetModelName, it.camera.options.modelName)
GET_TEXT(Device_GetTLType, TransportLayerType(it.camera.options.transport))
GET_TEXT(Device_GetUserDefinedName, it.camera.features.Text("DeviceUserID"))
GET_TEXT(Device_GetSerialNumber, it.camera.options.serial)
GET(Device_GetRemoteDevice, it.remote.ToHandle())
GET(Device_GetNumDataStreams, 1)
GET_WITH(Device_GetDataStream, OnlyOne(&it.stream, given))
DESTRUCT(Device)

VIEW(RemoteDevice_ToModule)

VIEW(DataStreamDescriptor_ToModuleDescriptor)
GET_TEXT(DataStreamDescriptor_GetKey, it.key)
GET(DataStreamDescriptor_OpenDataStream, Open<Stream>("DataStream", it))

VIEW(DataStream_ToModule)
VIEW(DataStream_ToEventSupportingModule)
GET_TEXT(DataStream_GetKey, it.key)
GET(DataStream_GetNumBuffersAnnouncedMinRequired, it.FewestBuffers())
GET(DataStream_GetNumUnderruns, it.Underruns())
GET(DataStream_GetIsGrabbing, it.IsGrabbing())
DO_WITH(DataStream_QueueBuffer, it.Queue(Of(given)))
DO_WITH(DataStream_RevokeBuffer, it.Revoke(Of(given)))
GET_WITH(DataStream_WaitForFinishedBuffer, it.WaitForFinished(given).ToHandle())
FUNCTION(DataStream_KillWait, it.KillWait())
DO_WITH(DataStream_Flush, FlushStream(it, given))
FUNCTION(DataStream_StartAcquisition, it.Start(count), uint32_t, uint64_t count)
DO_WITH(DataStream_StopAcquisition, it.Stop())
FUNCTION(DataStream_Destruct, it.Close(); Global<Registry>().TakeBack(it))

VIEW(Buffer_ToModule)
VIEW(Buffer_ToEventSupportingModule)
GET(Buffer_GetBasePtr, it.memory)
GET(Buffer_GetPixelFormat, it.PixelFormat())
GET(Buffer_GetPixelFormatNamespace, kPfnc32Namespace)
GET(Buffer_GetFrameID, it.frame.id)
GET(Buffer_GetWidth, it.frame.recipe.view.x.size)
GET(Buffer_GetHeight, it.frame.recipe.view.y.size)
GET(Buffer_GetTimestamp_ticks, it.frame.timestamp)
GET(Buffer_GetIsIncomplete, it.frame.fate == Fate::Incomplete)
GET(Buffer_GetHasChunks, it.frame.hasChunks)

GET_TEXT(ModuleDescriptor_GetID, it.id)
GET(Module_GetNumNodeMaps, it.map.has_value())
GET_WITH(Module_GetNodeMap, OnlyOne(it.map ? &*it.map : nullptr, given))
GET(Module_GetPort, it.port.ToHandle())
GET(Port_GetNumURLs, 1)
GET_WITH(Port_GetURL, OnlyOne(&it.url, given))

int32_t ZENT_DataStream_AnnounceBuffer(ZENT_DATA_STREAM* stream, void* memory, size_t size, void* user,
                                       ZENT_BUFFER_REVOKED callback, void* context, ZENT_BUFFER** out)
{
    const auto revoked = [=] {
        if (callback)
            callback(memory, user, context);
    };
    return Answer(__func__, [&] { *out = Of(stream).Announce(memory, size, revoked).ToHandle(); });
}
// clang-format on

#pragma once

/// The features of a `SimulatedCamera`.
constexpr char cameraDescription[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<RegisterDescription ModelName="Simulated" VendorName="Ostrel" StandardNameSpace="None"
    SchemaMajorVersion="1" SchemaMinorVersion="1" SchemaSubMinorVersion="0" MajorVersion="1" MinorVersion="0"
    SubMinorVersion="0" xmlns="http://www.genicam.org/GenApi/Version_1_1">
<Category Name="Root">
    <pFeature>Width</pFeature>
    <pFeature>Height</pFeature>
    <pFeature>PixelFormat</pFeature>
    <pFeature>ExposureTime</pFeature>
</Category>
<IntReg Name="Width">
    <Address>0x23000</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<IntReg Name="Height">
    <Address>0x23004</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<Enumeration Name="PixelFormat">
    <EnumEntry Name="Mono8"><Value>17301505</Value></EnumEntry>
    <pValue>PixelFormatReg</pValue>
</Enumeration>
<IntReg Name="PixelFormatReg">
    <Address>0x23008</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<IntReg Name="PayloadSize">
    <Address>0x2300C</Address><Length>4</Length><AccessMode>RO</AccessMode><pPort>Device</pPort>
    <Cachable>NoCache</Cachable><Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<Command Name="AcquisitionStart"><pValue>StartReg</pValue><CommandValue>1</CommandValue></Command>
<IntReg Name="StartReg">
    <Address>0x23010</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Cachable>NoCache</Cachable><Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<Command Name="AcquisitionStop"><pValue>StopReg</pValue><CommandValue>1</CommandValue></Command>
<IntReg Name="StopReg">
    <Address>0x23014</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Cachable>NoCache</Cachable><Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<IntReg Name="TLParamsLocked">
    <Address>0x23018</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<Integer Name="ExposureTime"><pValue>ExposureReg</pValue><Min>10</Min><Max>8000</Max></Integer>
<IntReg Name="ExposureReg">
    <Address>0x2301C</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<Enumeration Name="EventNotification">
    <EnumEntry Name="Off"><Value>0</Value></EnumEntry>
    <EnumEntry Name="On"><Value>1</Value></EnumEntry>
    <pValue>EventNotificationReg</pValue>
</Enumeration>
<IntReg Name="EventNotificationReg">
    <Address>0x23020</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<IntReg Name="EventExposureEndFrame">
    <Address>24</Address><Length>4</Length><AccessMode>RO</AccessMode><pPort>ExposureEndPort</pPort>
    <Sign>Unsigned</Sign><Endianess>LittleEndian</Endianess>
</IntReg>
<Port Name="ExposureEndPort"><EventID>9C40</EventID></Port>
<Port Name="Device"/>
</RegisterDescription>
)";

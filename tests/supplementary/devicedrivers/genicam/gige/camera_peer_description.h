#pragma once

/// The features of the `CameraPeer`.
constexpr char cameraPeerDescription[] = R"xml(<?xml version="1.0" encoding="UTF-8"?>
<RegisterDescription ModelName="Peer" VendorName="Ostrel" ToolTip="The tests' own camera"
    StandardNameSpace="GEV" SchemaMajorVersion="1" SchemaMinorVersion="1" SchemaSubMinorVersion="0"
    MajorVersion="1" MinorVersion="0" SubMinorVersion="0"
    ProductGuid="00000000-0000-0000-0000-000000000003" VersionGuid="00000000-0000-0000-0000-000000000004"
    xmlns="http://www.genicam.org/GenApi/Version_1_1">

<Category Name="Root">
    <pFeature>ImageFormatControl</pFeature>
    <pFeature>AcquisitionControl</pFeature>
    <pFeature>UserSetControl</pFeature>
</Category>

<Category Name="ImageFormatControl">
    <pFeature>Width</pFeature>
    <pFeature>Height</pFeature>
    <pFeature>PixelFormat</pFeature>
    <pFeature>PayloadSize</pFeature>
</Category>
<Integer Name="Width">
    <pIsLocked>TLParamsLocked</pIsLocked>
    <pValue>WidthRegister</pValue>
    <Min>2</Min>
    <Max>8192</Max>
</Integer>
<IntReg Name="WidthRegister">
    <Address>0xA000</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<Integer Name="Height">
    <pIsLocked>TLParamsLocked</pIsLocked>
    <pValue>HeightRegister</pValue>
    <Min>1</Min>
    <Max>8192</Max>
</Integer>
<IntReg Name="HeightRegister">
    <Address>0xA004</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<Enumeration Name="PixelFormat">
    <pIsLocked>TLParamsLocked</pIsLocked>
    <EnumEntry Name="Mono8"><Value>0x01080001</Value></EnumEntry>
    <EnumEntry Name="Mono10"><Value>0x01100003</Value></EnumEntry>
    <EnumEntry Name="Mono10p"><Value>0x010A0046</Value></EnumEntry>
    <EnumEntry Name="Mono10Packed"><Value>0x010C0004</Value></EnumEntry>
    <EnumEntry Name="Mono12"><Value>0x01100005</Value></EnumEntry>
    <EnumEntry Name="Mono12p"><Value>0x010C0047</Value></EnumEntry>
    <EnumEntry Name="Mono12Packed"><Value>0x010C0006</Value></EnumEntry>
    <EnumEntry Name="BayerRG8"><Value>0x01080009</Value></EnumEntry>
    <EnumEntry Name="RGB8"><Value>0x02180014</Value></EnumEntry>
    <EnumEntry Name="Confidence1"><Value>0x010800C4</Value></EnumEntry>
    <pValue>PixelFormatRegister</pValue>
</Enumeration>
<IntReg Name="PixelFormatRegister">
    <Address>0xA008</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<IntSwissKnife Name="PayloadSize">
    <pVariable Name="W">Width</pVariable>
    <pVariable Name="H">Height</pVariable>
    <pVariable Name="F">PixelFormatRegister</pVariable>
    <Formula>W * H * ((F >> 16) &amp; 0xFF) / 8</Formula>
</IntSwissKnife>

<Category Name="AcquisitionControl">
    <pFeature>AcquisitionMode</pFeature>
    <pFeature>AcquisitionStart</pFeature>
    <pFeature>AcquisitionStop</pFeature>
    <pFeature>ExposureTime</pFeature>
</Category>
<Enumeration Name="AcquisitionMode">
    <EnumEntry Name="Continuous"><Value>0</Value></EnumEntry>
    <EnumEntry Name="SingleFrame"><Value>1</Value></EnumEntry>
    <pValue>AcquisitionModeRegister</pValue>
</Enumeration>
<IntReg Name="AcquisitionModeRegister">
    <Address>0xA028</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<Command Name="AcquisitionStart">
    <pValue>AcquisitionStartRegister</pValue><CommandValue>1</CommandValue>
</Command>
<IntReg Name="AcquisitionStartRegister">
    <Address>0xA00C</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<Command Name="AcquisitionStop">
    <pValue>AcquisitionStopRegister</pValue><CommandValue>1</CommandValue>
</Command>
<IntReg Name="AcquisitionStopRegister">
    <Address>0xA010</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<IntReg Name="TLParamsLocked">
    <Visibility>Invisible</Visibility>
    <Address>0xA014</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<Integer Name="ExposureTime">
    <pValue>ExposureTimeRegister</pValue>
    <Min>10</Min>
    <Max>10000000</Max>
    <Unit>us</Unit>
</Integer>
<IntReg Name="ExposureTimeRegister">
    <Address>0xA018</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>

<Category Name="UserSetControl">
    <pFeature>UserSetSelector</pFeature>
    <pFeature>UserSetLoad</pFeature>
    <pFeature>UserSetSave</pFeature>
</Category>
<Enumeration Name="UserSetSelector">
    <EnumEntry Name="Default"><Value>0</Value></EnumEntry>
    <EnumEntry Name="UserSet1"><Value>1</Value></EnumEntry>
    <EnumEntry Name="UserSet2"><Value>2</Value></EnumEntry>
    <pValue>UserSetSelectorRegister</pValue>
</Enumeration>
<IntReg Name="UserSetSelectorRegister">
    <Address>0xA01C</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<Command Name="UserSetLoad">
    <pIsLocked>TLParamsLocked</pIsLocked>
    <pValue>UserSetLoadRegister</pValue><CommandValue>1</CommandValue>
</Command>
<IntReg Name="UserSetLoadRegister">
    <Address>0xA020</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>
<Command Name="UserSetSave">
    <pValue>UserSetSaveRegister</pValue><CommandValue>1</CommandValue>
</Command>
<IntReg Name="UserSetSaveRegister">
    <Address>0xA024</Address><Length>4</Length><AccessMode>RW</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>

<IntReg Name="GevTimestampTickFrequency">
    <Address>0x0940</Address><Length>4</Length><AccessMode>RO</AccessMode><pPort>Device</pPort>
    <Sign>Unsigned</Sign><Endianess>BigEndian</Endianess>
</IntReg>

<Port Name="Device"/>

</RegisterDescription>
)xml";

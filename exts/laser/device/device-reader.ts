import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { ssidOf, stripStaleCloudWlan } from './cloud-wifi';
import type { SabloMaxDevice } from './sablo-max-device';

interface CloudAnswer {
  deviceInfo?: DeviceInfo;
  configInfo?: DeviceInfo;
}

/** Everything that the machine, or the cloud in its place, tells about it. */
export async function readDevice(ext: SabloMaxDevice): Promise<DeviceInfo> {
  const isCloudOnly = ext.connector?.isMqttConnected && ext.apis?.getAllDeviceInfo;
  const { info, configInfo, delayTimeData } = await (isCloudOnly ? readFromCloud(ext) : readFromMachine(ext));
  ext.logInfo('lr320 initDeviceInfo', { info, configInfo, delayTimeData });
  return {
    ...info,
    ...configInfo,
    delayTimeData,
    workFileStatus: { ...(ext.deviceInfo.workFileStatus as object), backup: false },
    motionDelayLightType: 'blue',
  };
}

async function readFromMachine(ext: SabloMaxDevice) {
  const { deviceInfo, getConfigs, getMotionDelayTimeData } = ext.apis!;
  const [info, configInfo, delayTimeData] = await Promise.all([
    deviceInfo<DeviceInfo>(),
    getConfigs!<DeviceInfo>(),
    getMotionDelayTimeData!(),
  ]);
  ext.cloudWifi.noteRealtimeWlan(ext.deviceInfo, ssidOf(info));
  return { info, configInfo, delayTimeData };
}

async function readFromCloud(ext: SabloMaxDevice) {
  const { getAllDeviceInfo, getMotionDelayTimeData } = ext.apis!;
  const { deviceInfo = {}, configInfo = {} } = await getAllDeviceInfo!<CloudAnswer>();
  const isStale = ext.cloudWifi.isStale(deviceInfo);
  if (isStale) {
    const facts = { cloudSsid: ssidOf(deviceInfo), currentSsid: ssidOf(ext.deviceInfo) };
    ext.logInfo('initDeviceInfo: 跳过云端滞后 wlan/ip（已被实时上报值替换）', facts);
  }
  const info = stripStaleCloudWlan(deviceInfo, isStale);
  const [status, delayTimeData] = await Promise.all([
    info.currentStatus ? undefined : fetchRunningStatusForCloud(ext),
    getMotionDelayTimeData!(),
  ]);
  return { info: { ...info, ...status }, configInfo, delayTimeData };
}

async function fetchRunningStatusForCloud(ext: SabloMaxDevice): Promise<DeviceInfo> {
  try {
    const status = (await ext.apis!.getRunningStatus?.<DeviceInfo>()) ?? {};
    ext.logInfo('initDeviceInfo: 影子无 curMode，补拉 runtime-infos', status);
    return status;
  } catch (error) {
    ext.logInfo('initDeviceInfo: 补拉 runtime-infos 失败，保持原状态', String(error));
    return {};
  }
}

/** Whether the lasers have been aligned; nothing while nobody knows. */
export async function ensureSecondOffsetFlag(ext: SabloMaxDevice): Promise<boolean | undefined> {
  if (ext.deviceInfo.secondOffsetFlag === true) return true;
  try {
    const configs = await ext.apis!.getConfigs!<DeviceInfo>();
    if ('secondOffsetFlag' in configs) {
      ext.deviceInfo = { secondOffsetFlag: configs.secondOffsetFlag === true };
    } else ext.logInfo('secondOffsetFlag 复核：响应缺该字段，按未确证处理', configs);
  } catch (error) {
    ext.logError('secondOffsetFlag 复核失败，按未确证处理', error);
  }
  return ext.deviceInfo.secondOffsetFlag as boolean | undefined;
}

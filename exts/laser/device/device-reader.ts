import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { ssidOf, stripStaleCloudWlan } from './cloud-wifi';
import type { SabloMaxDevice } from './sablo-max-device';

export interface CloudRecord {
  deviceInfo?: LaserInfo;
  configInfo?: LaserInfo;
}

type Delays = LaserInfo['delayTimeData'];

/** Everything that the machine, or the cloud in its place, tells about it. */
export async function readDevice(ext: SabloMaxDevice): Promise<LaserInfo> {
  const isCloudOnly = ext.connector?.isMqttConnected && ext.apis?.getAllDeviceInfo;
  const { info, configInfo, delayTimeData } = await (isCloudOnly ? readFromCloud(ext) : readFromMachine(ext));
  ext.logInfo('lr320 initDeviceInfo', { info, configInfo, delayTimeData });
  return {
    ...info,
    ...configInfo,
    delayTimeData,
    workFileStatus: { ...ext.deviceInfo.workFileStatus, backup: false },
    motionDelayLightType: 'blue',
  };
}

async function readFromMachine(ext: SabloMaxDevice) {
  const { deviceInfo, getConfigs, getMotionDelayTimeData } = ext.apis!;
  const [info, configInfo, delayTimeData] = await Promise.all([
    deviceInfo<LaserInfo>(),
    getConfigs!<LaserInfo>(),
    getMotionDelayTimeData!<Delays>(),
  ]);
  ext.cloudWifi.noteRealtimeWlan(ext.deviceInfo, ssidOf(info));
  return { info, configInfo, delayTimeData };
}

async function readFromCloud(ext: SabloMaxDevice) {
  const { getAllDeviceInfo, getMotionDelayTimeData } = ext.apis!;
  const { deviceInfo = {}, configInfo = {} } = await getAllDeviceInfo!<CloudRecord>();
  const isStale = ext.cloudWifi.isStale(deviceInfo);
  if (isStale) {
    const facts = { cloudSsid: ssidOf(deviceInfo), currentSsid: ssidOf(ext.deviceInfo) };
    ext.logInfo('initDeviceInfo: 跳过云端滞后 wlan/ip（已被实时上报值替换）', facts);
  }
  const info = stripStaleCloudWlan(deviceInfo, isStale);
  const [status, delayTimeData] = await Promise.all([
    info.currentStatus ? undefined : fetchRunningStatusForCloud(ext),
    getMotionDelayTimeData!<Delays>(),
  ]);
  return { info: { ...info, ...status }, configInfo, delayTimeData };
}

async function fetchRunningStatusForCloud(ext: SabloMaxDevice): Promise<LaserInfo> {
  try {
    const status = (await ext.apis!.getRunningStatus?.<LaserInfo>()) ?? {};
    ext.logInfo('initDeviceInfo: 影子无 curMode，补拉 runtime-infos', status);
    return status;
  } catch (error) {
    ext.logInfo('initDeviceInfo: 补拉 runtime-infos 失败，保持原状态', String(error));
    return {};
  }
}

/** For tests of the first calibration: the machine forgets it, or takes it for done. */
export async function debugSetFirstCalibrationFlag(
  ext: SabloMaxDevice,
  isNeeded: boolean,
): Promise<boolean | undefined> {
  if (isCloudOnlyLink(ext)) {
    throw new Error('仅云连接下无法读写首次校准标记，请在同一局域网直连设备后重试');
  }
  await ext.apis!.setUserConfigs!({ data: { kv: { secondOffsetFlag: !isNeeded } } });
  ext.updateDeviceInfo({ secondOffsetFlag: undefined });
  return ext.ensureSecondOffsetFlag();
}

/** Whether the lasers have been aligned; nothing while nobody knows. */
export async function ensureSecondOffsetFlag(ext: SabloMaxDevice): Promise<boolean | undefined> {
  if (ext.deviceInfo.secondOffsetFlag === true) return true;
  try {
    const configs = await ext.apis!.getConfigs!<LaserInfo>();
    if ('secondOffsetFlag' in configs) {
      ext.updateDeviceInfo({ secondOffsetFlag: configs.secondOffsetFlag === true });
    } else ext.logInfo('secondOffsetFlag 复核：响应缺该字段，按未确证处理', configs);
  } catch (error) {
    ext.logError('secondOffsetFlag 复核失败，按未确证处理', error);
  }
  return ext.deviceInfo.secondOffsetFlag;
}

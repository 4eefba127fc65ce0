import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { packageVersionOf, UNKNOWN_VERSION } from '../../cloud-reports/cloud-frames';
import type { Cm420Apis } from '../api/requests';
import type { Cm420Ext } from './cm420-ext';
import type { RunningStatus } from './cm420-info';

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Brings what the machine tells of itself into the form in which it is kept. */
export function shapeDeviceInfo(info: PlainRecord): PlainRecord {
  if (!isRecord(info)) return info;
  const { deviceId, ip, ...known } = info;
  const address = isRecord(ip) ? ip['wlan0-ip'] : ip;
  const firmware = isRecord(info.firmware) ? info.firmware : {};
  const version = info.version || firmware.version || firmware.package_version;
  const snCode = info.snCode || info.sn;
  return {
    ...known,
    ...(Boolean(version) && { version }),
    ...(Boolean(snCode) && { snCode }),
    ...(textOf(address) && { ip: address }),
    ...(deviceId !== undefined && { machineDeviceId: deviceId }),
  };
}

/** Through the cloud the machine's last reports come first, as it may be slow to answer. */
export async function readByCloud(ext: Cm420Ext): Promise<void> {
  await ext.apis!.getAllDeviceInfo!();
  const quietly = (read: Promise<unknown>) =>
    read.catch((error) => ext.logWarn('initDeviceInfo', failureText(error)));
  await Promise.all([quietly(ext.settings.getConfigs()), quietly(ext.readings.getWorkingInfo())]);
}

export async function readByLan(ext: Cm420Ext): Promise<void> {
  const { device, apis } = ext;
  const ask = (name: keyof Cm420Apis) =>
    apis![name]!<PlainRecord | undefined>().catch((error) => {
      ext.logWarn('initDeviceInfo', name, failureText(error));
      return undefined;
    });
  const [answer, configs, workingInfo, running] = await Promise.all([
    apis!.deviceInfo<PlainRecord>({}),
    ask('getConfigs'),
    ask('workingInfo'),
    ask('getRunningStatus'),
  ]);
  // What a connection answers after its end would pass for the state of the next one.
  if (ext.device !== device) return;
  const info = shapeDeviceInfo(answer);
  const { state } = (running ?? {}) as RunningStatus;
  ext.updateDeviceInfo({
    ...info,
    ...(configs && { config: isRecord(configs.config) ? configs.config : configs }),
    ...(workingInfo && { workingInfo }),
    ...(state && { status: { workStatus: state } }),
    ...ext.versionFields(String(info.version || packageVersionOf(info) || UNKNOWN_VERSION)),
  });
  ext.updateName(info.deviceName || info.name);
}

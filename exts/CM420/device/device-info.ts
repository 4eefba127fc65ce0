import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { askTogether, updateMeanwhile } from '@/ext-framework/core/reports/ask-together';
import { packageVersionOf, UNKNOWN_VERSION } from '../../cloud-reports/cloud-frames';
import { textOf } from '../api/answers';
import type { Cm420Apis } from '../api/requests';
import { headOf } from '../heads';
import { isBurningOpen, noticeNewHead, warnOfOpenLid } from '../reports/part-reports';
import type { Cm420Ext } from './cm420-ext';
import type { Cm420Info, RunningStatus } from './cm420-info';
import { mayPause, tellUnheardPause } from './unheard-pause';

/** Brings the machine's information into the form in which it is kept. */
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

export async function readDeviceInfo(ext: Cm420Ext): Promise<void> {
  const { device } = ext;
  const { sn } = headOf(ext);
  const wasBurningOpen = isBurningOpen(ext);
  await (ext.connector?.isMqttConnected ? readByCloud(ext) : readByLan(ext));
  await ext.status.renewTask();
  // The old connection has ended meanwhile: its answers must not pass for the state of the next one.
  if (ext.device !== device) return;
  const { currentStatus: before, status: { workStatus } = {} } = ext.deviceInfo;
  if (workStatus) ext.status.syncProcessingStatus(workStatus);
  else {
    // Without a state, a machine at work would be shown as idle.
    if (before === undefined) updateMeanwhile(ext, { currentStatus: 'DISCONNECT' });
    void ext.status.reseed();
  }
  if (!ext.connected) return;
  // These may also have changed while only one of the two channels was dead, and then no new connection asks for them.
  if (!wasBurningOpen) warnOfOpenLid(ext);
  if (mayPause(ext, before) && ext.deviceInfo.currentStatus === 'PAUSE_PROCESS') tellUnheardPause(ext);
  ext.runQuietly('renewHoming', () => ext.status.renewHoming());
  ext.runQuietly('noticeNewHead', () => noticeNewHead(ext, sn));
}

const quietly = (ext: Cm420Ext, read: Promise<unknown>) =>
  read.catch((error) => ext.logWarn('initDeviceInfo', failureText(error)));

const askWorkState = (ext: Cm420Ext) =>
  askTogether(ext, async () => {
    const { state } = (await ext.apis!.getRunningStatus!<RunningStatus | undefined>()) ?? {};
    if (!state) return {};
    // Marked as newer, because the cloud is asked again for the task, and would bring its old state along.
    ext.hasNewerStatus = true;
    return { status: { workStatus: state } };
  });

/** Through the cloud, the last reports are read first, as the machine may be slow to answer. They may be hours old. */
async function readByCloud(ext: Cm420Ext): Promise<void> {
  ext.hasNewerStatus = false;
  await ext.apis!.getAllDeviceInfo!();
  const others = [askWorkState(ext), ext.settings.getConfigs(), ext.readings.getWorkingInfo()];
  await Promise.all(others.map((read) => quietly(ext, read)));
}

/** Each answer is taken as soon as it comes. Taken at the end, it could replace a newer report, such as a job's start. */
async function readByLan(ext: Cm420Ext): Promise<void> {
  const ask = (name: keyof Cm420Apis, fieldsOf: (answer: PlainRecord) => Cm420Info) =>
    askTogether(ext, async () => fieldsOf((await ext.apis![name]!<PlainRecord | undefined>()) ?? {}));
  const whatItIs = ask('deviceInfo', (answer) => {
    const info = shapeDeviceInfo(answer);
    const version = String(info.version || packageVersionOf(info) || UNKNOWN_VERSION);
    const name = textOf(info.deviceName) || textOf(info.name);
    return { ...info, ...(name && { name }), ...ext.versionFields(version) };
  });
  const others = [
    ext.settings.getConfigs(),
    ask('workingInfo', (workingInfo) => ({ workingInfo })),
    askWorkState(ext),
    ext.readings.getLidState(),
  ];
  await Promise.all([whatItIs, ...others.map((read) => quietly(ext, read))]);
}

import { failureRecord } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { askTwice } from '@/common/timing';
import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { readFlag } from '../checks/peripherals';
import type { UvInfo } from '../uv-info';
import type { UvPrinter } from '../uv-printer';

/** What the printer is built of, until it has told that. */
export const UNTOLD_PARTS: NonNullable<UvInfo['static']> = { gratingExists: false };

/** Answers nothing when the printer doesn't tell. */
async function read(ext: UvPrinter, name: string, ask: ApiOperation): Promise<PlainRecord | undefined> {
  try {
    const answer = await ask<unknown>();
    return isRecord(answer) ? answer : undefined;
  } catch (error) {
    ext.logError(name, failureRecord(error));
    return undefined;
  }
}

/** Reads settings, heads and supplies. */
export async function initUVDeviceInfo(ext: UvPrinter): Promise<void> {
  const { apis } = ext;
  if (!apis) return;
  await askTogether(ext, async () => {
    const [config, tank, heads, peripherals, purifier] = await Promise.all([
      read(ext, 'baseConfig', apis.baseConfig),
      read(ext, 'maintenanceTank', apis.maintenanceTank),
      read(ext, 'getPrinterHeadInfo', apis.getPrinterHeadInfo),
      read(ext, 'getPeripheralStatus', apis.getPeripheralStatus),
      read(ext, 'getAirPurifierRunTime', apis.getAirPurifierRunTime),
    ]);
    const { printer_head_param: told } = heads ?? {};
    // The list may have empty entries for missing heads.
    const printerHeadParam = Array.isArray(told) && told.filter(isRecord);
    const runTime = Number(purifier?.airPurifierRunTime);
    const lid = readFlag(peripherals?.lid);
    return {
      ...config,
      ...tank,
      ...(printerHeadParam && { printerHeadParam }),
      ...(peripherals && { filter: peripherals.filter }),
      ...(peripherals?.pallet !== undefined && { pallet: peripherals.pallet }),
      // The lid may have been opened or closed without a report that reached the app.
      ...(lid !== undefined && { lid }),
      ...purifier,
      ...(Number.isFinite(runTime) && { airPurifierRunTime: runTime }),
      ...(readFlag(peripherals?.filter) === false && { airPurifierRunTime: -1 }),
    } as UvInfo;
  });
}

/**
 * For tasks that bring the plate up to the head: a printer that was busy when it connected may not have told how far that
 * is. `anew` asks in any case, as another phone may have changed it. Without an answer this fails only if the needed setting
 * isn't known.
 */
export async function requireSettings(
  ext: UvPrinter,
  { anew = false, needed = 'zValueOffset' }: { anew?: boolean; needed?: keyof UvInfo } = {},
): Promise<void> {
  const isKnown = ext.deviceInfo[needed] !== undefined;
  if (isKnown && !anew) return;
  try {
    ext.updateDeviceInfo(await askTwice(() => ext.apis!.baseConfig<UvInfo>()));
  } catch (error) {
    if (!isKnown) throw error;
    ext.logError('baseConfig', failureRecord(error));
  }
}

/**
 * To be called before an alignment, which depends on the grating: a printer that was busy when it connected may not have
 * told whether it has one.
 */
export async function requireParts(ext: UvPrinter): Promise<void> {
  if (ext.deviceInfo.static !== UNTOLD_PARTS) return;
  const ask: ApiOperation = () => askTwice(() => ext.apis!.getDeviceExtensionsConfig());
  const parts = await read(ext, 'getDeviceExtensionsConfig', ask);
  if (parts) ext.updateDeviceInfo({ static: parts });
}

/** Reads what changes while the printer works, and its place in the network. */
export async function updateWorkingInfo(ext: UvPrinter): Promise<void> {
  const { apis, device } = ext;
  if (!apis) return;
  await askTogether(ext, async () => {
    const [ink, wifi, climate, peripherals, extensions] = await Promise.all([
      read(ext, 'getInkTank', apis.getInkTank),
      read(ext, 'getConnectedWifi', apis.ip),
      read(ext, 'getTempHumity', apis.tempHumity),
      read(ext, 'getPeripheralStatus', apis.getPeripheralStatus),
      read(ext, 'getDeviceExtensionsConfig', apis.getDeviceExtensionsConfig),
    ]);
    ext.logInfo('UpdateWorkingInfo', ink, wifi, climate, peripherals, extensions);
    const { ip: wifiIp = '', mac = '' } = (wifi ?? {}) as { ip?: string; mac?: string };
    if (ext.device === device) ext.reportWifiIdentity(mac, wifiIp);
    return {
      wifiIp,
      mac,
      shouldTryConnect: true,
      ...ink,
      ...climate,
      ...(peripherals && { filter: peripherals.filter }),
      // When the printer doesn't tell its parts, the known ones stay.
      ...(extensions && { static: extensions }),
    };
  });
}

/** Reports the Wi-Fi address, by which the phone finds a sleeping printer again. */
export function reportWifiIdentity(ext: UvPrinter, mac: string, ip: string): void {
  const { instanceId, id: deviceCode } = ext;
  const { snCode } = ext.deviceInfo;
  if (!mac || !snCode) return;
  ext.logInfo('[pv220][wake] report wifiIdentity', { mac, hasIp: ip !== '' });
  ext.emitExtMsg('ext:device:wifiIdentity', { instanceId, deviceCode, snCode, mac, ip });
}

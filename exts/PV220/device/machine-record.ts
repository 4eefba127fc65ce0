/*
 * Turns the record that a printer reports about itself into the fields of the app's device info.
 * readMachineRecord starts from the raw record and lays over it what the helpers derive: the
 * model, the attachments, the addresses and the versions of the modules. Nothing is remembered
 * between calls, so what attachments reported earlier has to be passed in as known.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import {
  type AttachmentFirmwareId,
  attachmentContentIds,
  attachmentPartRecords,
  UvSku,
} from '../model/hardware';
import type { MachineRecord, UvAttachment, UvInfo } from '../uv-info';

/** The main service is shown with the version of the laser service. */
const MAIN_SERVICE = 'main-board-mainservice';
const LASER_SERVICE = 'main-board-laserservice';

const skus: readonly unknown[] = Object.values(UvSku);

/** Firmware that doesn't tell its model belongs to a printer with one head. */
function resolveSku(reported: unknown): UvSku {
  // Text is converted, so "2" is looked up as 2. Blank text is left alone, because Number would
  // make it 0. Whatever isn't in the list, NaN included, ends as SINGLE_UV.
  const sku = typeof reported === 'string' && reported.trim() ? Number(reported) : reported;
  return skus.includes(sku) ? (sku as UvSku) : UvSku.SINGLE_UV;
}

function attachmentsOf({ modules }: NonNullable<MachineRecord['firmware']>): UvAttachment[] {
  const ids = Object.entries(attachmentContentIds);
  // Some firmware reports an empty record when nothing is attached.
  const plugged = Array.isArray(modules) ? modules.filter((module) => isRecord(module)) : [];
  return plugged.flatMap(({ name, appVersion }) => {
    // The table leads from content id to module name, so it is searched backwards. A module that
    // it doesn't name is left out.
    const contentId = ids.find(([, module]) => module === name)?.[0];
    return contentId ? [{ contentId, contentVersion: appVersion, name }] : [];
  });
}

/** The attachment as pages list it, with what it has reported since. */
function asPlugin({ contentId, contentVersion }: UvAttachment, known: readonly UvAttachment[]): UvAttachment {
  const info = known.find((other) => other.contentId === contentId)?.info;
  const part = attachmentPartRecords[contentId as AttachmentFirmwareId];
  return { ...part, contentId, contentVersion, ...(info && { info }) };
}

function readAddresses({ ip, connectIp = '' }: MachineRecord): UvInfo {
  // Without a wlan0-ip entry no address field is derived, and the raw ip of the record stays in
  // the result.
  if (!isRecord(ip) || !('wlan0-ip' in ip)) return {};
  const addresses = ip as Record<string, string>;
  return {
    ip: addresses['wlan0-ip'],
    usbIp: addresses['usb0-ip'],
    ethIp: addresses['eth0-0-ip'],
    connectIp,
  };
}

function readModules(version: unknown): UvInfo {
  if (!isRecord(version)) return {};
  const modules = version as Record<string, string>;
  const { [LASER_SERVICE]: service } = modules;
  // Spread last to replace the main service's own version. If the laser service reports none, that
  // version stays.
  return { sub_version: { ...modules, ...(service && { [MAIN_SERVICE]: service }) } };
}

/** Converts what a printer tells about itself into the app's fields. */
export function readMachineRecord(
  record: MachineRecord,
  mainFirmware: string,
  known: readonly UvAttachment[] = [],
): UvInfo {
  const { sn } = record;
  const firmware = record.firmware ?? {};
  const attachments = attachmentsOf(firmware);
  // The version is either text or a record of module versions. For a record, package_version is
  // used here, and readModules unpacks the rest.
  const version = typeof firmware.version === 'string' ? firmware.version : firmware.package_version;
  const name = record.deviceName || record.name;
  const packages = [...attachments, { contentId: mainFirmware, contentVersion: version }];
  // The raw record has to come first, so that the derived fields below replace its values of the
  // same name.
  return {
    ...(record as PlainRecord),
    version,
    snCode: sn,
    name,
    deviceName: name,
    accessoriesFirmware: packages.map(({ contentId, contentVersion = '' }) => ({
      contentId,
      contentVersion,
    })),
    sku: resolveSku(record.sku),
    customPlugins: attachments,
    extPluginData: attachments.map((attachment) => asPlugin(attachment, known)),
    power: record.power ?? 0,
    ...readAddresses(record),
    ...readModules(firmware.version),
  };
}

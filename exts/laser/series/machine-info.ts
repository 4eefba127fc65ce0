/*
 * Reshapes what a laser tells about itself into the fields of LaserInfo. There are two ways in:
 * describeMachine keeps the fields it gets and adds derived ones, while readMachineInfo picks a
 * fixed set from the answer. Both use the same helpers for addresses, versions and running times,
 * so a change to a helper shows in both results.
 */
import { isRecord } from '@/common/records';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { getAccessoriesFirmware } from '@/ext-framework/firmware/package-versions';

type Statistics = {
  worktime?: unknown;
  worktimes?: unknown;
  standbyTime?: unknown;
  [field: string]: unknown;
};

/** The information that a machine gives about itself. */
export interface MachineInfo extends Statistics {
  deviceName?: string;
  sn?: string;
  mac?: string;
  firmware?: Record<string, string>;
  ip?: Record<string, string>;
  /** One number for each laser. */
  laserPower?: number[];
  cameraConfig?: { type?: number };
  laserType?: string[];
  machineType?: string;
  machineSubType?: string;
  sku?: string;
  [field: string]: unknown;
}

/** Converts seconds to hours with one decimal. */
export function toHours(seconds: unknown): number {
  // 5400 seconds give 1.5. Text that doesn't begin with a number parses to NaN, which `|| 0` turns
  // into 0.
  return Math.round((Number.parseInt(String(seconds), 10) / 3600) * 10) / 10 || 0;
}

export function mapMachineInfoStatistics({ worktime, worktimes, standbyTime }: Statistics): LaserInfo {
  // Without a work time the count and the standby time are dropped too. Spreading the empty result
  // then leaves the caller's other fields untouched.
  if (worktime === undefined) return {};
  return {
    workTime: toHours(worktime),
    workTimes: Number(worktimes) || 0,
    ...(standbyTime !== undefined && { standByTime: toHours(standbyTime) }),
  };
}

function versionsOf(firmware: Record<string, string>, contentId: string): LaserInfo {
  const accessoriesFirmware = getAccessoriesFirmware(firmware, contentId);
  // The first package in the list stands for the whole machine; an empty list gives an empty
  // version.
  return { version: accessoriesFirmware[0]?.contentVersion ?? '', accessoriesFirmware };
}

const addressesOf = (ip: Record<string, string>): LaserInfo => ({
  ip: ip['wlan0-ip'],
  usbIp: ip['usb0-ip'],
  ethIp: ip['eth0-0-ip'],
});

/** The machine's own information, as the cloud passes it on, with the fields that pages need. */
export function describeMachine(info: LaserInfo, contentId: string): LaserInfo {
  const { ip, firmware, version } = info;
  // The order matters: later fields replace those of the same name, so `ip` changes from a record
  // to the one address of wlan0. Versions are derived only if there is no version yet.
  return {
    ...info,
    ...(isRecord(ip) && addressesOf(ip as Record<string, string>)),
    name: info.deviceName,
    ...mapMachineInfoStatistics(info),
    ...(!version && firmware && versionsOf(firmware, contentId)),
  };
}

/** An answer without the firmware counts as none. */
export function readMachineInfo(info: MachineInfo, contentId: string): LaserInfo {
  const { firmware, ip, laserPower, cameraConfig } = info;
  if (!firmware) return {};
  const { laserType, mac, machineType, machineSubType, sku, hardwareVersion } = info;
  return {
    name: info.deviceName,
    firmware,
    ...versionsOf(firmware, contentId),
    ...addressesOf(ip ?? {}),
    snCode: info.sn,
    power: laserPower ?? 0,
    laserType,
    mac,
    machineType,
    machineSubType,
    sku,
    cameraType: cameraConfig?.type ?? 0,
    hardwareVersion,
    ...mapMachineInfoStatistics(info),
  };
}

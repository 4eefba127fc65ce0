import { isRecord, type PlainRecord } from '@/common/records';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';

/** How far a machine is that installs a package by itself. */
export interface UpgradeProgress {
  status: 'running' | 'fail' | 'success' | 'idle';
  progressPercent: number;
  totalCount: number;
  currentCount: number;
}

export interface CloudStatus {
  workStatus?: string;
  upgrade?: UpgradeProgress;
}

export type CloudReportInfo = DeviceInfo & { status?: CloudStatus };

/** The last report of each kind; one that the cloud has never heard is absent. */
export interface CloudFrames {
  deviceInfo?: PlainRecord;
  configInfo?: PlainRecord;
  statusInfo?: CloudStatus;
}

/** In what the machines of this line differ. */
export interface CloudReportTraits {
  /** Picks the frames out of the last reports, which come by the path of each. */
  readFrames(reports: PlainRecord): CloudFrames;
  /** The installed firmware by the information frame; nothing leaves the known version as it is. */
  versionOf(info: PlainRecord): string | undefined;
  /** The configuration is kept in a field of this name, else among all others. */
  configField?: string;
  /** States in which the machine is free, and those that only an update may interrupt. */
  freeStates: readonly string[];
  updatableStates: readonly string[];
}

/** What a machine is taken to run that doesn't name its version. */
export const UNKNOWN_VERSION = '1.0.0';

export function packageVersionOf({ firmware }: PlainRecord): string | undefined {
  const version = isRecord(firmware) ? firmware.package_version : undefined;
  return typeof version === 'string' && version ? version : undefined;
}

export interface IdleOptions {
  /** For an update: it may also interrupt another one, or an error. */
  allowUpgrading?: boolean;
}

/** A machine that has told no state yet counts as free. */
export function isFreeIn(
  workStatus: string | undefined,
  { freeStates, updatableStates }: Pick<CloudReportTraits, 'freeStates' | 'updatableStates'>,
  { allowUpgrading = false }: IdleOptions = {},
): boolean {
  if (!workStatus || freeStates.includes(workStatus)) return true;
  return allowUpgrading && updatableStates.includes(workStatus);
}

import { ownEntry, withoutNulls } from '@/common/records';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';

/** The head that sits in the machine's holder. */
export interface HeadInfo {
  /** Such as "LASER_BLUE_10W"; "UNKNOW" or "RECOGNIZE" while the machine is still recognising it. */
  type?: string;
  manufacture?: string;
  sn?: string;
  direction?: string;
  [field: string]: unknown;
}

const words = (type: unknown) => (typeof type === 'string' ? type.toLowerCase() : '');
const mentions = (type: unknown, ...parts: string[]) => parts.some((part) => words(type).includes(part));

export const isInkjetHead = (type: unknown) => mentions(type, 'print');
export const isLaserHead = (type: unknown) => mentions(type, 'laser');
export const isRedHead = (type: unknown) => mentions(type, 'red');
export const isProcessHeadMissing = (type: unknown) => !mentions(type, 'laser', 'print', 'recognize');
export const isBeingRecognised = (type: unknown) => mentions(type, 'recognize');
export const isHeadTypeTransient = (type: unknown) => !words(type) || mentions(type, 'unknow', 'recognize');

/** Heads may leave fields out, such as their maker. */
export const headOf = ({ deviceInfo }: { deviceInfo: DeviceInfo & { laserHeadInfo?: HeadInfo } }): HeadInfo =>
  withoutNulls(deviceInfo.laserHeadInfo ?? {});

const workheads: Readonly<Record<string, string>> = {
  LASER_BLUE_40W: 'BLUE_40W',
  LASER_BLUE_20W: 'BLUE_20W',
  LASER_BLUE_10W: 'BLUE_10W',
  LASER_RED_3W: 'RED_3W',
};

/** The machine's name for the laser that a program is made for. */
export const workheadOf = (type: unknown) => ownEntry(workheads, words(type).toUpperCase()) ?? 'BLUE_20W';

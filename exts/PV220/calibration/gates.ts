import { printKitOf } from '../../printer-core/phone';
import { isHeadSleeping } from '../gates/heads';
import { areDoorsOpen, readPeripherals } from '../gates/peripherals';
import { getCurrentPallet } from '../gates/plates';
import { isLidOpen } from '../gates/supplies';
import { WORKING_STATUSES } from '../model/device-states';
import { type HeadSelector, PalletKind } from '../model/hardware';
import type { UvPrinter } from '../uv-printer';
import { LID_KEY } from './failures';

export const NO_LAN_KEY = 'device.pv220.onboarding.need_lan';
export const NO_ALGORITHM_KEY = 'device.pv220.onboarding.algorithm_missing';
export const DEVICE_BUSY = 'DEVICE_BUSY';

/** Answers what keeps the printer from a task, in a code or the key of a text; nothing when all is well. */
export type Gate<Ext extends UvPrinter = UvPrinter> = (
  ext: Ext,
) => string | undefined | Promise<string | undefined>;

/** In their order. */
export async function firstRefusal<Ext extends UvPrinter>(
  ext: Ext,
  gates: readonly Gate<Ext>[],
): Promise<string | undefined> {
  for (const gate of gates) {
    const refusal = await gate(ext);
    if (refusal) return refusal;
  }
  return undefined;
}

/** As `firstRefusal`, for what begins at once after the answer: another start may have been quicker. */
export async function refusalToStart<Ext extends UvPrinter>(
  ext: Ext,
  gates: readonly Gate<Ext>[],
): Promise<string | undefined> {
  return (await firstRefusal(ext, gates)) ?? (ext.runs.isUnderWay() ? DEVICE_BUSY : undefined);
}

export const isConnected: Gate = (ext) => (ext.isDeviceDisconnected() ? 'DISCONNECTED' : undefined);

export const isInLan: Gate = ({ deviceInfo }) =>
  deviceInfo.localConnected === false ? NO_LAN_KEY : undefined;

export const isPrinting = ({ deviceInfo }: UvPrinter) => WORKING_STATUSES.includes(deviceInfo.currentStatus);
/** Neither prints nor is looked after already. */
export const isFree: Gate = (ext) => (isPrinting(ext) || ext.runs.isUnderWay() ? DEVICE_BUSY : undefined);

/** The phone reads what the sensor has seen. */
export const hasAlgorithm: Gate = (ext) =>
  typeof printKitOf(ext).dtfCisGetResultSync === 'function' ? undefined : NO_ALGORITHM_KEY;

export const isLidClosed: Gate = async (ext) => ((await isLidOpen(ext)) ? LID_KEY : undefined);

export const hasOpenDoors: Gate = async (ext) => {
  const peripherals = await readPeripherals(ext);
  if (!peripherals) return 'device.pv220.device_peripheral_error';
  return areDoorsOpen(peripherals) ? undefined : 'device.pv220.please_open_doors_before_calibration';
};

export const hasPlate =
  (key: string, ...kinds: PalletKind[]): Gate =>
  async (ext) => {
    const pallet = await getCurrentPallet(ext);
    const isMeant = kinds.length ? kinds.includes(pallet) : pallet !== PalletKind.UNKNOWN;
    return isMeant ? undefined : key;
  };

export const isHeadAwake =
  (head: HeadSelector): Gate =>
  async (ext) => {
    const state = await isHeadSleeping(ext, head);
    return state.sleeping ? state.i18nKey || 'device.pv220.head_sleeping_wake' : undefined;
  };

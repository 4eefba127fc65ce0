import { isInTheWay } from '@/ext-framework/core/checks/last-report';
import type { Lr310Ext } from './device/lr310-ext';
import { toFlag } from './device/settings';

/** An open lid refuses a job unless its check is switched off. An unknown state counts as open. */
export function evaluateGapCheck({
  gapCheckEnabled,
  lidOpen,
}: {
  gapCheckEnabled?: unknown;
  lidOpen?: unknown;
}): { passed: true } | { passed: false; failedKey: 'gapClose' } {
  if (gapCheckEnabled === false || lidOpen === false) return { passed: true };
  return { passed: false, failedKey: 'gapClose' };
}

/** Goes by the last report of the lid. If there is none, the machine is asked. */
export async function isLidInTheWay({
  deviceInfo,
  addonStatus,
  deviceCommandPort,
}: Pick<Lr310Ext, 'deviceInfo' | 'addonStatus' | 'deviceCommandPort'>): Promise<boolean> {
  const ask = async () => {
    const answer = addonStatus.gapStatus ?? (await deviceCommandPort.getPeripheralStatus())?.gapStatus;
    return typeof answer === 'boolean' ? answer : undefined;
  };
  // Some firmware sends its switches as numbers.
  const gapCheckEnabled = toFlag(deviceInfo.gapCheck);
  const lidOpen = gapCheckEnabled !== false && (await isInTheWay(ask, () => undefined));
  return !evaluateGapCheck({ gapCheckEnabled, lidOpen }).passed;
}

export const checker = {
  device: {
    rules: {
      connect: { check: (ext: Lr310Ext) => ext.connected !== true },
      gapClose: { check: (ext: Lr310Ext) => isLidInTheWay(ext) },
      usbKeyLock: { check: ({ addonStatus }: Lr310Ext) => addonStatus.UsbKeyLockStatus === false },
    },
    configs: { restartProcessing: { keys: ['connect', 'gapClose', 'usbKeyLock'] } },
  },
} as const;

export const seriesCheckCodeMap = { gapClose: 'LR_GAP_OPEN' } as const;
export const lidOpened = { code: seriesCheckCodeMap.gapClose, msg: 'the lid may be open' };

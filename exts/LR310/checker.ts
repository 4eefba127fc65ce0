/*
 * Decides whether the lid, the connection and the USB key allow a job to go on. The lid's rule
 * goes through `gapCheckOf`, so that it follows the setting too.
 */
import type { Lr310Ext } from './device/lr310-ext';

/** The lid stops the machine only while its check is on. */
export function evaluateGapCheck({
  gapCheckEnabled,
  lidOpen,
}: {
  /**
   * Only a real `true` counts; a value not yet known passes.
   */
  gapCheckEnabled?: unknown;
  lidOpen?: unknown;
}): { passed: true } | { passed: false; failedKey: 'gapClose' } {
  if (gapCheckEnabled === true && lidOpen === true) return { passed: false, failedKey: 'gapClose' };
  return { passed: true };
}

export const gapCheckOf = ({ deviceInfo, addonStatus }: Pick<Lr310Ext, 'deviceInfo' | 'addonStatus'>) =>
  evaluateGapCheck({ gapCheckEnabled: deviceInfo.gapCheck, lidOpen: addonStatus.gapStatus });

/**
 * A `check` returns true when its rule is broken.
 */
export const checker = {
  device: {
    rules: {
      connect: { check: (ext: Lr310Ext) => ext.connected !== true },
      gapClose: { check: (ext: Lr310Ext) => !gapCheckOf(ext).passed },
      usbKeyLock: { check: ({ addonStatus }: Lr310Ext) => addonStatus.UsbKeyLockStatus === false },
    },
    configs: { restartProcessing: { keys: ['connect', 'gapClose', 'usbKeyLock'] } },
  },
} as const;

export const seriesCheckCodeMap = { gapClose: 'LR_GAP_OPEN' } as const;

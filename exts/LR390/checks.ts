/*
 * Extends the shared checker with rules that refuse an action while the machine reports a fault,
 * each with the alarm of the same name. The `configs` name the rules that guard an action: upload
 * and start add keys to the shared lists, while restarting has a list of its own.
 */
import type { CheckRule } from '@/ext-framework/core/checks/check-chain';
import { type LaserChecker, sabloMaxChecker } from '../laser/checks/checker';
import { startKeys, uploadKeys } from '../laser/checks/device-checks';
import { refuseWith } from '../laser/checks/device-rules';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';
import { type UvLaserError, uvLaserErrors } from './alarms';

const { device, data } = sabloMaxChecker;

/**
 * The name serves both as the flag in `errorStatus` and as the key of the alarm, so the two must
 * stay equal.
 */
const whileFlagged = (name: UvLaserError): CheckRule<SabloMaxDevice> => ({
  // A flag that was never reported is undefined and counts as not set.
  check: ({ errorStatus }) => Boolean(errorStatus[name]),
  ...refuseWith(() => uvLaserErrors[name]),
});

/** Beside the checks of all lasers: no job while the UV laser is too hot or broken. */
export const lr390Checker: LaserChecker = {
  data,
  device: {
    ...device,
    rules: {
      ...device.rules,
      uvLaserTempHigh: whileFlagged('uvLaserTempHigh'),
      uvLaserAbnormality: whileFlagged('uvLaserAbnormality'),
      boardFanInstall: whileFlagged('boardFanInstall'),
    },
    configs: {
      ...device.configs,
      uploadGCode: { keys: [...uploadKeys, 'uvLaserTempHigh', 'uvLaserAbnormality'] },
      startProcess: { keys: [...startKeys, 'uvLaserAbnormality'] },
      restartProcessing: { keys: ['connect', 'gapClose', 'usbKeyLock', 'uvLaserAbnormality'] },
    },
  },
};

/*
 * Extends the shared Sablo Max checks with a rule for the blue laser, and adds its key to the
 * lists for uploading and restarting.
 */
import { type LaserChecker, sabloMaxChecker } from '../laser/checks/checker';
import { uploadKeys } from '../laser/checks/device-checks';
import { blueLaserAlarm } from './reports';

const { device, data } = sabloMaxChecker;

export const lr360Checker: LaserChecker = {
  data,
  device: {
    rules: {
      ...device.rules,
      blueLaserAbnormality: {
        // Both must hold: with a fault of the blue laser and only red in `lightUsed`, the check
        // gives false.
        check: ({ errorStatus, lightUsed }) => Boolean(errorStatus.blueLaserAbnormality && lightUsed.blue),
        handler: (ext) => ext.onReceiveError(blueLaserAlarm(ext)),
        noNeedNativeToast: true,
      },
    },
    configs: {
      ...device.configs,
      uploadGCode: { keys: [...uploadKeys, 'blueLaserAbnormality'] },
      restartProcessing: { keys: ['connect', 'gapClose', 'usbKeyLock', 'blueLaserAbnormality'] },
    },
  },
};

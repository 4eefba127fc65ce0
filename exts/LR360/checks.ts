import { type LaserChecker, sabloMaxChecker } from '../laser/checks/checker';
import { startKeys, uploadKeys } from '../laser/checks/device-checks';
import { refuseWith } from '../laser/checks/device-rules';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';
import { resolveCurrentCanvas } from '../laser/job/project-canvas';
import { blueLaserAlarm } from './reports';

const { device, data } = sabloMaxChecker;

/** Whether the job needs the blue laser. If it was made elsewhere, only the native screens know that until it is sent. */
async function usesBlue(ext: SabloMaxDevice): Promise<boolean> {
  const { isInGrave, jobUsage, lightUsed, programs } = ext;
  const known = Object.keys(lightUsed);
  // Otherwise the known lights belong to the job before.
  const isOfJob = programs.design || isInGrave || jobUsage.isGivenForTask;
  if (known.length > 0 && isOfJob) return known.includes('blue');
  const { lights } = await resolveCurrentCanvas(ext.canvasId, ext.createLogger('[检测]'));
  return (lights.length > 0 ? lights : known).includes('blue');
}

export const lr360Checker: LaserChecker = {
  data,
  device: {
    ...device,
    rules: {
      ...device.rules,
      blueLaserAbnormality: {
        check: async (ext) => Boolean(ext.errorStatus.blueLaserAbnormality) && (await usesBlue(ext)),
        ...refuseWith(blueLaserAlarm),
      },
    },
    configs: {
      ...device.configs,
      uploadGCode: { keys: [...uploadKeys, 'blueLaserAbnormality'] },
      startProcess: { keys: [...startKeys, 'blueLaserAbnormality'] },
      restartProcessing: { keys: ['connect', 'gapClose', 'usbKeyLock', 'blueLaserAbnormality'] },
    },
  },
};

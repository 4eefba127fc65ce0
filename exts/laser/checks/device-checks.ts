import type { CheckKeys } from '@/ext-framework/core/checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import type { CheckedAction, DeviceCheckKey } from './check-keys';

export interface CheckConfig {
  /** In the order of checking. */
  keys: CheckKeys<SabloMaxDevice, DeviceCheckKey>;
}

/** Models with a closed housing must have their lid closed before the head moves. */
const lidFirst = ({ subType }: SabloMaxDevice): DeviceCheckKey[] => (subType === '001' ? ['gapClose'] : []);

export const uploadKeys: readonly DeviceCheckKey[] = [
  'connect',
  'cloudOnlyBlocked',
  'flammability',
  'usbKeyLock',
  'gapClose',
  'isInGrave',
  'focus',
  'measure',
  'zAxisAbnormality',
  'uAxisAbnormality',
  'boardFan',
  'checkSize',
  'calibration',
  'headHeight',
];

export const startKeys: readonly DeviceCheckKey[] = [
  'connect',
  'cloudOnlyBlocked',
  'flammability',
  'usbKeyLock',
  'gapClose',
  'focus',
  'measure',
  'zAxisAbnormality',
  'uAxisAbnormality',
  'boardFan',
];

/** What is checked before each action. */
export const deviceCheckConfigs: Readonly<Record<CheckedAction, CheckConfig>> = {
  uploadGCode: { keys: uploadKeys },
  startProcess: { keys: startKeys },
  startWalkBorder: {
    keys: [
      'cloudOnlyBlocked',
      'connect',
      'mdMode',
      'isWorking',
      'focus',
      'measure',
      'usbKeyLock',
      'uAxisAbnormality',
    ],
  },
  takePhotoForSmartPaper: {
    keys: ['cloudOnlyBlocked', 'connect', 'focus', 'measure', 'usbKeyLock', 'uAxisAbnormality'],
  },
  openFlameAlarm: { keys: ['connect', 'isWorking'] },
  autoFocus: {
    keys: (ext) => [
      'connect',
      'mdMode',
      ...lidFirst(ext),
      'isWorking',
      'focus',
      'measure',
      'usbKeyLock',
      'zAxisAbnormality',
    ],
  },
  zCalibration: {
    keys: (ext) => [
      ...lidFirst(ext),
      // Through the cloud alone no photo would arrive, while the light that is switched on for it would burn where it
      // stands.
      'cloudOnlyBlocked',
      'connect',
      'mdMode',
      'isWorking',
      'focus',
      'measure',
      'zAxisAbnormality',
    ],
  },
  restartProcessing: { keys: ['cloudOnlyBlocked', 'connect', 'mdMode', 'gapClose', 'usbKeyLock'] },
  checkProcessing: { keys: ['connect', 'gapClose', 'usbKeyLock'] },
  startFirmwareUpdate: { keys: ['cloudOnlyBlocked', 'connect', 'isWorking'] },
  setBackGroundImg: { keys: ['connect', 'focus', 'measure', 'isWorking'] },
};

import type { CheckedExt } from '@/ext-framework/core/checks/guard';
import type { SabloMaxDevice } from './sablo-max-device';

type Known = 'apis' | 'config' | 'deviceInfo' | 'updateDeviceInfo';

/** What a part may use of its laser: what every extension has, what is known of the machine, and the named members. */
export type LaserWith<Members extends keyof SabloMaxDevice = never> = Pick<SabloMaxDevice, Known | Members> &
  CheckedExt;

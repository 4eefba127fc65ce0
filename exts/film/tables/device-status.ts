import { nameSet, type ValueOf } from '@/common/value-set';

/** What the printer is at; the spelling is its own. */
export const FilmDeviceStatus = {
  ...nameSet('P_IDLE', 'P_SLEEP', 'P_CLEAN', 'P_CALIBRATIPON', 'P_STARTUP'),
  P_WORK: 'Work',
} as const;
export type FilmDeviceStatus = ValueOf<typeof FilmDeviceStatus>;
export { FilmDeviceStatus as FilmMachineState };

/** The states of its `Work` mode. */
export type FilmWorkSubMode = 'working' | 'workPause';

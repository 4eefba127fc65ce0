/*
 * Lists the alarms of this machine in two tables: one made from the firmware's codes, one written
 * out for alarms that come as reports.
 */
import type { DeviceException } from '@/ext-framework/contract/device-exception';

/**
 * Here the message key is required.
 */
export type AlarmRecord = DeviceException & { msg: string };

const CODES = [
  'Qx06 0',
  'Qx10 2',
  'Qx14 1',
  'Qx14 2',
  'Qx14 3',
  'Qx14 4',
  'Qx14 5',
  'Qx14 6',
  'Qx14 7',
  'Qx16',
  'Wx13',
  'Qx21 1',
  'Qx20 1',
  'Qx20 2',
  'Qx20 3',
  'Qx20 4',
  'Qx20 5',
];

/**
 * "Qx06 0" becomes "qx06_0", and "Qx16" becomes "qx16". Only the first space is replaced.
 */
const messageKey = (code: string) => code.toLowerCase().replace(' ', '_');

/** The alarms for which the firmware has codes of its own. */
export const deviceExceptions: DeviceException[] = CODES.map((code) => ({
  code,
  msg: messageKey(code),
  canBeIgnored: true,
  closable: true,
  ...(code === 'Wx13' && { toMessageCenter: true }),
}));

/** Alarms that come as reports, by their module. */
export const alarmRecords: Readonly<Partial<Record<string, AlarmRecord>>> = {
  GYRO_SENSOR: { code: 'GYRO_SENSOR', msg: 'err_moving_check', toMessageCenter: true, isEndUntold: true },
  FIRE_RECOGNITION: {
    code: 'FIRE_RECOGNITION',
    msg: 'err_flame_check',
    toMessageCenter: true,
    important: true,
    fireLevel: 2,
    type: 'fire',
  },
};
/**
 * Taken from the table, so a new record is included by itself.
 */
export const alarmModules = Object.keys(alarmRecords);

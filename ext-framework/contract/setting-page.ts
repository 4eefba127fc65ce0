/*
 * Pairs a constant object of section keys with a type of the same name, so one import serves
 * values and annotations.
 */
import type { ValueOf } from '@/common/value-set';

/** Sections of a device's settings page. */
export const SettingPageKey = {
  BASE: 'base',
  WORK_INFO: 'workInfo',
  DEVICE_SETTING: 'deviceSetting',
  PART_INFO: 'partInfo',
  CALIBRATION: 'calibration',
  CALIBRATION_PV210: 'calibrationPv210',
  CALIBRATION_PV230: 'calibrationPv230',
} as const;
export type SettingPageKey = ValueOf<typeof SettingPageKey>;

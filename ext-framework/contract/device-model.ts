import type { ValueOf } from '@/common/value-set';

/** Some extension ids. New models need no entry here: each declares its differences by its `ModelTraits`. */
export const DeviceModel = {
  Calder: 'Calder',
  CalderPro: 'CalderPro',
  CalderPro2: 'CalderPro 2.0',
  Brisel: 'Brisel',
  Fennow: 'Fennow',
  // Users know this one as the Fennow Max. What they know as Gavro is the CM420.
  Gavro: 'FennowMax',
  Halvik: 'Halvik',
  Marrel: 'Marrel',
  Sablo: 'Sablo',
  LR350: 'LR350',
  SabloMax: 'SabloMax',
  LR330: 'LR330',
  LR340: 'LR340',
  LR360: 'LR360',
  LR370: 'LR370',
  LR380: 'LR380',
  LR390: 'LR390',
  LR390Class4: 'LR390-CLASS-4',
  MarrelS: 'MarrelS',
  PV210: 'PV210',
} as const;
export type DeviceModel = ValueOf<typeof DeviceModel>;

// Lists of texts, so that any extension id can be looked up with `includes`.
export const CalderSeries: readonly string[] = ['Calder', 'CalderPro', 'CalderPro 2.0'];
export const SabloSeries: readonly string[] = ['Sablo', 'LR350'];
export const SabloMaxSeries: readonly string[] = [
  'SabloMax',
  'LR330',
  'LR340',
  'LR360',
  'LR370',
  'LR380',
  'LR390',
  'LR390-CLASS-4',
];
export const LR390Series: readonly string[] = ['LR390', 'LR390-CLASS-4'];
export const SabloFamilySeries: readonly string[] = [...SabloSeries, ...SabloMaxSeries];
export const FennowSeries: readonly string[] = ['Fennow', 'FennowMax'];
export const MarrelSeries: readonly string[] = ['Halvik', 'Marrel', 'MarrelS'];
export const PV210Series: readonly string[] = ['PV210'];

export const MachineType = { LASER: 'LASER', PRINT: 'PRINT' } as const;
export type MachineType = ValueOf<typeof MachineType>;

/** The sub type of a laser. */
export const DeviceSubType = { DEVICE_ONE: '001', DEVICE_FOUR: '004' } as const;
export type DeviceSubType = ValueOf<typeof DeviceSubType>;

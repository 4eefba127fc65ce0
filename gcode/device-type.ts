/** The series of every device type that the library knows, by extension id. */
export const DEVICE_SERIES = {
  Sablo: 'lr-series',
  SabloMax: 'lr-series',
  LR320: 'lr-series',
  LR330: 'lr-series',
  LR340: 'lr-series',
  LR350: 'lr-series',
  LR360: 'lr-series',
  LR370: 'lr-series',
  LR380: 'lr-series',
  LR390: 'lr-series',
  'LR390-CLASS-4': 'lr-series',
  Calder: 'calder-series',
  CalderPro: 'calder-series',
  'CalderPro 2.0': 'calder-series',
  Brisel: 'brisel-series',
  Fennow: 'fennow-series',
  FennowMax: 'fennow-series',
  Halvik: 'marrel-series',
  Marrel: 'marrel-series',
  MarrelS: 'marrel-series',
  PV210: 'pv-series',
} as const;

/**
 * Derived from the record's keys, so adding a model there extends this type too. The match is
 * exact, space included, as in 'CalderPro 2.0'.
 */
export type GcodeDeviceType = keyof typeof DEVICE_SERIES;
/**
 * Several models share a series, so 21 keys give six values here. Without `as const` on the record
 * this would widen to `string`.
 */
export type GcodeSeries = (typeof DEVICE_SERIES)[GcodeDeviceType];

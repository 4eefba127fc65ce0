import { nameSet, type ValueOf } from '@/common/value-set';

/** The canvas events that an extension can send. */
export const CanvasSyncEvent = nameSet(
  'UPDATE_PROCESSING_AREA',
  'UPDATE_CANVAS_INIT_STATUS',
  'UPDATE_DISPLAYS_STATUS',
  'UPDATE_SELECTED_ATTR_STATUS',
  'UPDATE_CYLINDER_STATUS',
  'CLEAR_ALL_CYLINDER',
  'CANCEL_CURRENT_CYLINDER',
  'UPDATE_CURVE_PREVIEW_DISABLED',
);
export type CanvasSyncEvent = ValueOf<typeof CanvasSyncEvent>;

/** The device codes that the host uses as keys. They are not always extension ids. */
export const HostDeviceModel = {
  ...nameSet('Calder', 'CalderPro'),
  CalderPro2: 'CalderPro 2.0',
  ...nameSet('Brisel', 'Fennow', 'Halvik', 'Marrel', 'MarrelS', 'Sablo', 'LR350', 'SabloMax', 'LR320'),
  FennowMax: 'HN690',
  ...nameSet('CM420', 'LR330', 'LR340', 'LR360', 'LR370', 'LR380', 'LR390'),
  LR390Class4: 'LR390-CLASS-4',
  ...nameSet('TarvoMaxUV', 'Tarvo', 'Quintel', 'PV210', 'PV220', 'PV230', 'EW550'),
} as const;
export type HostDeviceModel = ValueOf<typeof HostDeviceModel>;

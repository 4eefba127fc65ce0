import { dump } from '@/ui/dev-kit/dump';

/** The fields for the calls to the press, with the values that the page opens with. */
export const pressValues = {
  setDeviceInfo: dump({ language: 'EN', temperatureUnit: 'C', paramChangeConfirm: true }),
  setDeviceName: 'EW550-Test',
  setParamChangeConfirm: true,
  setTemperatureUnit: 'C',
  setLanguage: 'EN',
  getProcessConfigsType: 'hotpress',
  setProcessConfigsType: 'hotpress',
  setProcessConfigsJson: '',
  setSelectType: 'hotpress',
  setSelectValue: '0',
  setSelectAndConfigType: 'hotpress',
  setSelectAndConfigSelect: '11',
  setSelectAndConfigMaterial: '',
  deleteMaterialType: 'hotpress',
  deleteMaterialId: '0',
  autoStartType: 'hotpress',
  autoStartValue: true,
  framePreHeatTime: '900',
  vacuumCalibrationMode: 'auto',
  vacuumCalibrationDistance: '5',
};
export type PressValue = keyof typeof pressValues;

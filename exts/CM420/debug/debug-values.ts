/*
 * Holds the data behind the debug page: a set of machine settings ready to send, the values its
 * fields open with, and the choices of its lists. The two tables use different units for speeds:
 * 750 in the presets is the same speed as 75 in a field, and `tenfold` of the action maker
 * converts on the way to the machine.
 */
import { dump } from '@/ui/dev-kit/dump';

/** Speeds in tenths of a percent. */
export const CONFIG_PRESETS = {
  beepEnable: true,
  autoDectect: true,
  laserCleanTipEnable: true,
  slantEnable: false,
  flameSensitivity: 1,
  smokeFanTimeout: 60,
  smokeFanBitmapSpeed: 750,
  smokeFanEngraveSpeed: 500,
  smokeFanCuttingSpeed: 800,
  airPumpSpeedEngrave: 300,
  airPumpSpeedCutting: 600,
  fillLightBrightness: 50,
};

/** The fields for the calls, with the values that the page opens with. Speeds in percent. */
export const gavroValues = {
  deviceName: '',
  language: 'EN',
  temperatureUnit: 'C',
  configsJson: dump(CONFIG_PRESETS),
  flameSensitivity: 2,
  beepEnable: true,
  autoDectect: true,
  laserCleanTipEnable: true,
  slantEnable: true,
  smokeFanEngraveSpeed: 67,
  smokeFanBitmapSpeed: 75,
  smokeFanCuttingSpeed: 68,
  smokeFanTimeout: 34,
  airPumpSpeedEngrave: 30,
  airPumpSpeedCutting: 60,
  laserEngravingCutoff3W: 0,
  laserEngravingCutoff10W: 0,
  laserEngravingCutoff20W: 0,
  laserEngravingCutoff40W: 0,
  laserCuttingCutoff3W: 0,
  laserCuttingCutoff10W: 0,
  laserCuttingCutoff20W: 0,
  laserCuttingCutoff40W: 0,
  realTimeAirPumpSpeed: 50,
  realTimeSmokeFanSpeed: 50,
  fillLightName: 'far',
  fillLightBrightness: 50,
  vibrationType: 'vertical',
  gotoX: 0,
  gotoy: 0,
  gotoz: 0,
  simWorkStatus: 'WorkPlay',
};
/**
 * The action maker uses such a key both to read the field and as the name of the setting it sends,
 * so renaming a field changes what the machine receives.
 */
export type GavroValue = keyof typeof gavroValues;

/**
 * Object keys are strings, so the values of these options are strings too.
 */
const optionsOf = (names: Record<string, string>) =>
  Object.entries(names).map(([value, label]) => ({ value, label }));

export const LANGUAGE_OPTIONS = optionsOf({
  EN: 'EN (English)',
  CH: 'CH (中文)',
  FR: 'FR (Français)',
  DE: 'DE (Deutsch)',
  ES: 'ES (Español)',
  IT: 'IT (Italiano)',
  PT: 'PT (Português)',
  NL: 'NL (Nederlands)',
  PL: 'PL (Polski)',
  JP: 'JP (日本語)',
});
export const TEMP_UNIT_OPTIONS = optionsOf({ C: '°C (摄氏)', F: '°F (华氏)' });
export const FILL_LIGHT_OPTIONS = optionsOf({
  far: '远光灯 (far)',
  near: '近光灯 (near)',
  left: '左灯 (left)',
  right: '右灯 (right)',
});
/**
 * Written out by hand because the value has to stay a number, like `flameSensitivity` in both
 * tables. `optionsOf` would turn 1 into '1'.
 */
export const FLAME_SENSITIVITY_OPTIONS = [
  { value: 1, label: '低灵敏' },
  { value: 2, label: '高灵敏' },
];
export const VIBRATION_TYPE_OPTIONS = optionsOf({
  vertical: '垂直 (vertical)',
  crosswise: '横向 (crosswise)',
});
export const WORK_STATUS_SIM_OPTIONS = optionsOf({
  WorkReady: '准备 (WorkReady)',
  WorkPlay: '加工中 (WorkPlay)',
  WorkPause: '暂停 (WorkPause)',
  WorkCancel: '取消 (WorkCancel)',
  finish: '完成 (finish)',
  Idle: '空闲 (Idle)',
});

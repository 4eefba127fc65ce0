/*
 * Describes switches and sliders of the settings page as data: what they show, how the present
 * value is found and how a new one is stored. A switch only turns its position into a piece of
 * configuration and leaves the writing to the caller, whereas a slider sends its value itself
 * through `set`. The rows keep no state; the device or its information is passed in with each
 * call.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { FillLight } from '../camera/camera-lights';
import type { SabloMaxDevice } from '../device/sablo-max-device';

// Settings that the machine keeps under one key of its configuration.

export interface SwitchRow {
  title: string;
  tip?: string;
  testid: string;
  isOn(info: LaserInfo): boolean;
  /** The setting that the machine gets. */
  toConfig(isOn: boolean): LaserInfo;
  /**
   * A row without this function is shown on every model.
   */
  isHidden?(ext: SabloMaxDevice): boolean;
}

type Flag = 'gapCheck' | 'beepEnable' | 'enablePreheat';

/**
 * For settings that are read and written under the same name: flag('beepEnable') gives {
 * beepEnable: true } when switched on. A missing field counts as off.
 */
const flag = (key: Flag): Pick<SwitchRow, 'isOn' | 'toConfig'> => ({
  isOn: (info) => Boolean(info[key]),
  toConfig: (isOn) => ({ [key]: isOn }),
});

export const stopRows: readonly SwitchRow[] = [
  {
    title: 'device.setting.stop_move',
    testid: 'setting-stop-move-switch',
    // The machine keeps a word here and not a boolean. Any mode but NORMAL, a missing one
    // included, shows as off.
    isOn: ({ workingMode }) => workingMode === 'NORMAL',
    toConfig: (isOn) => ({ workingMode: isOn ? 'NORMAL' : 'HANDLE' }),
    isHidden: ({ md }) => Boolean(md?.isSupport),
  },
  {
    title: 'device.setting.open_gap_stop_work',
    tip: 'device.setting.open_gap_stop_tips',
    testid: 'setting-open-gap-stop-switch',
    ...flag('gapCheck'),
    // Sub-type 001 hides the row whatever the host says. Otherwise the model must leave the
    // decision to the host and the host must answer exactly false; undefined keeps the row
    // visible.
    isHidden: ({ subType, config, appContext }) =>
      subType === '001' ||
      (config.hostDecidesOnOpenLid === true && appContext.enableShowOpenCoverProcessing === false),
  },
];

export const comfortRows: readonly SwitchRow[] = [
  {
    title: 'device.setting.beeper_enable',
    tip: 'device.setting.beeper_enable_tip',
    testid: 'setting-beep-enable-switch',
    ...flag('beepEnable'),
  },
  {
    title: 'device.setting.infrared_light_preheat',
    tip: 'device.setting.infrared_light_preheat_info',
    testid: 'setting-irPreHeat-switch',
    ...flag('enablePreheat'),
    isHidden: ({ config }) => !config.canPreheat,
  },
];

type ShownNumber = 'fillLight' | 'purifierTimeout' | FillLight;

export interface SliderRow {
  title: string;
  testid: string;
  /** The id of the element beside which the number keyboard opens. */
  keyboardId: string;
  /** The field of the device's information. */
  field: ShownNumber;
  min: number;
  max: number;
  suffix: string;
  /** Fails if the machine doesn't take the value. */
  set(ext: SabloMaxDevice, value: number): Promise<unknown>;
}

/**
 * `key` picks one of two lights. The row for a single light leaves it out, so setFillLight gets
 * undefined as its second argument.
 */
const light = (field: ShownNumber, key?: FillLight): Omit<SliderRow, 'title' | 'testid'> => ({
  field,
  keyboardId: 'number-keyboard-fill-light',
  min: 0,
  max: 100,
  suffix: '%',
  set: (ext, percent) => ext.camera.setFillLight(percent, key),
});

/** By the number of lights that a model has. */
export const lightRows: Readonly<Record<1 | 2, readonly SliderRow[]>> = {
  1: [
    {
      title: 'device.setting.fill_light_brightness',
      testid: 'setting-fill-light-slider',
      ...light('fillLight'),
    },
  ],
  2: [
    {
      title: 't7k_front_light',
      testid: 'setting-fill-light-front-slider',
      ...light('fillLightBrightFront', 'fillLightBrightFront'),
    },
    {
      title: 't7k_rear_light',
      testid: 'setting-fill-light-back-slider',
      ...light('fillLightBrightBack', 'fillLightBrightBack'),
    },
  ],
};

/**
 * The range starts at 1, unlike that of the lights, so the slider can't send 0.
 */
export const exhaustRow: SliderRow = {
  title: 'device.lr320.smoke_exhaust_time',
  testid: 'setting-purifier-timeout-slider',
  keyboardId: 'number-keyboard-purifier-timeout',
  field: 'purifierTimeout',
  min: 1,
  max: 600,
  suffix: 'S',
  set: (ext, seconds) => ext.deviceSettings.setPurifierTimeout(seconds),
};

/*
 * Builds the settings rows for safety, comfort and upkeep from the present deviceInfo. Simple
 * changes go through settled, which waits for the machine and logs a refusal. Switching the flame
 * alarm off and the factory reset first go through confirmed, and nothing is sent without a clear
 * yes. The reset reports its own outcome, as settled is not involved there.
 */
import { failureText } from '@/common/failure-text';
import { askForThisJob } from '@/ext-framework/core/checks/ask-for-this-job';
import { askUser, type Question } from '@/ext-framework/core/checks/ask-user';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import { openLaserCalibration } from '../calibration/flow';
import { FlameLevel } from '../checks/flames';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { FAN_SPEEDS } from './machine-settings';

/**
 * Shown while the machine has not told its own value. Neither default is sent to the machine from
 * here.
 */
const DEFAULT_FAN_SPEED = 200;
const DEFAULT_EXHAUST_SECONDS = 5;

/** After a refusal the user was told, and the row shows the machine's value again. So the failure is only logged. */
async function settled(ext: FennowMaxExt, change: Promise<void>): Promise<void> {
  // The returned promise therefore fulfils after a refusal too, and callers cannot tell from it
  // whether the change was made.
  await change.catch((error) => ext.logError('settings', failureText(error)));
}

const setFlameLevel = (ext: FennowMaxExt, level: number) => settled(ext, ext.flames.setAlarm(level));

async function confirmed(ext: FennowMaxExt, question: Question): Promise<boolean> {
  // The signal ties the question to the job it was asked for: when it aborts, the answer is
  // undefined. That counts as a no, just like cancelling, so a late yes cannot affect the next
  // job.
  return (await askForThisJob(ext, (signal) => askUser(ext, { ...question, signal }))) === 'confirm';
}

/** What keeps a job from going wrong. */
export function safetyRows(ext: FennowMaxExt): WidgetRecord[] {
  // An unknown level counts as 0, which shows the alarm as off and hides the choice of
  // sensitivity.
  const { flameLevelHLSelect = 0, workingMode, gapCheck } = ext.deviceInfo;
  const { t } = ext.appContext;
  return [
    WidgetBuilder.Switch({
      labelProps: { title: 'device.setting.flame_alarm' },
      value: flameLevelHLSelect > 0,
      testid: 'setting-flame-alarm-switch',
      async change(isOn) {
        // Switching on needs no question and starts at LOW, whatever level was set before. Only
        // switching off takes protection away and has to be confirmed.
        if (isOn) return setFlameLevel(ext, FlameLevel.LOW);
        const isSure = await confirmed(ext, {
          title: 'device.modal.tip',
          message: 'device.setting.flame_alarm_confirm',
          confirm: 'device.common.yes',
          cancel: 'device.common.no',
        });
        if (isSure) await setFlameLevel(ext, FlameLevel.CLOSE);
      },
    }),
    WidgetBuilder.RadioGroup({
      hidden: flameLevelHLSelect <= 0,
      labelProps: { title: 'device.marrel.flame_sensitivity' },
      value: flameLevelHLSelect,
      options: [
        { value: FlameLevel.LOW, name: t('device.marrel.flame_sensitivity_low') },
        { value: FlameLevel.HIGH, name: t('device.marrel.flame_sensitivity_hight') },
      ],
      testid: 'setting-flame-level',
      // Makes a number of the radio group's value, as setAlarm takes the level as one.
      change: (level) => setFlameLevel(ext, Number(level)),
    }),
    WidgetBuilder.Switch({
      labelProps: { title: 'device.setting.stop_move' },
      value: workingMode === 'NORMAL',
      testid: 'setting-stop-move-switch',
      change: (isOn) => settled(ext, ext.settings.setStopMove(isOn)),
    }),
    WidgetBuilder.Switch({
      labelProps: {
        title: 'device.setting.open_gap_stop_work',
        tips: { message: 'device.setting.open_gap_stop_tips' },
      },
      value: Boolean(gapCheck),
      testid: 'setting-open-gap-stop-switch',
      change: (isOn) => settled(ext, ext.settings.updateDeviceConfig({ gapCheck: isOn })),
    }),
  ];
}

/** What makes the work pleasant. */
export function comfortRows(ext: FennowMaxExt): WidgetRecord[] {
  const { beepEnable, fillLight = 0, purifierTimeout, purifierSpeed } = ext.deviceInfo;
  // Shared by both sliders: whole steps, and whether a job is running when the rows are built.
  const slider = { step: 1, fractionDigits: 0, isProcessing: ext.isInProcessing };
  return [
    WidgetBuilder.Switch({
      labelProps: {
        title: 'device.setting.beeper_enable',
        tips: { message: 'device.setting.beeper_enable_tip' },
      },
      value: Boolean(beepEnable),
      testid: 'setting-beep-enable-switch',
      change: (isOn) => settled(ext, ext.settings.setBeepEnable(isOn)),
    }),
    WidgetBuilder.Slider({
      ...slider,
      id: 'fillLight',
      labelProps: { title: 'device.setting.fill_light_brightness' },
      ...{ min: 0, max: 100, suffix: '%', value: fillLight },
      customId: 'number-keyboard-fill-light',
      testid: 'setting-fill-light-slider',
      // A value that is not a number is ignored and nothing is sent.
      change: (value) =>
        typeof value === 'number' ? settled(ext, ext.settings.setFillLight(value)) : undefined,
    }),
    WidgetBuilder.Slider({
      ...slider,
      id: 'purifierTimeout',
      labelProps: { title: 'device.lr320.smoke_exhaust_time' },
      ...{ min: 1, max: 600, suffix: 'S', value: purifierTimeout ?? DEFAULT_EXHAUST_SECONDS },
      customId: 'number-keyboard-purifier-timeout',
      testid: 'setting-purifier-timeout-slider',
      change: (value) =>
        typeof value === 'number' ? settled(ext, ext.settings.setPurifierTimeout(value)) : undefined,
    }),
    WidgetBuilder.RadioGroup({
      labelProps: { title: 'device.fennowmax.smoking_fan_gear' },
      value: purifierSpeed ?? DEFAULT_FAN_SPEED,
      options: FAN_SPEEDS.map((value, at) => ({ value, name: String(at + 1) })),
      testid: 'setting-fan-gear',
      // The group's value is a fan speed, but setPurifierSpeed takes the gear, counted from 1. The
      // second entry of FAN_SPEEDS is at index 1, so it is labelled 2 and sent as 2. The order of
      // FAN_SPEEDS thus decides both label and gear.
      change: (speed) =>
        settled(
          ext,
          ext.settings.setPurifierSpeed(FAN_SPEEDS.indexOf(Number(speed) as (typeof FAN_SPEEDS)[number]) + 1),
        ),
    }),
  ];
}

/** Each row is a card of its own. */
export function upkeepRows(ext: FennowMaxExt): WidgetRecord[] {
  const { t } = ext.appContext;
  return [
    WidgetBuilder.Button({
      labelProps: { title: 'device.fennowmini.setting_of_calibration.laser_calibration' },
      value: t('device.setting.test'),
      size: 'small',
      testid: 'setting-laser-calibration-btn',
      click: () => openLaserCalibration(ext),
    }),
    WidgetBuilder.Button({
      labelProps: { title: 'device.fennowmax.reset_factory' },
      value: t('device.fennowmax.reset'),
      size: 'small',
      testid: 'setting-reset-factory-btn',
      click: () => reset(ext),
    }),
  ];
}

/**
 * The question goes through confirmed, so here too an aborted question means that nothing is
 * reset.
 */
async function reset(ext: FennowMaxExt): Promise<void> {
  const isSure = await confirmed(ext, {
    title: 'device.fennowmax.reset_factory',
    message: 'device.fennowmax.reset_factory_confirm',
    confirm: 'device.lr320.rest_confirm',
    cancel: 'device.lr320.rest_cancel',
  });
  if (!isSure) return;
  try {
    // Success is told only after the reset has been fulfilled. A rejection ends in the catch,
    // which both logs it and tells the user, so the click handler itself does not fail.
    await ext.resetFactory();
    ext.message.success('device.fennowmax.reset_factory_success');
  } catch (error) {
    ext.logError('resetFactory', failureText(error));
    ext.message.error('device.fennowmax.reset_factory_fail');
  }
}

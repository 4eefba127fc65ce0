/*
 * Builds the settings rows that act on the machine: safety, comfort, moving and stopping the head,
 * and the export of the log. The builders share one context with the device, the writer's
 * functions and the open state of the level picker. Values come from deviceInfo at the time a row
 * is built; changes go through the writer or straight to a service of the device. Of the direct
 * calls, key mode, reset and export report failures through onFailure, while a failed stop has a
 * warning of its own.
 */
import { type Ref, ref } from 'vue';
import { formatTime } from '@/common/local-time';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import { userConfirms } from '@/ext-framework/widgets/user-confirms';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { comfortRows, exhaustRow, lightRows, type SliderRow, type SwitchRow, stopRows } from './config-rows';
import { FlameLevel } from './laser-settings';
import type { SettingWriter } from './setting-writer';
import { hasFlameAlarm } from './shown-info';

interface DeviceRowsContext extends SettingWriter {
  ext: SabloMaxDevice;
  isLevelPickerShown: Ref<boolean>;
}

/**
 * Should be made once for a page and not for each rebuild of its rows: the new ref starts as
 * false, so an open picker would be forgotten.
 */
export const deviceRowsContext = (ext: SabloMaxDevice, writer: SettingWriter): DeviceRowsContext => ({
  ...writer,
  ext,
  isLevelPickerShown: ref(false),
});

/** What keeps a job from going wrong. */
export function safetyRows(context: DeviceRowsContext): WidgetRecord[] {
  const { ext } = context;
  // On models that can't set the flame level its row is left out altogether. Other rows that don't
  // apply are still built, but marked as hidden.
  return [
    flameAlarm(context),
    ...(ext.config.canSetFlameLevel ? [flameLevel(context)] : []),
    ...stopRows.map((row) => configSwitch(context, row)),
    WidgetBuilder.Switch({
      hidden: !ext.md?.isSupport,
      labelProps: {
        title: '启用权限控制钥匙',
        tips: { message: '开启后，将增加权限控制钥匙检查，通过后才可进入加工。' },
      },
      value: Boolean(ext.deviceInfo.mdMode),
      testid: 'setting-md-mode-switch',
      // Without `md` the optional chain ends before the call and skips the catch as well, so
      // nothing happens.
      change: (isOn) => ext.md?.setMDMode(isOn).catch((error) => onFailure(ext, 'setMDMode', error)),
    }),
  ];
}

/** What makes the work pleasant. */
export function comfortDeviceRows(context: DeviceRowsContext): WidgetRecord[] {
  // The number of lights in the model's definition picks the sliders. With two lights this makes
  // five rows: two switches, two lights and the exhaust time. A switch that doesn't apply is among
  // them, but hidden.
  return [
    ...comfortRows.map((row) => configSwitch(context, row)),
    ...[...lightRows[context.ext.config.fillLightNumber], exhaustRow].map((row) =>
      configSlider(context, row),
    ),
  ];
}

function configSwitch({ ext, write }: DeviceRowsContext, row: SwitchRow): WidgetRecord {
  const { title, tip, testid } = row;
  return WidgetBuilder.Switch({
    hidden: row.isHidden?.(ext) ?? false,
    labelProps: { title, ...(tip && { tips: { message: tip } }) },
    value: row.isOn(ext.deviceInfo),
    testid,
    // The row translates the position first: switching off the lid's stop writes { gapCheck: false
    // }, switching off the movement's stop writes { workingMode: 'HANDLE' }.
    change: (isOn) => write(row.toConfig(isOn)),
  });
}

function configSlider({ ext, change }: DeviceRowsContext, row: SliderRow): WidgetRecord {
  const { title, testid, field, keyboardId, min, max, suffix } = row;
  // A value that the machine hasn't reported shows as the row's minimum, which is 0 for a light
  // and 1 for the exhaust time.
  return WidgetBuilder.Slider({
    id: field,
    labelProps: { title },
    ...{ testid, min, max, suffix },
    step: 1,
    fractionDigits: 0,
    customId: keyboardId,
    value: Number(ext.deviceInfo[field] ?? min),
    isProcessing: ext.isInProcessing,
    // `change` gets a function and not a running promise, so the value isn't sent before `change`
    // calls it.
    change: (value) => change(() => row.set(ext, Number(value))),
  });
}

function flameAlarm({ ext, write, updateByStatus }: DeviceRowsContext): WidgetRecord {
  // The event is tracked after the write and only if that gives a truthy result, so the statistics
  // leave out settings that weren't taken.
  const set = async (isOn: boolean) => {
    if (await write({ flameAlarm: isOn })) {
      trackEvent('switch', { name: 'flameAlarm', type: isOn ? 'on' : 'off' });
    }
  };
  return WidgetBuilder.Switch({
    hidden: !hasFlameAlarm(ext.deviceInfo),
    labelProps: { title: 'device.setting.flame_alarm' },
    value: Boolean(ext.deviceInfo.flameAlarm),
    testid: 'setting-flame-alarm-switch',
    // Switching on is written without a question. Switching off passes through updateByStatus and
    // then needs the user's consent; if he declines, nothing is written or tracked.
    change: (isOn) =>
      isOn
        ? set(true)
        : updateByStatus(async () => {
            if (await confirmsWithoutAlarm(ext)) await set(false);
          }),
  });
}

function confirmsWithoutAlarm({ appContext: { t } }: SabloMaxDevice): Promise<boolean> {
  return userConfirms({
    title: t('device.modal.closeFlameAlarm'),
    message: t('device.setting.flame_alarm_confirm'),
    confirmButtonText: t('device.common.yes'),
    cancelButtonText: t('device.common.no'),
  });
}

function flameLevel({ ext, write, isLevelPickerShown }: DeviceRowsContext): WidgetRecord {
  const { t } = ext.appContext;
  const { flameAlarm, flameLevelHLSelect } = ext.deviceInfo;
  // Only an alarm that is exactly false hides the level. While the field is undefined the row can
  // be visible, but with no level chosen, because the value is given just for true.
  return WidgetBuilder.Picker({
    hidden: flameAlarm === false || !hasFlameAlarm(ext.deviceInfo),
    labelProps: { title: 'device.marrel.flame_sensitivity' },
    value: flameAlarm === true ? Number(flameLevelHLSelect) : undefined,
    columns: [
      { value: FlameLevel.LOW, text: t('device.marrel.flame_sensitivity_low') },
      { value: FlameLevel.HIGH, text: t('device.marrel.flame_sensitivity_hight') },
    ],
    testid: 'setting-flame-picker',
    outShowPicker: isLevelPickerShown,
    // The open state is kept in the shared context, so it outlasts a rebuild of this row as long
    // as the context stays the same.
    onUpdateShowPicker(isShown) {
      isLevelPickerShown.value = isShown;
    },
    async confirm(value) {
      const level = Number(value);
      if (await write({ flameLevelHLSelect: level })) trackEvent('getFireLevel', { x: level });
    },
  });
}

/** Asks the user before the head moves. */
export function zResetRow({ ext, updateByStatus }: DeviceRowsContext): WidgetRecord {
  return WidgetBuilder.Button({
    labelProps: { title: 'device.lr320.z_reset_modal', tips: { message: 'device.lr320.z_reset_tip' } },
    value: ext.appContext.t('device.lr320.reset'),
    size: 'small',
    loading: ext.deviceInfo.zResetLoading,
    testid: 'setting-z-reset-btn',
    // The braces matter: the promise of the reset isn't returned, so updateByStatus doesn't wait
    // for the movement to end. The catch must therefore stay on the call itself, or a failed reset
    // would go unhandled.
    click: () =>
      updateByStatus(() => {
        ext.control.reset().catch((error) => onFailure(ext, 'reset', error));
      }),
  });
}

/**
 * Shown while the head goes down, in the place where the user has tapped: he has no other button if something is in its way.
 */
export const zStopRow = ({ ext }: DeviceRowsContext): WidgetRecord =>
  WidgetBuilder.Button({
    id: 'z-stop',
    value: ext.appContext.t('device.common.cancel'),
    testid: 'setting-z-stop-btn',
    isStop: true,
    // Runs at once, without a question or updateByStatus, since the head is moving meanwhile. If
    // the stop fails the user gets a warning of its own and not the general message, as the head
    // may still be going down.
    click() {
      ext.control.stopZ().catch(() => warnNotStopped(ext));
    },
  });

/** For people who investigate faults. */
export function workLogRow({ ext }: DeviceRowsContext): WidgetRecord {
  return WidgetBuilder.Button({
    labelProps: { title: 'device.setting.work_log' },
    value: ext.appContext.t('device.common.export'),
    size: 'small',
    testid: 'setting-work-log-btn',
    async click() {
      // Taken at the click and not when the row is built, so exports made in different seconds get
      // different file names.
      const time = formatTime(new Date(), 'YYYY-MM-DD HH:mm:ss');
      try {
        await ext.exportLog(`${ext.id}-${ext.deviceInfo.name}-${time}.tar.gz`);
      } catch (error) {
        onFailure(ext, 'exportLog', error);
      }
    },
  });
}

/**
 * The details go to the log under the name of the action; the user sees only a general message.
 */
function onFailure(ext: SabloMaxDevice, what: string, error: unknown) {
  ext.logError(what, error);
  ext.message.error('t7k_app.failed_please_try');
}

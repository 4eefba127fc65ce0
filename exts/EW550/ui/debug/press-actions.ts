/*
 * Builds the debug cards that call the press. A card with a button is described as a `Call`, which
 * `action` turns into a button that gathers the arguments and then either refuses with a reason or
 * runs the call through the history. Inputs are read from `values` at the press of the button, not
 * when the groups are built. The two firmware cards share `offer`: the update can only start once
 * a check has left a result there.
 */
import { shallowRef } from 'vue';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import type {
  DebugAction,
  DebugButton,
  DebugField,
  DebugGroupRecord,
  DebugValues,
} from '@/ui/dev-kit/debug-action';
import { dump } from '@/ui/dev-kit/dump';
import type { CallHistory } from '@/ui/dev-kit/use-call-history';
import type { VacuumCalibrationMode } from '../../calibration';
import type { Ew550Ext } from '../../ew550-ext';
import type { Ew550Mode, Material, ModeConfig } from '../../modes';
import * as options from './options';
import type { PressValue } from './press-values';

/** One call of the press. */
interface Call<A> {
  /**
   * Also the busy key, the name in the history and, with '()' added, the default title. Two cards
   * with the same method would share their busy key.
   */
  method: string;
  title?: string;
  badge?: string;
  note: string;
  fields?: DebugField[];
  /**
   * Only these properties can be set from outside; the label and the press handler stay with
   * `action`.
   */
  button?: Partial<Pick<DebugButton, 'type' | 'isStop' | 'isDisabled'>>;
  /**
   * A function, so the text can follow state that changes after the groups are built, such as
   * `offer`.
   */
  text?(): string | undefined;
  /** What is logged and handed to the call; a text is why there can't be one. */
  args?(): A | string;
  call(args: A): unknown;
}

/**
 * Takes the type first and returns a maker of such fields. The key must be a `PressValue`, so a
 * field without an opening value in `pressValues` does not compile.
 */
const field =
  (type: DebugField['type']) =>
  (key: PressValue, rest: Omit<DebugField, 'key'> = {}): DebugField => ({ key, type, ...rest });
const input = field('text');
const number = field('number');
const json = field('textarea');
const select = field('select');
const toggle = (key: PressValue, label?: string) =>
  field('switch')(key, { label, texts: { on: '开启', off: '关闭' } });

const modeSelect = (key: PressValue, label = 'type:') =>
  select(key, { label, options: options.PARAM_TYPE_OPTIONS });

export function pressGroups(ext: Ew550Ext, history: CallHistory, values: DebugValues): DebugGroupRecord[] {
  // Only a cast: nothing is checked at run time, so the type named by the caller must fit what the
  // field holds.
  const of = <T extends string | boolean = string>(key: PressValue) => values[key] as T;
  // `Number` makes 0 of an empty text and NaN of a text such as 'abc'. A card that must tell these
  // apart has to check for itself.
  const numberOf = (key: PressValue) => Number(values[key]);

  // What is left in `row` is spread last, so an own title wins: 'startVacuumCalibration(mode)' is
  // shown, while the history still logs 'startVacuumCalibration'.
  function action<A = undefined>({
    method,
    badge = 'MQTT',
    button,
    args,
    call,
    ...row
  }: Call<A>): DebugAction {
    const press = () => {
      // A string is taken as the reason for a refusal, so `A` must never be a string itself. A
      // call without `args` gives undefined and runs.
      const given = args?.();
      if (typeof given === 'string') return history.refuse(method, given);
      // The arguments in the history and those of the call are the same object.
      return history.run(method, given, () => call(given as A));
    };
    return {
      title: `${method}()`,
      badge,
      buttons: [{ text: '执行', busyKey: method, press, ...button }],
      ...row,
    };
  }

  /** Puts what was typed into the arguments. */
  function withJson<A>(key: PressValue, toArgs: (value: never) => A): A | string {
    // `toArgs` runs inside the try as well, so an error in it gives the same text as bad JSON. An
    // empty text is no JSON and is refused too. The shape of what was parsed is not checked.
    try {
      return toArgs(JSON.parse(of(key)) as never);
    } catch {
      return 'JSON 解析失败';
    }
  }

  const device = [
    action({
      method: 'setDeviceInfo',
      note: '更新设备基础信息（语言、温度单位、参数变更确认）',
      fields: [json('setDeviceInfo', { rows: 4 })],
      args: () => withJson('setDeviceInfo', (info: object) => info),
      // The call gets a shallow copy, so a field set on it does not show up in the logged
      // arguments.
      call: (info) => ext.setDeviceInfo({ ...info }),
    }),
    action({
      method: 'setDeviceName',
      note: '设置设备名称',
      fields: [input('setDeviceName', { placeholder: '输入设备名称' })],
      // The name is trimmed for the test and for the result: ' Press ' gives 'Press', and spaces
      // alone are refused.
      args: () => (of('setDeviceName').trim() ? { name: of('setDeviceName').trim() } : '名称不能为空'),
      call: ({ name }) => ext.setDeviceName(name),
    }),
    action({
      method: 'setParamChangeConfirm',
      note: '设置设备屏幕参数变更确认开关',
      fields: [toggle('setParamChangeConfirm')],
      args: () => ({ paramChangeConfirm: of<boolean>('setParamChangeConfirm') }),
      call: ({ paramChangeConfirm }) => ext.setParamChangeConfirm(paramChangeConfirm),
    }),
    action({
      method: 'setTemperatureUnit',
      note: '设置温度单位',
      fields: [select('setTemperatureUnit', { options: options.TEMP_UNIT_OPTIONS })],
      args: () => ({ temperatureUnit: of<'C' | 'F'>('setTemperatureUnit') }),
      call: ({ temperatureUnit }) => ext.setTemperatureUnit(temperatureUnit),
    }),
    action({
      method: 'setLanguage',
      note: '设置设备语言',
      fields: [select('setLanguage', { options: options.LANGUAGE_OPTIONS })],
      args: () => ({ language: of('setLanguage') }),
      call: ({ language }) => ext.setLanguage(language),
    }),
  ];

  const materials = [
    action({
      method: 'getProcessConfigs',
      note: '获取指定工艺类型的配置',
      fields: [modeSelect('getProcessConfigsType', 'parType:')],
      args: () => ({ parType: of<Ew550Mode>('getProcessConfigsType') }),
      call: ({ parType }) => ext.getProcessConfigs(parType),
    }),
    action({
      method: 'setProcessConfigs',
      note: '设置指定工艺类型的完整配置',
      fields: [
        modeSelect('setProcessConfigsType', 'parType:'),
        json('setProcessConfigsJson', { label: 'configs (JSON):', rows: 8 }),
      ],
      args: () =>
        withJson('setProcessConfigsJson', (configs: ModeConfig) => ({
          parType: of<Ew550Mode>('setProcessConfigsType'),
          configs,
        })),
      call: ({ parType, configs }) => ext.setProcessConfigs(parType, configs),
    }),
    action({
      method: 'setSelect',
      note: '设置指定模式的收藏选中项',
      fields: [
        modeSelect('setSelectType'),
        number('setSelectValue', { label: 'select:', placeholder: '选中索引' }),
      ],
      args: () => ({ type: of<Ew550Mode>('setSelectType'), select: numberOf('setSelectValue') }),
      call: ({ type, select }) => ext.setSelect(type, select),
    }),
    action({
      method: 'setSelectAndConfig',
      note: '设置选中项和材料配置',
      fields: [
        modeSelect('setSelectAndConfigType'),
        number('setSelectAndConfigSelect', {
          label: 'select(11 表示新增材料（不下发 select）):',
          placeholder: '选中索引，11 表示新增材料（不下发 select）',
        }),
        json('setSelectAndConfigMaterial', { label: 'material (JSON):', rows: 6 }),
      ],
      // The number is handed on as typed, 11 included. Leaving `select` out for a new material is
      // up to `ext.setSelectAndConfig`.
      args: () =>
        withJson('setSelectAndConfigMaterial', (material: Material[]) => ({
          type: of<Ew550Mode>('setSelectAndConfigType'),
          select: numberOf('setSelectAndConfigSelect'),
          material,
        })),
      call: ({ type, select, material }) => ext.setSelectAndConfig(type, select, material),
    }),
    action({
      method: 'deleteMaterial',
      note: '删除指定模式的收藏材料',
      fields: [
        modeSelect('deleteMaterialType'),
        number('deleteMaterialId', { label: 'id:', placeholder: '材料索引' }),
      ],
      args: () => ({ type: of<Ew550Mode>('deleteMaterialType'), id: numberOf('deleteMaterialId') }),
      call: ({ type, id }) => ext.deleteMaterial(type, id),
    }),
    action({
      method: 'setAutoStart',
      note: '设置自动启动（vacuum 不支持）',
      fields: [
        select('autoStartType', { label: 'type:', options: options.AUTO_START_MODE_OPTIONS }),
        toggle('autoStartValue', 'autoStart:'),
      ],
      // This type and AUTO_START_MODE_OPTIONS both leave out vacuum and must change together, as
      // `of` would not notice a difference.
      args: () => ({
        type: of<Exclude<Ew550Mode, 'vacuum'>>('autoStartType'),
        autoStart: of<boolean>('autoStartValue'),
      }),
      call: ({ type, autoStart }) => ext.setAutoStart(type, autoStart),
    }),
    action({
      method: 'setFramePreHeatTime',
      note: '设置吸塑升华模式的预热时间（仅 vacuumsublimation 支持）',
      fields: [number('framePreHeatTime', { label: 'framePreHeatTime:', placeholder: '预热时间' })],
      args: () => ({ framePreHeatTime: numberOf('framePreHeatTime') }),
      call: ({ framePreHeatTime }) => ext.setFramePreHeatTime(framePreHeatTime),
    }),
  ];

  // Typed by hand because the first card only shows a state: it has no button and does not come
  // from `action`.
  const calibration: DebugAction[] = [
    {
      title: 'vacuumCalibrationInfo',
      note: '来自 NOTIFY /device/vacuum-distance-calibration 的最新一帧（含同帧去重）；会话终态后保留供「上次结果」展示，下一轮 startVacuumCalibration 才会被重置为 null。终态语义请订阅 EXT_VACUUM_CALIB_RESULT 事件。',
      // Reads the ref at each call, so the newest frame is shown, and a null gives the hint
      // instead.
      text() {
        const { value } = ext.vacuumCalibrationInfo;
        return value ? dump(value) : '(尚未发起会话或已重置)';
      },
    },
    action({
      method: 'startVacuumCalibration',
      title: 'startVacuumCalibration(mode)',
      note: '启动校准会话。auto 模式由设备自动 confirm；manual / auto+manual 需要后续调用 confirm。',
      fields: [select('vacuumCalibrationMode', { options: options.VACUUM_CALIB_MODE_OPTIONS })],
      args: () => ({ mode: of<VacuumCalibrationMode>('vacuumCalibrationMode') }),
      call: ({ mode }) => ext.startVacuumCalibration(mode),
    }),
    action({
      method: 'cancelVacuumCalibration',
      note: '取消当前会话；任何 state 都可调用',
      button: { type: 'warning', isStop: true },
      // `isStop` is for a button that must stay usable while an earlier press of it has no answer,
      // as a test of the page expects.
      call: () => ext.cancelVacuumCalibration(),
    }),
    action({
      method: 'confirmVacuumCalibration',
      note: '确认完成。仅 manual / auto+manual 模式下需要；auto 模式由设备自动 confirm',
      call: () => ext.confirmVacuumCalibration(),
    }),
    action({
      method: 'setVacuumCalibrationDistance',
      title: 'setVacuumCalibrationDistance(distance)',
      note: '手动设定距离，0~10 mm（Web 已做范围校验）',
      fields: [number('vacuumCalibrationDistance', { placeholder: '0 ~ 10' })],
      args() {
        // '5' gives { distance: 5 }, and 'abc' gives NaN and is refused. The range is not tested
        // here: '12' is handed on as 12.
        const distance = numberOf('vacuumCalibrationDistance');
        return Number.isFinite(distance) ? { distance } : 'distance 非数字';
      },
      call: ({ distance }) => ext.setVacuumCalibrationDistance(distance),
    }),
    action({
      method: 'autoSetVacuumCalibration',
      note: '触发自动归零步骤；仅 auto / auto+manual 模式下有意义',
      call: () => ext.autoSetVacuumCalibration(),
    }),
  ];

  /** The result of the last check. */
  const offer = shallowRef<FirmwareCheckResult | null>();
  // `offer` is undefined until the first check; undefined and null both keep the update button
  // disabled.
  const firmware = [
    action({
      method: 'checkFirmwareHasUpdate',
      badge: 'HTTP',
      note: '检查固件是否有更新',
      text: () => (offer.value ? dump(offer.value) : undefined),
      async call() {
        // Assigned only once the answer is there, so a check that fails leaves the earlier offer
        // in place. The return value is what the history gets to log.
        offer.value = await ext.checkFirmwareHasUpdate();
        return offer.value;
      },
    }),
    action({
      method: 'updateFirmware',
      note: '执行固件升级（需先检查更新）',
      text: () => (offer.value ? undefined : '请先执行 checkFirmwareHasUpdate'),
      button: { isDisabled: () => !offer.value },
      // The `!` relies on `isDisabled` above, which reads the same ref; without that guard, null
      // could reach `updateFirmware`.
      args: () => offer.value!,
      call: (update) => ext.updateFirmware(update),
    }),
  ];

  const other = [
    action({
      method: 'getDeviceLog',
      note: '获取设备日志（返回 URL）',
      call: () => ext.getDeviceLog(),
    }),
    action({
      method: 'clearDeviceData',
      note: '清除设备数据',
      button: { type: 'danger' },
      call: () => ext.clearDeviceData(),
    }),
  ];

  // The page test opens two of these groups by their titles, so a renamed title must be changed
  // there as well.
  return [
    { title: '设备信息 (ext)', actions: device },
    { title: '工艺配置 (ext)', actions: materials },
    { title: '吸塑距离校准 (ext)', actions: calibration },
    { title: '固件管理 (ext)', actions: firmware },
    { title: '其他 (ext)', actions: other },
  ];
}

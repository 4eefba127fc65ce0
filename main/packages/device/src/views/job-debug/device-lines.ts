/*
 * Turns a laser's reported state into label and text pairs in a fixed order. The helpers check
 * each value's type at run time, as a field may be missing or hold something unexpected. For most
 * settings such a value is shown as "-", while accessories, the Z reset and the focus result have
 * texts of their own.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';

const isNumber = (value: unknown) => typeof value === 'number';
const numberText = (value: unknown) => (isNumber(value) ? String(value) : '-');
/**
 * Compares strictly, so 1 doesn't count as `true`. A value that isn't listed gives "-", such as a
 * flame level of 1.
 */
const choice = (value: unknown, texts: readonly [unknown, string][]) =>
  texts.find(([known]) => known === value)?.[1] ?? '-';
const onOff = (value: unknown) =>
  choice(value, [
    [true, '开'],
    [false, '关'],
  ]);

interface AccessoryInfo {
  name?: unknown;
  connectedStatus?: string;
  cartridgeLifeList?: unknown;
}

/**
 * A status other than "success" is shown as it is, and an empty or missing one as not connected.
 * Without a usable name the key stands in, so an empty name with the status "fail" gives
 * "FAN_INFO_KEY（fail）".
 */
function accessoryText(info: LaserInfo, key: 'FAN_INFO_KEY' | 'PURIFIER_INFO_KEY'): string {
  const accessory: AccessoryInfo | null | undefined = info[key];
  if (typeof accessory !== 'object' || accessory === null) return '未识别';
  const { name, connectedStatus } = accessory;
  const status = connectedStatus === 'success' ? '已连接' : connectedStatus || '未连接';
  return `${typeof name === 'string' && name ? name : key}（${status}）`;
}

/**
 * Matched to `cartridgeLifeList` by position, so the order matters.
 */
const FILTERS = ['前置', '中效', '活性炭', '碳布', '高效'];

/**
 * The lives [80, null] give "前置:80% / 中效:-". A sixth entry has no name here and is labelled "#5".
 */
function filterText({ PURIFIER_INFO_KEY: purifier }: LaserInfo): string {
  const lives: unknown = purifier?.cartridgeLifeList;
  if (!Array.isArray(lives) || lives.length === 0) return '-';
  const percent = (life: unknown) => (isNumber(life) ? `${life}%` : '-');
  return lives.map((life, at) => `${FILTERS[at] ?? `#${at}`}:${percent(life)}`).join(' / ');
}

/**
 * The front value wins whenever it is a number, even 0; otherwise the single lamp's brightness is
 * shown and marked as such.
 */
function frontLightText({ fillLightBrightFront: front, fillLightBrightness: single }: LaserInfo): string {
  if (isNumber(front)) return String(front);
  return isNumber(single) ? `${single}（单灯）` : '-';
}

/**
 * A reset in progress hides an earlier failure. If neither flag is `true`, even because both are
 * missing, the axis is shown as idle.
 */
function zResetText({ zResetLoading, zResetFail }: LaserInfo): string {
  if (zResetLoading === true) return '复位中';
  return zResetFail === true ? '复位失败' : '空闲';
}

/** A laser's settings for the protocol page, by label. */
export function deviceLines(info: LaserInfo): [label: string, text: string][] {
  const { workingMode, flameLevelHLSelect, UsbKeyLockStatus } = info;
  return [
    ['前补光:', frontLightText(info)],
    ['后补光:', numberText(info.fillLightBrightBack)],
    ['补光灯(单灯):', numberText(info.fillLight)],
    ['开盖即停 :', onOff(info.gapCheck)],
    ['排烟时间 :', numberText(info.purifierTimeout)],
    ['蜂鸣器 :', onOff(info.beepEnable)],
    [
      '移动即停 :',
      choice(workingMode, [
        ['NORMAL', '开'],
        ['HANDLE', '关'],
      ]),
    ],
    ['红光预热 :', onOff(info.enablePreheat)],
    ['火焰报警 :', onOff(info.flameAlarm)],
    [
      '火焰灵敏度 :',
      choice(flameLevelHLSelect, [
        [0, '低(LOW)'],
        [2, '高(HIGH)'],
      ]),
    ],
    ['Z 轴复位 :', zResetText(info)],
    [
      'USB 钥匙锁 :',
      choice(UsbKeyLockStatus, [
        [true, '锁定(on)'],
        [false, '未锁定'],
      ]),
    ],
    ['风机 :', accessoryText(info, 'FAN_INFO_KEY')],
    ['净化器 :', accessoryText(info, 'PURIFIER_INFO_KEY')],
    ['滤芯寿命 :', filterText(info)],
    ['是否对焦成功 :', String(info.focusSuccess ?? '')],
  ];
}

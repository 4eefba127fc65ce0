/*
 * Turns the device info into pairs of label and text for display. Values are judged by their
 * runtime type, so a setting that hasn't been read gets its own mark and isn't mistaken for one
 * that is off.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';

const UNREAD = '-（读不到）';

/**
 * Deliberately strict: a 0 or a text isn't taken for a switch position.
 */
function flagText(value: unknown): string {
  if (typeof value !== 'boolean') return UNREAD;
  return value ? '开' : '关';
}

/**
 * Only NORMAL counts as on. Any other mode is off and stays visible in brackets, so HANDLE gives
 * "关（HANDLE）".
 */
function modeText(mode: unknown): string {
  if (typeof mode !== 'string' || !mode) return UNREAD;
  return `${mode === 'NORMAL' ? '开' : '关'}（${mode}）`;
}

/** The machine's last known settings, by label. */
export function sabloLines(info: LaserInfo, hasInfrared: boolean): [label: string, text: string][] {
  // Tested by type below, so a delay of 0 shows as "0s" and not as unread.
  const { purifierTimeout } = info;
  return [
    ['火焰报警 flameAlarm:', flagText(info.flameAlarm)],
    ['移动即停 workingMode:', modeText(info.workingMode)],
    ['工作提示音 beepEnable:', flagText(info.beepEnable)],
    ['红外预热 enablePreheat:', hasInfrared ? flagText(info.enablePreheat) : '不适用（单蓝光机型）'],
    ['开盖时停止 gapCheck:', flagText(info.gapCheck)],
    ['配件开盖 gapCheckWithKey:', flagText(info.gapCheckWithKey)],
    ['净化器延时 purifierTimeout:', typeof purifierTimeout === 'number' ? `${purifierTimeout}s` : UNREAD],
  ];
}

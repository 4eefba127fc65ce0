/*
 * Turns a failed start into a refusal that can be shown to the user. findStartRefusal takes the
 * reason word out of the failure and looks it up in a fixed table of codes, texts and icons;
 * parseRecord helps when the answer exists only as JSON text in the message. A reason that the
 * table doesn't have gives undefined, so the caller has to deal with such a failure itself.
 */
import { isRecord } from '@/common/records';
import type { CommonErrorEntry } from '@/ext-framework/core/checks/common-error';

export const KEY_NAME = '权限控制钥匙';

export interface StartRefusal extends CommonErrorEntry {
  icon: 'warning' | 'error';
  text: string;
}

/** Why a machine with a safety key does not start a job, by its own words. */
const refusals: Readonly<Record<string, StartRefusal>> = {
  BUTTON: {
    code: 'LR_MD_KEY_NOT_DETECTED',
    msg: 'md key not detected (BUTTON)',
    icon: 'warning',
    text: `未检测到${KEY_NAME}，请保持房间门开启时按下机身按键后重试！`,
  },
  LOCK: {
    code: 'LR_MD_DOOR_OPEN',
    msg: 'room door not closed (LOCK)',
    icon: 'warning',
    text: '房间门未关闭，请检查后重试！',
  },
  NOT_READY: {
    code: 'LR_MD_POWERING_ON',
    msg: 'laser power supply powering on (NOT_READY)',
    icon: 'error',
    text: '设备激光电源上电中，请等待20s后再执行操作。',
  },
  UNREADY: {
    code: 'LR_MD_LASER_WARMING',
    msg: 'laser warming up (UNREADY)',
    icon: 'error',
    text: '激光器正在预热，请静置一会再开始加工。',
  },
};

/** The machine's answer stands in the failure itself, or as text in its message. */
export function findStartRefusal(error: unknown): StartRefusal | undefined {
  const { data, message } = (error ?? {}) as { data?: unknown; message?: unknown };
  // The message is parsed only if `data` is null or undefined. A message of
  // {"data":{"info":"LOCK"}} leads to the entry LOCK.
  const answer = data ?? (typeof message === 'string' ? parseRecord(message)?.data : undefined);
  const reason = isRecord(answer) ? String(answer.info) : '';
  // A plain lookup would also find inherited members, for example for the reason "toString".
  return Object.hasOwn(refusals, reason) ? refusals[reason] : undefined;
}

export function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

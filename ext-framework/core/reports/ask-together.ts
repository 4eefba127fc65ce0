import { pickFields } from '@/common/plain-data';
import type { DeviceInfo } from '../../contract/device-info';
import type { ExtEventArgs } from '../../contract/ext-events';
import type { DeviceExtBase } from '../base/device-ext-base';

type AskedExt = Pick<DeviceExtBase, 'device' | 'off' | 'on' | 'updateDeviceInfo'>;

let lastQuestion = 0;
/**
 * The question whose answer is being stored right now. Infinite for reports of the machine, which are newer than every
 * question.
 */
let answeredQuestion = Number.POSITIVE_INFINITY;

interface Heard<T> {
  answer: T;
  question: number;
  /** Replaces fields of the answer that were reported meanwhile. */
  renew<F extends object>(fields: F): F;
}

/**
 * For several questions whose answers count together. Whatever the machine reports before the last answer, such as an opened
 * lid, is newer than the first answers.
 */
export async function hearWhileAsking<T>(
  ext: Pick<AskedExt, 'off' | 'on'>,
  ask: () => Promise<T>,
): Promise<Heard<T>> {
  const news: DeviceInfo = {};
  const question = ++lastQuestion;
  const listen = (...[, told]: ExtEventArgs['UPDATE_DEVICE_INFO']) => {
    // Late answers to older questions don't count as news.
    if (answeredQuestion >= question) Object.assign(news, told);
  };
  ext.on('UPDATE_DEVICE_INFO', listen);
  try {
    const answer = await ask();
    return { answer, question, renew: (fields) => ({ ...fields, ...pickFields(news, Object.keys(fields)) }) };
  } finally {
    ext.off('UPDATE_DEVICE_INFO', listen);
  }
}

function takeAnswer(ext: Pick<AskedExt, 'updateDeviceInfo'>, info: object, question: number): void {
  answeredQuestion = question;
  try {
    ext.updateDeviceInfo(info);
  } finally {
    answeredQuestion = Number.POSITIVE_INFINITY;
  }
}

/**
 * Stores fields that must not replace the answers to running questions: after a failed question, or for a report about only
 * a part of the field.
 */
export function updateMeanwhile(ext: Pick<AskedExt, 'updateDeviceInfo'>, fields: object): void {
  takeAnswer(ext, fields, 0);
}

/** Stores the machine's answer, except for fields that were reported meanwhile. */
export async function askTogether<T extends object>(ext: AskedExt, ask: () => Promise<T>): Promise<T> {
  const { device } = ext;
  const { answer, question, renew } = await hearWhileAsking(ext, ask);
  const info = renew(answer);
  // An answer that arrives after its connection has ended must not count as the state of the next one.
  if (ext.device !== device) return info;
  takeAnswer(ext, info, question);
  return info;
}

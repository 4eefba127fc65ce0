import { pickFields } from '@/common/plain-data';
import type { DeviceInfo } from '../../contract/device-info';
import type { ExtEventArgs } from '../../contract/ext-events';
import type { DeviceExtBase } from '../base/device-ext-base';

type AskedExt = Pick<DeviceExtBase, 'device' | 'off' | 'on' | 'updateDeviceInfo'>;

let lastQuestion = 0;
/** That whose answer is being taken right now. What the machine reports is newer than every question. */
let answeredQuestion = Number.POSITIVE_INFINITY;

interface Heard<T> {
  answer: T;
  question: number;
  /** Brings fields of the answer up to date. */
  renew<F extends object>(fields: F): F;
}

/**
 * For several questions whose answers count together: what is told of the machine until the last one has come, such as
 * an opened lid, is newer than the first.
 */
export async function hearWhileAsking<T>(
  ext: Pick<AskedExt, 'off' | 'on'>,
  ask: () => Promise<T>,
): Promise<Heard<T>> {
  const news: DeviceInfo = {};
  const question = ++lastQuestion;
  const listen = (...[, told]: ExtEventArgs['UPDATE_DEVICE_INFO']) => {
    // The late answer to an older question is no news.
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

/** For what is no news to who asks at this moment: a failed question, or a report of a part of the field. */
export function updateMeanwhile(ext: Pick<AskedExt, 'updateDeviceInfo'>, fields: object): void {
  takeAnswer(ext, fields, 0);
}

/** Keeps what the machine answers, as far as it is still true. */
export async function askTogether<T extends object>(ext: AskedExt, ask: () => Promise<T>): Promise<T> {
  const { device } = ext;
  const { answer, question, renew } = await hearWhileAsking(ext, ask);
  const info = renew(answer);
  // What a connection answers after its end would pass for the state of the next one.
  if (ext.device !== device) return info;
  takeAnswer(ext, info, question);
  return info;
}

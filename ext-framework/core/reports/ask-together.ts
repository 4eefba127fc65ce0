import { pickFields } from '@/common/plain-data';
import type { DeviceInfo } from '../../contract/device-info';
import type { ExtEventArgs } from '../../contract/ext-events';
import type { DeviceExtBase } from '../base/device-ext-base';

type AskedExt = Pick<DeviceExtBase, 'device' | 'off' | 'on' | 'updateDeviceInfo'>;

let questions = 0;
/** The number of the question whose answer is being taken right now. */
let answered = Number.POSITIVE_INFINITY;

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
  const question = ++questions;
  const listen = (...[, told]: ExtEventArgs['UPDATE_DEVICE_INFO']) => {
    // The late answer to an older question is no news.
    if (answered >= question) Object.assign(news, told);
  };
  ext.on('UPDATE_DEVICE_INFO', listen);
  try {
    const answer = await ask();
    return { answer, question, renew: (fields) => ({ ...fields, ...pickFields(news, Object.keys(fields)) }) };
  } finally {
    ext.off('UPDATE_DEVICE_INFO', listen);
  }
}

/** Keeps what the machine answers, as far as it is still true. */
export async function askTogether(ext: AskedExt, ask: () => Promise<object>): Promise<void> {
  const { device } = ext;
  const { answer, question, renew } = await hearWhileAsking(ext, ask);
  // What a connection answers after its end would pass for the state of the next one.
  if (ext.device !== device) return;
  answered = question;
  try {
    ext.updateDeviceInfo(renew(answer));
  } finally {
    answered = Number.POSITIVE_INFINITY;
  }
}

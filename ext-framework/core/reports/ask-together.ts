import { pickFields } from '@/common/plain-data';
import type { DeviceInfo } from '../../contract/device-info';
import type { ExtEventArgs } from '../../contract/ext-events';
import type { DeviceExtBase } from '../base/device-ext-base';

type AskedExt = Pick<DeviceExtBase, 'device' | 'off' | 'on' | 'updateDeviceInfo'>;

interface Heard<T> {
  answer: T;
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
  const listen = (...[, told]: ExtEventArgs['UPDATE_DEVICE_INFO']) => {
    Object.assign(news, told);
  };
  ext.on('UPDATE_DEVICE_INFO', listen);
  try {
    const answer = await ask();
    return { answer, renew: (fields) => ({ ...fields, ...pickFields(news, Object.keys(fields)) }) };
  } finally {
    ext.off('UPDATE_DEVICE_INFO', listen);
  }
}

/** Keeps what the machine answers, as far as it is still true. */
export async function askTogether(ext: AskedExt, ask: () => Promise<object>): Promise<void> {
  const { device } = ext;
  const { answer, renew } = await hearWhileAsking(ext, ask);
  // What a connection answers after its end would pass for the state of the next one.
  if (ext.device === device) ext.updateDeviceInfo(renew(answer));
}

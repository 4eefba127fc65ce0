import { hasPassed } from '@/common/timing';
import type { DeviceExtBase } from '../base/device-ext-base';

/** A machine may go on in spite of its stop. */
export const NOT_STOPPED = 'device.common.not_stopped';

/** For what the user has to know wherever he is: the native screens lie over what the page shows. */
export function warnOnAllScreens(ext: DeviceExtBase, key: string): void {
  ext.message.error(key);
  showNativeWarning(ext, key);
}

/** For what the user has to read on another page, in ms. */
export const LONG_ENOUGH = 20_000;
const AT_ONCE_MS = 10_000;
const toldAt = new WeakMap<DeviceExtBase, number>();

/** A calibration, its page and the frame find it out one after the other: the user hears it once. */
export function warnNotStopped(ext: DeviceExtBase): void {
  if (!hasPassed(AT_ONCE_MS, toldAt.get(ext) ?? 0)) return;
  toldAt.set(ext, Date.now());
  const options = { duration: LONG_ENOUGH };
  ext.showMessage({ key: NOT_STOPPED, contentI18nKey: NOT_STOPPED, type: 'error', options });
  showNativeWarning(ext, NOT_STOPPED);
}

/** Shows a text over the native screens. Beside another current device it says whose it is. */
export function showNativeWarning(ext: DeviceExtBase, key: string, args?: Record<string, unknown>): void {
  const { appContext, instanceId, deviceInfo } = ext;
  const isOther = appContext.instanceId && appContext.instanceId !== instanceId;
  const text = ext.formatMsg(key, args);
  ext.emitExtMsg('ext:native:toast', {
    text: isOther ? `${deviceInfo.name ?? ''}: ${text}` : text,
    type: 'warning',
  });
}

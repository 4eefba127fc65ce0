import { escapeHtml } from '@/common/escape-html';
import { hasPassed } from '@/common/timing';
import type { DeviceExtBase } from '../base/device-ext-base';
import type { ExtMessageBase } from '../base/ext-message-base';
import { isOtherCurrent } from '../state/current-machine';

/** A machine may go on in spite of its stop. */
export const NOT_STOPPED = 'device.common.not_stopped';

/** For what the user has to read on another page, in ms. */
export const LONG_ENOUGH = 20_000;

/** For what the user has to know wherever he is: the native screens lie over what the page shows. */
export function warnOnAllScreens(ext: DeviceExtBase, key: string): void {
  const options = { duration: LONG_ENOUGH };
  ext.showMessage({ key, contentI18nKey: pageTextOf(ext, key), type: 'error', options });
  showNativeWarning(ext, key);
}

const AT_ONCE_MS = 10_000;
const toldAt = new WeakMap<DeviceExtBase, number>();

/** A calibration, its page and the frame find it out one after the other: the user hears it once. */
export function warnNotStopped(ext: DeviceExtBase): void {
  if (!hasPassed(AT_ONCE_MS, toldAt.get(ext) ?? 0)) return;
  toldAt.set(ext, Date.now());
  warnOnAllScreens(ext, NOT_STOPPED);
}

/** Beside another current device, whose button the user may press, a warning says whose it is. */
function otherNameOf(ext: ExtMessageBase): string | undefined {
  return isOtherCurrent(ext) ? ext.shownName : undefined;
}

/** For the page's messages, which take markup. While the page is covered they wait, and the user may choose another device. */
export function pageTextOf(ext: ExtMessageBase, key: string): string {
  const name = globalThis.document?.hidden ? ext.shownName : otherNameOf(ext);
  return name ? `${escapeHtml(name)}: ${ext.formatMsg(key)}` : key;
}

/** Shows a text over the native screens. */
export function showNativeWarning(ext: DeviceExtBase, key: string, args?: Record<string, unknown>): void {
  tellNative(ext, ext.formatMsg(key, args));
}

/** The same for what has the user put something into the machine, which may work by then. */
export function showReachInWarning(ext: DeviceExtBase, key: string, args?: Record<string, unknown>): void {
  const working = ext.isMoving ? `${ext.formatMsg('device.task.working')} ` : '';
  tellNative(ext, working + ext.formatMsg(key, args));
}

function tellNative(ext: DeviceExtBase, text: string): void {
  const name = otherNameOf(ext);
  ext.emitExtMsg('ext:native:toast', {
    text: name ? `${name}: ${text}` : text,
    type: 'warning',
  });
}

import { escapeHtml, escapeTexts } from '@/common/escape-html';
import { hasPassed } from '@/common/timing';
import type { DeviceExtBase } from '../base/device-ext-base';
import type { ExtMessageBase } from '../base/ext-message-base';
import { isOtherCurrent } from '../state/current-machine';

type Speaker = Pick<ExtMessageBase, 'appContext' | 'emitExtMsg' | 'formatMsg' | 'instanceId' | 'shownName'>;

/** The message that a machine may go on in spite of its stop. */
export const NOT_STOPPED = 'device.common.not_stopped';

/** The duration of messages that the user has to read on another page, in ms. */
export const LONG_ENOUGH = 20_000;

/** The native screens cover the page, so they get the text, too. */
function tellOnAllScreens(ext: DeviceExtBase, key: string, type: string, options?: object): void {
  ext.showMessage({ key, contentI18nKey: pageTextOf(ext, key), type, options });
  showNativeWarning(ext, key);
}

/** For warnings that the user must see wherever he is. */
export function warnOnAllScreens(ext: DeviceExtBase, key: string, type: 'error' | 'warning' = 'error'): void {
  tellOnAllScreens(ext, key, type, { duration: LONG_ENOUGH });
}

/** Makes the handler of a check that the native screens have no text for. */
export const refusalOnAllScreens =
  (key: string) =>
  (ext: DeviceExtBase): string => {
    tellOnAllScreens(ext, key, 'info');
    return ext.formatMsg(key);
  };

const AT_ONCE_MS = 10_000;
const toldAt = new WeakMap<DeviceExtBase, number>();

/** A calibration, its page and the frame may notice it one after the other, but the user should be told only once. */
export function warnNotStopped(ext: DeviceExtBase): void {
  if (!hasPassed(AT_ONCE_MS, toldAt.get(ext) ?? 0)) return;
  toldAt.set(ext, Date.now());
  warnOnAllScreens(ext, NOT_STOPPED);
}

/**
 * When another device is the current one, a warning names its device. Otherwise the user might press the wrong machine's
 * button.
 */
function otherNameOf(ext: Speaker): string | undefined {
  return isOtherCurrent(ext) ? ext.shownName : undefined;
}

/**
 * The text for messages of the page, which may contain markup. While the page is covered, messages wait, and the user may
 * choose another device meanwhile. So they name their device then.
 */
export function pageTextOf(ext: ExtMessageBase, key: string, args: Record<string, unknown> = {}): string {
  const name = globalThis.document?.hidden ? ext.shownName : otherNameOf(ext);
  return name ? `${escapeHtml(name)}: ${ext.formatMsg(key, escapeTexts(args))}` : key;
}

/** Shows a text over the native screens. */
export function showNativeWarning(ext: Speaker, key: string, args?: Record<string, unknown>): void {
  tellNative(ext, ext.formatMsg(key, args));
}

/** The same for texts that ask the user to put something into the machine. Warns him if the machine is moving by then. */
export function showReachInWarning(ext: DeviceExtBase, key: string, args?: Record<string, unknown>): void {
  const working = ext.isMoving ? `${ext.formatMsg('device.task.working')} ` : '';
  tellNative(ext, working + ext.formatMsg(key, args));
}

function tellNative(ext: Speaker, text: string): void {
  const name = otherNameOf(ext);
  ext.emitExtMsg('ext:native:toast', {
    text: name ? `${name}: ${text}` : text,
    type: 'warning',
  });
}

import type { DeviceExtBase } from '../base/device-ext-base';

/** A machine may go on in spite of its stop. */
export const NOT_STOPPED = 'device.common.not_stopped';

/** For what the user has to know wherever he is: the native screens lie over what the page shows. */
export function warnOnAllScreens(ext: DeviceExtBase, key: string): void {
  ext.message.error(key);
  showNativeWarning(ext, key);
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

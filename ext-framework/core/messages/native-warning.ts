import type { DeviceExtBase } from '../base/device-ext-base';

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

import type { Component } from 'vue';
import type { EventEmitter } from '@/common/events';
import type { Ext } from '@/ext-framework/contract/ext';
import { deviceManager, onlineDeviceManager } from '../../app';

/** An extension that brings a settings page, on which the user can ask to unbind the machine. */
type ExtWithSettings = EventEmitter<{ unbindDevice: [] }> & {
  readonly commonApp?: { readonly DeviceDetail?: Component };
  readonly firmware?: { readonly isUpdatingFirmware?: boolean };
};

const withSettings = (ext: Ext | undefined) => ext as unknown as ExtWithSettings | undefined;

/**
 * The machine of a row of the list. While its page opens, the native screens may make another one the current one;
 * without an id that is the one meant.
 */
export function machineOf(deviceId: unknown): Ext | undefined {
  if (!deviceId) return deviceManager.ext.value;
  return deviceManager.sessionRegistry.find(`-${deviceId}`);
}

/** The settings page of a machine. */
export function detailOf(ext: Ext | undefined): Component | undefined {
  return withSettings(ext)?.commonApp?.DeviceDetail;
}

export function isUpdating(ext: Ext | undefined): boolean {
  return withSettings(ext)?.firmware?.isUpdatingFirmware === true;
}

/** Under which id the account knows a machine. The row of one that hangs on the cable has its address for an id. */
export function accountIdOf(ext: Ext | undefined): string | undefined {
  const { snCode, id } = ext?.deviceInfo ?? {};
  const bound = onlineDeviceManager.wifiDeviceList.find(({ sn, isBind }) => isBind && sn && sn === snCode);
  return bound?.id ?? id;
}

/** Returns the function that ends the subscription. */
export function onUnbindRequest(ext: Ext | undefined, listener: () => void): () => void {
  withSettings(ext)?.on('unbindDevice', listener);
  return () => withSettings(ext)?.off('unbindDevice', listener);
}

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
 * The machine of a row in the list, or the current one without an id. The id is needed because the native screens may change
 * the current machine while the page opens.
 */
export function machineOf(deviceId: unknown): Ext | undefined {
  if (!deviceId) return deviceManager.ext.value;
  return deviceManager.sessionRegistry.find(`-${deviceId}`);
}

/** The settings page of a machine. */
export function detailOf(ext: Ext | undefined): Component | undefined {
  return withSettings(ext)?.commonApp?.DeviceDetail;
}

/** Whether this phone updates the machine. Its `isUpdating` also counts updates by other phones. */
export function isUpdatedHere(ext: Ext | undefined): boolean {
  return withSettings(ext)?.firmware?.isUpdatingFirmware === true;
}

/** The id of a machine in the account. The row of a machine that is connected by cable has its address as id. */
export function accountIdOf(ext: Ext | undefined): string | undefined {
  const { snCode, id } = ext?.deviceInfo ?? {};
  const bound = onlineDeviceManager.wifiDeviceList.find(({ sn, isBind }) => isBind && sn && sn === snCode);
  return bound?.id ?? id;
}

/** Returns a function that removes the listener. */
export function onUnbindRequest(ext: Ext | undefined, listener: () => void): () => void {
  withSettings(ext)?.on('unbindDevice', listener);
  return () => withSettings(ext)?.off('unbindDevice', listener);
}

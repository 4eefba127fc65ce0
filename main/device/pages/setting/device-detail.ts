import type { Component } from 'vue';
import type { EventEmitter } from '@/common/events';
import type { Ext } from '@/ext-framework/contract/ext';
import { deviceManager } from '../../app';

/** An extension that brings a settings page, on which the user can ask to unbind the machine. */
type ExtWithSettings = EventEmitter<{ unbindDevice: [] }> & {
  readonly commonApp?: { readonly DeviceDetail?: Component };
};

const withSettings = (ext: Ext | undefined) => ext as unknown as ExtWithSettings | undefined;

/** The settings page of the current machine. */
export function currentDetail(): Component | undefined {
  return withSettings(deviceManager.ext.value)?.commonApp?.DeviceDetail;
}

/** Returns the function that ends the subscription. */
export function onUnbindRequest(ext: Ext | undefined, listener: () => void): () => void {
  withSettings(ext)?.on('unbindDevice', listener);
  return () => withSettings(ext)?.off('unbindDevice', listener);
}

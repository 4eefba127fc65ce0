import type { Component } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';

/** The settings page that an extension brings for its machine. */
export function deviceDetailOf(ext: Ext | undefined): Component | undefined {
  return ext?.commonApp?.DeviceDetail;
}

/** Returns the function that ends the subscription. */
export function onUnbindRequest(ext: Ext | undefined, listener: () => void): () => void {
  ext?.on('unbindDevice', listener);
  return () => ext?.off('unbindDevice', listener);
}

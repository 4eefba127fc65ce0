/*
 * Writes accessory messages to the machine's log, each led by a tag: "scan" becomes [ACC][scan],
 * followed by the values unchanged.
 */
import type { DeviceExtBase } from '../core/base/device-ext-base';

export const accessoryLogTag = (tag: string) => `[ACC][${tag}]`;

export function accLog(ext: Pick<DeviceExtBase, 'logInfo'>, tag: string, ...values: unknown[]): void {
  ext.logInfo(accessoryLogTag(tag), ...values);
}

export function accLogError(ext: Pick<DeviceExtBase, 'logError'>, tag: string, ...values: unknown[]): void {
  ext.logError(accessoryLogTag(tag), ...values);
}

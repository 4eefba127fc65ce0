import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { AccessoryFirmwareId } from '../../firmware/accessory-firmware';
import { dongleRoute } from '../command/frame';
import { purifierOf } from '../purifier/purifier-record';

/** The answer of a machine's accessory platform. */
export type PlatformAccessories = Record<string, { dev_id?: unknown; status?: unknown }>;

export function platformAccessoryOnline(list: PlatformAccessories | undefined, id: number): boolean {
  return Object.values(list ?? {}).some(({ dev_id, status }) => Number(dev_id) === id && Boolean(status));
}

export const isDongleOnline = (list: PlatformAccessories | undefined) =>
  platformAccessoryOnline(list, dongleRoute[0]!);

/** Only for the purifier it is known whether it is there. */
export function accessoryPresentInDeviceInfo(
  ext: Pick<DeviceExtBase, 'deviceInfo'>,
  contentId: string,
): boolean | undefined {
  if (contentId !== AccessoryFirmwareId.BigPurifier) return undefined;
  // A purifier that is gone may leave a record with empty values.
  const { id, purifierVersion } = purifierOf(ext) ?? {};
  return Boolean(id || purifierVersion);
}

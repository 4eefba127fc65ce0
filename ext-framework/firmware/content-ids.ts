import type { ContentId } from '../contract/definition';
import type { AppType } from '../contract/platform';
import { AccessoryFirmwareId } from './accessory-firmware';

/** The `domain` parameter of a firmware query. */
export const appServiceIds: Readonly<Record<AppType, string>> = {
  vyx: 'qrt_service',
  kws: 'orvel_mobile',
};

/** The ids of a package for each host application. */
export function contentIdPair(base: string): Exclude<ContentId, string> {
  return { vyx: `vyx-${base}`, kws: `kws-${base}` };
}

const accessoryIds: readonly string[] = Object.values(AccessoryFirmwareId);

export const isAccessoryFirmware = (id: string) => accessoryIds.includes(id);

/** Accessory packages are known by their "vyx-" ids, but are asked for by those of the host application. */
export function prefixContentIdForApp(id: string, appType: AppType): string {
  return isAccessoryFirmware(id) ? id.replace(/^vyx-/, `${appType}-`) : id;
}

/** The reverse of `prefixContentIdForApp`. Ids of other packages stay as they are. */
export function normalizeContentId(id: string): string {
  const known = id.replace(/^kws-/, 'vyx-');
  return isAccessoryFirmware(known) ? known : id;
}

import type { Ext } from '@/ext-framework/contract/ext';

/** The commands that start and stop a device's accessories with its job; undefined for models without any. */
export async function accessoriesGcodeOf(ext?: Ext): Promise<unknown> {
  return (await ext?.getProcessAccessoriesGcode?.()) ?? ext?.getAccessoriesGcode?.();
}

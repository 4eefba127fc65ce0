import type { Ext } from '@/ext-framework/contract/ext';

/** What starts and stops the accessories of a device with its job; nothing for models without. */
export async function accessoriesGcodeOf(ext?: Ext): Promise<unknown> {
  return (await ext?.getProcessAccessoriesGcode?.()) ?? ext?.getAccessoriesGcode?.();
}

import { shallowReactive, shallowRef } from 'vue';
import { isSameData } from '@/common/plain-data';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceItem } from './device-item';

/** Finds the info of the extension that drives a machine, by the machine's address and id. */
export type FindConnectedInfo = (key: string) => DeviceInfo | undefined;

/**
 * A row of the list. It stays the same object while the machine is listed. Connectors hold it, so what they learn shows in
 * the list. What a connected extension knows is read from it each time.
 */
export function createRow(item: DeviceItem, findConnectedInfo: FindConnectedInfo): DeviceItem {
  const listedName = shallowRef(item.deviceName);
  const infoOf = ({ ip, id }: Pick<DeviceItem, 'ip' | 'id'>) => findConnectedInfo(`${ip}-${id}`);
  const row: DeviceItem = {
    ...item,
    get deviceName() {
      return infoOf(this)?.name || listedName.value;
    },
    set deviceName(name) {
      listedName.value = name;
    },
    get isConnected() {
      return infoOf(this) !== undefined;
    },
    get isInProcessing() {
      return infoOf(this)?.isInProcessing === true;
    },
  };
  return shallowReactive(row);
}

/** Takes the address that the cloud lists, unless the machine itself has told its connector a newer one. */
export function followAddress(row: DeviceItem, { domain, ip }: DeviceItem): void {
  if (domain !== row.domain) Object.assign(row, { domain, ip });
}

/** Updates a row with the cloud's newer record of the machine, except for the address. */
export function updateRow(row: DeviceItem, { ip, domain, ...item }: DeviceItem): void {
  for (const [name, value] of Object.entries(item)) {
    // The cloud's reports are new objects each time. Only real changes are written, as each write notifies the watchers.
    if (typeof value !== 'object' || !isSameData(row[name], value)) row[name] = value;
  }
}

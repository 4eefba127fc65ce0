import { shallowReactive, shallowRef } from 'vue';
import { isSameData } from '@/common/plain-data';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceItem } from './device-item';

/** Finds the info of the extension that drives a machine, by the machine's address and id. */
export type FindConnectedInfo = (key: string) => DeviceInfo | undefined;

/**
 * A row of the list. It stays the same object for as long as the machine is listed, and connectors hold it:
 * what they learn shows in the list. What a connected extension tells is read from it at every look.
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

/** Brings a row up to date with the cloud's newer record of the machine, but for its address. */
export function updateRow(row: DeviceItem, { ip, domain, ...item }: DeviceItem): void {
  for (const [name, value] of Object.entries(item)) {
    // The cloud's reports come as new records each time: whoever follows the row hears of news alone.
    if (typeof value !== 'object' || !isSameData(row[name], value)) row[name] = value;
  }
}

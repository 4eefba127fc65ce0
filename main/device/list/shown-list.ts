/*
 * Combines a replaceable filter with a device list read through a function, and derives the
 * devices that match.
 */
import { computed, shallowRef } from 'vue';
import { type DeviceFilter, isValidDevice } from './device-filter';
import type { DeviceItem } from './device-item';

/** What one place on the screen shows of the known machines. */
export class ShownList {
  readonly filter = shallowRef<DeviceFilter>();

  constructor(
    private readonly getDevices: () => readonly DeviceItem[],
    filter?: DeviceFilter,
  ) {
    this.filter.value = filter;
  }

  /**
   * Without a filter the result is an empty list, not the full one.
   */
  readonly devices = computed(() => {
    const { value: filter } = this.filter;
    return filter ? this.getDevices().filter((device) => isValidDevice(device, filter)) : [];
  });
}

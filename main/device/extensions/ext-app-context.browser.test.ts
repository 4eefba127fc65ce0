/*
 * Checks that a machine's text gains its serial number when another of the same name is known,
 * even if the search under way hasn't found it.
 */
import { expect, test, vi } from 'vitest';
import { deviceManager, onlineDeviceManager } from '../app';
import type { DeviceItem } from '../list/device-item';
import { ExtAppContext } from './ext-app-context';

test('a text also tells a machine apart from one that the last search has left out', () => {
  const machines = ['A', 'B'].map((sn) => ({ id: sn, sn, deviceName: 'Tarvo' }) as DeviceItem);
  vi.spyOn(onlineDeviceManager, 'wifiDeviceList', 'get').mockReturnValue(machines);
  // The search is stopped at once, without waiting for any result.
  void onlineDeviceManager.scanDevice({ filterOnline: true });
  onlineDeviceManager.stopScanDevice();
  const context = new ExtAppContext({ version: '', deviceManager, onlineDeviceManager });
  expect(context.tellApart({ name: 'Tarvo', snCode: 'A' })).toBe('Tarvo (A)');
});

import { expect, test, vi } from 'vitest';
import { BleConfigWifiViewModel } from '../../device/provisioning/ble-config-wifi-view-model';
import { KwsConfigWifi } from './kws-config-wifi';

test('of two machines that are removed at once the one goes that the cloud has let go', async () => {
  const http = {
    send: async ({ data }: { data: { deviceId: string } }) => ({
      data: data.deviceId === 'A' ? { code: 0 } : { code: 500 },
    }),
  };
  const services = { cloud: { http, getToken: () => 'token', getHost: () => 'host' } };
  const removed: string[] = [];
  const listed = new Set(['A', 'B']);
  const service = new KwsConfigWifi({
    createViewModel: () => new BleConfigWifiViewModel(services as never, true),
    notices: {} as never,
    findDevice: (id) => (listed.has(id) ? ({ id } as never) : undefined),
    readDevices: async () => undefined,
    removeDevice: ({ id }) => removed.push(id),
  });
  for (const id of ['A', 'B']) service.unBindDevice(id);
  // The list is read anew ahead of the answer.
  listed.delete('A');
  await vi.waitFor(() => expect(removed).not.toEqual([]));
  expect(removed).toEqual(['A']);
});

test('what a machine is at is not guessed while the cloud does not tell', async () => {
  const service = new KwsConfigWifi({ readDevices: async () => undefined } as never);
  await expect(service.isAtWork('A')).rejects.toThrow('does not tell');
});

/*
 * Tests the LAN search with a fake native discovery, whose answers are emitted by hand, and a
 * probe that looks addresses up in a map. Time is fake, so a search only moves on when a test
 * advances the clock. Each test gets a new sweep, with the phone at 10.0.0.5.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { EventEmitter } from '@/common/events';
import type { ExtConfig } from '@/ext-framework/contract/ext-config';
import { type DeviceReport, LanSweep } from './lan-sweep';
import { listNeighbours } from './subnet';
import { WifiDeviceScanner } from './wifi-device-scanner';

class Discovery extends EventEmitter {
  list = vi.fn(async () => {});
  listMulticast = vi.fn(async () => {});
  ip = vi.fn(async () => '10.0.0.5');
  dispose = vi.fn();
}

let discovery: Discovery;
let probed: string[];
let machines: Map<string, DeviceReport>;
let sweep: LanSweep;

beforeEach(() => {
  vi.useFakeTimers();
  discovery = new Discovery();
  probed = [];
  machines = new Map();
  const probe = async (address: string) => {
    probed.push(address);
    // Keeps each probe in its queue slot for a while, so that the limit on simultaneous tasks
    // shows.
    await new Promise((resolve) => setTimeout(resolve, 100));
    return machines.get(address);
  };
  sweep = new LanSweep({ discovery, probe });
});

afterEach(() => {
  vi.useRealTimers();
});

const addresses = (devices: { ip: string }[]) => devices.map(({ ip }) => ip);

it('begins the walk in the upper part of the network', () => {
  const order = listNeighbours(['192.168.1.5'], new Set());
  expect(order).toHaveLength(253);
  // The order is 101 to 254, then 1 to 100 without the phone's own 5. That gap is why index 154 is
  // host 1 but index 158 is host 6.
  expect([order[0], order[153], order[154], order[158], order[252]]).toEqual(
    [101, 254, 1, 6, 100].map((host) => `192.168.1.${host}`),
  );
});

it('finds machines by their answers and by asking, each once', async () => {
  machines.set('10.0.0.7', { ip: '10.0.0.7', version: '40.52.018.00.ht0' });
  machines.set('10.0.1.9', { ip: '10.0.1.9', version: '40.53.008.00.ht0' });
  discovery.list.mockImplementationOnce(async () => {
    discovery.emit('receiver', { ip: '10.0.0.8', name: 'Laser', version: '40.51.020.00', snCode: 'S' });
    discovery.emit('receiver', { ip: '10.0.0.8', version: '40.51.020.00' });
    // This machine is outside the phone's subnet and doesn't give its version, so only its answer
    // can lead to a probe. The repeated answer must not cause a second one.
    discovery.emit('receiver', { ip: '10.0.1.9', type: 'UDP' });
    discovery.emit('receiver', { ip: '10.0.1.9', type: 'UDP' });
    // Belongs to the excluded USB addresses, so it must not appear in the result.
    discovery.emit('receiver', { ip: '172.25.3.1', version: '40.51.020.00' });
  });
  const search = sweep.sweepSubnet();
  await vi.runAllTimersAsync();
  const found = await search;
  expect(addresses(found).sort()).toEqual(['10.0.0.7', '10.0.0.8', '10.0.1.9']);
  expect(found[0]).toEqual({
    ip: '10.0.0.8',
    name: 'Laser',
    version: '40.51.020.00',
    sn: 'S',
    product: 'LR310',
  });
  expect(new Set(probed).size).toBe(probed.length);
  // It had answered before the walk began, so the walk leaves it out.
  expect(probed).not.toContain('10.0.0.8');
  expect(discovery.listenerCount('receiver')).toBe(0);
});

it('ends the search before it, which then leaves the new one alone', async () => {
  const first = sweep.sweepSubnet();
  await vi.advanceTimersByTimeAsync(10);
  // Of the 50 slots, one is held by the repeated UDP calls, which leaves 49 for probes.
  expect(probed).toHaveLength(49);
  const second = sweep.discoverMulticast();
  discovery.emit('receiver', { ip: '10.0.0.8', deviceName: 'Laser', version: '40.51.020.00', deviceSn: 'S' });
  await expect(first).resolves.toEqual([]);
  // Each start disposes the discovery once. The stopped search must not do so again when it ends,
  // as that would silence its successor.
  expect(discovery.dispose).toHaveBeenCalledTimes(2);
  await vi.runAllTimersAsync();
  await expect(second).resolves.toMatchObject([{ ip: '10.0.0.8', name: 'Laser', sn: 'S' }]);
  expect(probed).toHaveLength(49);
});

// The rejected address lookup ends the search with an empty list, and the listener is still
// removed.
it('finds nothing when the phone does not know its network', async () => {
  discovery.ip.mockRejectedValue(new Error('no Wi-Fi'));
  await expect(sweep.sweepSubnet()).resolves.toEqual([]);
  expect(discovery.listenerCount('receiver')).toBe(0);
});

it('joins a machine with the registry entry of its model', () => {
  const config = { extId: 'SabloMax', name: 'Sablo Max line', tagName: 'Sablo Max' } as ExtConfig;
  const scanner = new WifiDeviceScanner(sweep, () => [config]);
  const found = { ip: '10.0.0.8', name: 'Laser', version: '40.52', sn: 'S' };
  const item = { id: '10.0.0.8', connectIdentity: '10.0.0.8', ...found };
  expect(scanner.buildWifiItem({ ...found, product: 'LR320' })).toEqual({
    ...item,
    product: 'LR320',
    extId: 'SabloMax',
    tagName: 'Sablo Max',
  });
  // No registry entry fits this model, so the item has neither extId nor tagName.
  expect(scanner.buildWifiItem({ ...found, product: 'LR350' })).toEqual({ ...item, product: 'LR350' });
});

it('asks who is at an address, beside a search that goes on', async () => {
  const ask = async () => {
    const asked = sweep.readSerialNumber('10.0.0.8');
    // Three calls with 400 ms after each take 1200 ms, so the question is settled by then.
    await vi.advanceTimersByTimeAsync(2000);
    return asked;
  };
  await expect(ask()).resolves.toBeUndefined();
  expect(discovery.dispose).toHaveBeenCalledTimes(1);
  void sweep.sweepSubnet();
  discovery.dispose.mockClear();
  // Some packets get lost.
  discovery.list
    .mockImplementationOnce(async () => {})
    .mockImplementationOnce(async () => {
      discovery.emit('receiver', { ip: '10.0.0.7', sn: 'A' });
      discovery.emit('receiver', { ip: '10.0.0.8', deviceSn: 'B' });
      discovery.emit('receiver', { ip: '10.0.0.8', type: 'UDP' });
    });
  await expect(ask()).resolves.toBe('B');
  // The sweep is still listening, so the question must leave the discovery open. This is checked
  // before stop, which disposes it.
  expect(discovery.dispose).not.toHaveBeenCalled();
  sweep.stop();
});

it.each([
  ['', { ip: '10.0.0.9', snCode: 'sna' }],
  [', which says what it is only when it is asked', { ip: '10.0.0.9', type: 'UDP' }],
])('finds the new address of a machine%s', async (_, answer) => {
  machines.set('10.0.0.9', { ip: '10.0.0.9', sn: 'SNA' });
  // None of these may win: the first has another serial number, the second is at the old address
  // and the third is at a USB address.
  const others = [
    { ip: '10.0.0.7', sn: 'SNB' },
    { ip: '10.0.0.8', sn: 'SNA' },
    { ip: '172.25.3.1', sn: 'SNA' },
  ];
  discovery.list.mockImplementationOnce(async () => {
    for (const machine of [...others, answer]) discovery.emit('receiver', machine);
  });
  const search = sweep.findAddress('SNA', '10.0.0.8');
  await vi.advanceTimersByTimeAsync(2000);
  await expect(search).resolves.toBe('10.0.0.9');
  expect(discovery.listenerCount('receiver')).toBe(0);
});

/*
 * Runs an OnlineDeviceManager against a fake cloud, LAN and USB port under fake timers, and mostly
 * reads the result from its `deviceList`. A test changes the inputs in `world`, then moves the
 * clock on by whole passes so that the scan takes up the change. The services read those inputs at
 * the call, so a change counts from the next request or ping on. Storage and user outlive a
 * manager, which lets some tests replace `world.manager` to play a restart of the app.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { reactive, shallowReactive, watch } from 'vue';
import { EventEmitter } from '@/common/events';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import type { BindDeviceRecord } from './bind-device';
import type { DeviceItem } from './device-item';
import { KeptMachines } from './kept-machines';
import { OnlineDeviceManager, type OnlineDeviceServices } from './online-device-manager';

/**
 * The tests take this as the time of one more round of the scan. It is longer than the default gap
 * of 1000 ms in OnlineHysteresis, so misses one pass apart are not merged.
 */
const PASS = 3000;
const NETWORK = '10.0.0.';

/** The world around the list: what the cloud reports, which machines answer on the LAN, and what is on the USB port. */
function createWorld() {
  const cloud: BindDeviceRecord[] = [];
  const answering = new Set<string>();
  const connected = shallowReactive(new Map<string, DeviceInfo>());
  const aoaConn = reactive({ connected: false, ip: '', port: 0 });
  // All connections share this one emitter. Nothing links its flag to its events, so a test that
  // unplugs the cable has to set `isConnected` and emit the event itself.
  const usbConnector = Object.assign(new EventEmitter(), { isConnected: true, deviceInfo: {} as DeviceInfo });
  const connections = {
    getConnectedInfo: (key: string) => connected.get(key),
    getOrCreateConnection: vi.fn(async () => usbConnector as never),
    getDeviceInfo: vi.fn(async () => ({ extId: 'PV210', name: 'Printer' })),
    updateBindDeviceList: vi.fn(),
    stopWifiList: vi.fn(async () => {}),
  };
  const user = { id: 'anna' };
  const storage = createFakeStorage();
  // Each reply copies the records, so a row that the manager changes leaves `cloud` as the test
  // has set it. The user's id is read through a function, so that a test can switch accounts on
  // the same storage.
  const services = {
    kept: new KeptMachines(
      () => storage,
      () => user.id,
    ),
    requestBindDevices: vi.fn(async () => ({
      code: 0,
      data: { list: cloud.map((record) => ({ ...record })) },
    })),
    readMockDevices: (): DeviceItem[] => [],
    ping: vi.fn(async (address: string) => answering.has(address)),
    hasMachineInfo: vi.fn(async () => false),
    isAndroid: false,
    aoaConn,
    connections,
  } satisfies OnlineDeviceServices;
  const manager = new OnlineDeviceManager(services);
  return { cloud, answering, connected, aoaConn, usbConnector, connections, services, manager, user };
}

let world: ReturnType<typeof createWorld>;
/**
 * Reads `world.manager` at the call, and so also follows a manager that a test has put in place of
 * the first.
 */
const shown = (field: keyof DeviceItem) => world.manager.deviceList.map((device) => device[field]);

beforeEach(() => {
  // Comes before the manager exists, so that its timers and `Date` are the fake ones and move only
  // when a test advances them.
  vi.useFakeTimers();
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  world = createWorld();
  // Machine 1 is online in the cloud and answers on the LAN, machine 2 does neither. Hence the
  // `[true, false]` in many of the tests.
  world.cloud.push(
    { id: '1', sn: 'A', domain: `${NETWORK}1`, deviceCode: 'LR320', deviceName: 'Laser', isOnline: true },
    { id: '2', sn: 'B', domain: `${NETWORK}2`, deviceCode: 'PV210', deviceName: 'Printer', isOnline: false },
  );
  world.answering.add(`${NETWORK}1`);
});

afterEach(() => {
  // Stops while the fake timers are still in place, as the real `clearTimeout` knows nothing of
  // them.
  world.manager.stopScanDevice();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Scans until the first answers are in. */
async function scan(filter?: Parameters<OnlineDeviceManager['scanDevice']>[0]) {
  await world.manager.scanDevice(filter);
  // `scanDevice` completes when the account is listed and does not wait for the pings. Advancing
  // by 0 ms lets these settle without starting another pass.
  await vi.advanceTimersByTimeAsync(0);
}

it('tells whether a machine still has its address, also before the first scan', async () => {
  const { manager, cloud, services } = world;
  // Id 9 is in no list, so its answer stays undefined. Id 1 gives true, then false once the cloud
  // names another address, then undefined, because a failed request doesn't prove that the machine
  // has moved.
  const isStillAt = () => Promise.all(['1', '9'].map((id) => manager.isStillAt(id, `${NETWORK}1`)));
  expect(await isStillAt()).toEqual([true, undefined]);
  await scan();
  cloud[0]!.domain = `${NETWORK}2`;
  expect(await isStillAt()).toEqual([false, undefined]);
  services.requestBindDevices.mockRejectedValue(new Error('offline'));
  expect(await isStillAt()).toEqual([undefined, undefined]);
});

it('a machine that is off is not shown as online when another one has got its address', async () => {
  world.cloud[1]!.domain = `${NETWORK}1`;
  await scan();
  expect(shown('isLocalOnline')).toEqual([true, false]);
  const isStillAt = (id: string) => world.manager.isStillAt(id, `${NETWORK}1`);
  expect([await isStillAt('1'), await isStillAt('2')]).toEqual([true, false]);
});

it('a machine that has come back since it was listed still has its address', async () => {
  await scan();
  world.manager.stopScanDevice();
  // The list was read while machine 2 was off. `isStillAt` prefers `isOnline` from the freshly
  // fetched record, so it needs no new scan.
  world.cloud[1]!.isOnline = true;
  expect(await world.manager.isStillAt('2', `${NETWORK}2`)).toBe(true);
});

describe('while scanning', () => {
  it('shows the other machines beside a record that can’t be read', async () => {
    // The reply spreads each record, so `null` arrives as an empty object. Neither of the two
    // records has an `id`.
    world.cloud.unshift(null as never, { sn: 'C' } as never);
    await scan();
    expect(shown('id')).toEqual(['1', '2']);
  });

  it('shows a dead machine offline at the third missed answer, and back at once', async () => {
    await scan();
    expect(shown('isLocalOnline')).toEqual([true, false]);
    // Nothing answers from here on. The first two misses are held back and the third shows, in
    // line with the default `confirmCount` of 3; a single answer then brings the machine back.
    world.answering.clear();
    const history: unknown[] = [];
    for (let pass = 0; pass < 3; pass++) {
      await vi.advanceTimersByTimeAsync(PASS);
      history.push(shown('isLocalOnline')[0]);
    }
    world.answering.add(`${NETWORK}1`);
    await vi.advanceTimersByTimeAsync(PASS);
    expect([...history, shown('isLocalOnline')[0]]).toEqual([true, true, false, true]);
  });

  it('asks the machines first that are online in the cloud', async () => {
    // Id 59 is the last of the fifty and the only one of them online, so it can come second only
    // if the cloud's state decides the order.
    for (let id = 10; id < 60; id++) {
      world.cloud.push({ id: `${id}`, domain: `${NETWORK}${id}`, deviceCode: 'LR320', isOnline: id === 59 });
    }
    await scan();
    const asked = world.services.ping.mock.calls.map(([address]) => address);
    // Leaves out pings outside this network, such as those to the USB port, which would shift the
    // order.
    const machines = asked.filter((address) => address.startsWith(NETWORK));
    expect(machines.slice(0, 2)).toEqual([`${NETWORK}1`, `${NETWORK}59`]);
  });

  it('updates a thousand absent machines together, and only when something has changed', async () => {
    for (let id = 10; id < 1010; id++) {
      world.cloud.push({ id: `${id}`, deviceCode: 'LR320', isOnline: false, attribute: { '/a': {} } });
    }
    const drawn = vi.fn();
    // `deep: 2` follows the array and the fields of its rows, but not what lies inside
    // `attribute`. `flush: 'post'` gathers the changes of one tick into one call, much as a redraw
    // would.
    const stop = watch(() => world.manager.deviceList, drawn, { deep: 2, flush: 'post' });
    await scan();
    await vi.advanceTimersByTimeAsync(10 * PASS);
    stop();
    expect(world.manager.deviceList.at(-1)).toMatchObject({ id: '1009', isLocalOnline: false });
    // Fewer calls than passes: a pass that changes nothing must not trigger the watcher, nor may
    // each row cause a call of its own.
    expect(drawn.mock.calls.length).toBeLessThan(10);
  });

  it('smooths the cloud too, also when two lists come together', async () => {
    await scan();
    world.cloud[0]!.isOnline = false;
    // A scan over a running one keeps the hysteresis. No time has passed since the first list, so
    // this miss doesn't count; those at 3000 and 6000 ms are held back, and the one at 9000 ms
    // shows. Had it counted, the row would be offline at 6000 ms.
    await scan();
    expect(shown('isOnline')[0]).toBe(true);
    await vi.advanceTimersByTimeAsync(2 * PASS);
    expect(shown('isOnline')[0]).toBe(true);
    await vi.advanceTimersByTimeAsync(PASS);
    expect(shown('isOnline')[0]).toBe(false);
  });

  it('shows no machine online in the cloud whose firmware is too old for it', async () => {
    // The cloud still reports this machine as online, so only the version can make the row
    // offline.
    world.cloud[0]!.firmwareVersion = '40.52.017.00.ht0';
    await scan();
    expect(shown('isOnline')[0]).toBe(false);
  });

  it('keeps the rows that connectors hold, with what they have learned', async () => {
    await scan();
    const row = world.manager.findDevice('1')!;
    // An address that a connector has found out itself. The cloud repeats its old `domain`, so the
    // next pass must leave this one alone while it takes over the new name. Only a changed
    // `domain` replaces it.
    row.ip = `${NETWORK}77`;
    world.cloud[0]!.deviceName = 'Renamed';
    await vi.advanceTimersByTimeAsync(PASS);
    expect(world.manager.deviceList[0]).toBe(row);
    expect(row).toMatchObject({ ip: `${NETWORK}77`, deviceName: 'Renamed' });
    world.cloud[0]!.domain = `${NETWORK}78`;
    await vi.advanceTimersByTimeAsync(PASS);
    expect(row.ip).toBe(`${NETWORK}78`);

    // During a job the user doesn't look at the list, but the router may restart.
    world.manager.stopScanDevice();
    world.cloud[0]!.domain = `${NETWORK}79`;
    // No scan runs now, so the fetch alone has to bring the new address into the row that a
    // connector still holds.
    await world.manager.getUserBindDevices();
    expect(row.ip).toBe(`${NETWORK}79`);
  });

  it('follows the extension of a connected machine', async () => {
    await scan();
    // No pass lies between this change and the checks: the row looks up the connection's data when
    // it is read, and falls back to the cloud's name once the entry is gone.
    world.connected.set(`${NETWORK}1-1`, { name: 'My laser', isInProcessing: true });
    const row = world.manager.deviceList[0];
    expect(row).toMatchObject({ deviceName: 'My laser', isConnected: true, isInProcessing: true });
    world.connected.clear();
    expect(row).toMatchObject({ deviceName: 'Laser', isConnected: false, isInProcessing: false });
  });

  it('keeps all rows when the cloud fails, and does not tell the account of it', async () => {
    await scan();
    world.services.requestBindDevices.mockRejectedValue(new Error('offline'));
    await vi.advanceTimersByTimeAsync(PASS);
    expect(shown('id')).toEqual(['1', '2']);
    // The one call is from the first scan. Passing on a failure as a list would make the
    // connections forget machines that are still bound.
    expect(world.connections.updateBindDeviceList).toHaveBeenCalledTimes(1);
  });

  it.each([
    ['one is unbound', () => world.manager.removeBoundDevice('1'), ['Printer']],
    ['somebody else signs in', () => world.manager.clearBoundDevices(), ['Printer']],
  ])('an answer from before brings no machine back when %s', async (_, remove, names) => {
    await scan();
    const { requestBindDevices } = world.services;
    // The records are copied at the call, so this answer holds both machines whenever it arrives.
    const old = requestBindDevices();
    // Applies to the next request only: machine 1 goes while the answer is on its way, and then
    // the outdated one comes in. Later requests see the cloud as it is by then, with the printer
    // alone.
    requestBindDevices.mockImplementationOnce(async () => {
      world.cloud.shift();
      remove();
      return old;
    });
    await vi.advanceTimersByTimeAsync(PASS);
    expect(shown('deviceName')).toEqual(names);
  });

  it.each([null, { list: null }])('is empty when an account without machines has %o', async (data) => {
    await scan();
    // A reply with code 0 counts as a real answer even without a list, so the rows go. A failed
    // request would keep them.
    world.services.requestBindDevices.mockResolvedValue({ code: 0, data: data as never });
    await vi.advanceTimersByTimeAsync(PASS);
    expect(shown('id')).toEqual([]);
  });

  it('asks no machine any more once it is stopped, whatever is on its way', async () => {
    await scan();
    // Takes the resolver of the latest request, so that the reply can be held back until after the
    // stop.
    let answer = (_: { code: number; data: { list: BindDeviceRecord[] } }) => {};
    world.services.requestBindDevices.mockImplementation(() => new Promise((resolve) => (answer = resolve)));
    await vi.advanceTimersByTimeAsync(PASS);
    world.manager.stopScanDevice();
    // An empty list would remove both rows if it were still taken in.
    answer({ code: 0, data: { list: [] } });
    await vi.advanceTimersByTimeAsync(PASS);
    expect(shown('id')).toEqual(['1', '2']);
    expect(vi.getTimerCount()).toBe(0);
  });
});

describe('a start of the app without internet', () => {
  const start = async () => {
    world.manager.stopScanDevice();
    // A new manager has no rows in memory, so what it lists offline can come only from the storage
    // that it shares with the old one.
    world.manager = new OnlineDeviceManager(world.services);
    // Not awaited, because the request may never settle and the clock has to move on meanwhile.
    void world.manager.scanDevice();
    await vi.advanceTimersByTimeAsync(2 * PASS);
    return world.manager.deviceList.map(({ sn, isOnline, isLocalOnline }) => ({
      sn,
      isOnline,
      isLocalOnline,
    }));
  };

  it.each([
    ['refuses', () => Promise.reject(new Error('offline'))],
    ['keeps silent', () => new Promise<never>(() => {})],
  ])('lists the machines of last time when the network %s, and which of them answer', async (_, ask) => {
    await scan();
    world.services.requestBindDevices.mockImplementation(ask);
    // Machine 1 was online in the cloud last time, but that says nothing about now, so `isOnline`
    // is false for both. `isLocalOnline` comes from the pings.
    expect(await start()).toEqual([
      { sn: 'A', isOnline: false, isLocalOnline: true },
      { sn: 'B', isOnline: false, isLocalOnline: false },
    ]);
    world.user.id = 'bob';
    expect(await start()).toEqual([]);
    world.user.id = 'anna';
    // Has to empty what is kept for anna and not just the rows, as `start` builds a new manager.
    // Her id is set first, because the storage goes by the current user.
    world.manager.clearBoundDevices();
    expect(await start()).toEqual([]);
  });

  it('shows them after a second of silence, as one of them may have to be stopped', async () => {
    await scan();
    world.services.requestBindDevices.mockReturnValue(new Promise(() => {}));
    world.manager.stopScanDevice();
    world.manager = new OnlineDeviceManager(world.services);
    void world.manager.scanDevice();
    await vi.advanceTimersByTimeAsync(1000);
    expect(shown('sn')).toEqual(['A', 'B']);
  });

  it('lists no machine that has left the account since, also when no list was opened', async () => {
    const { cloud, services } = world;
    await scan();
    const openApp = () => (world.manager = new OnlineDeviceManager(services));
    world.manager.stopScanDevice();
    cloud.push({ id: '3', sn: 'C' });
    cloud.shift();
    // Without a scan, this fetch alone must replace the kept machines A and B with B and C.
    await openApp().getUserBindDevices();
    services.requestBindDevices.mockRejectedValue(new Error('offline'));
    expect((await start()).map(({ sn }) => sn)).toEqual(['B', 'C']);
    world.manager.stopScanDevice();
    // This manager has listed nothing yet, so the machine must be taken out of the storage itself.
    openApp().removeBoundDevice('2');
    expect((await start()).map(({ sn }) => sn)).toEqual(['C']);
  });
});

describe('the filter', () => {
  it.each([
    [{ filterOnline: true }, ['1', 'mock']],
    [{ filterExtIds: ['PV210'] }, ['2', 'mock']],
    [{ filterExtIds: ['LR320'] }, ['1', '3', 'mock']],
  ])('%o shows %o and still knows the others', async (filter, ids) => {
    world.cloud.push({ id: '3', deviceCode: 'SabloMax' });
    // Has no `deviceCode` until `completeMockDevice` gets `PV210` from the fake `getDeviceInfo`.
    // It passes each of the three filters, though it neither answers nor is an `LR320`.
    const mock = { id: 'mock', ip: `${NETWORK}9`, deviceCode: '', isMockDevice: true } as DeviceItem;
    world.services.readMockDevices = () => [mock];
    await scan(filter);
    expect(shown('id')).toEqual(ids);
    expect(world.manager.findDevice('2')).toBeDefined();
    expect(world.manager.findDevice('mock')?.deviceCode).toBe('PV210');
  });

  it('belongs to one list only, while all lists share the scan', async () => {
    await scan();
    const { manager } = world;
    const selector = manager.createList();
    expect(selector.devices.value).toEqual([]);
    await manager.scanDevice({ filterExtIds: ['PV210'] }, selector);
    expect([shown('id'), selector.devices.value.map(({ id }) => id)]).toEqual([['1', '2'], ['2']]);
    // The common list still follows the scan, so this must not end it: the next pass has to notice
    // that machine 2 answers now.
    manager.stopScanDevice({}, selector);
    world.answering.add(`${NETWORK}2`);
    await vi.advanceTimersByTimeAsync(PASS);
    expect(shown('isLocalOnline')).toEqual([true, true]);
  });
});

describe('a machine on the USB port', () => {
  const USB = '172.25.4.1';

  beforeEach(() => {
    world.cloud[0]!.wifi = 'Home';
    // The serial number is that of machine 1. It ties the two rows together, so that the account's
    // row is hidden and lends the USB row its `wifi`.
    world.usbConnector.deviceInfo = { extId: 'SabloMax', name: 'Laser', sn: 'A' };
  });

  it('takes the place of its row in the account until it is unplugged', async () => {
    world.answering.add(USB);
    await scan();
    expect(world.manager.deviceList).toMatchObject([
      { id: USB, usbIp: USB, wifi: 'Home', isLocalOnline: true, isBind: false },
      { id: '2' },
    ]);
    // A missing answer alone doesn't end the link while the connector is connected.
    world.answering.delete(USB);
    await expect(world.manager.checkUSBDevice()).resolves.toBe(true);
    world.usbConnector.isConnected = false;
    // The clock stands still up to the next check, so the account's row must return with the event
    // and not with a later pass.
    world.usbConnector.emit('DISCONNECTED');
    expect(shown('id')).toEqual(['1', '2']);
    world.usbConnector.isConnected = true;
    world.answering.add(USB);
    await vi.advanceTimersByTimeAsync(PASS);
    expect(shown('id')).toEqual([USB, '2']);
  });

  it('is connected when it was so before its cable was plugged in', async () => {
    world.answering.add(USB);
    // Stored under the LAN key of machine 1. `findUsbInfo` finds nothing under the USB row's own
    // key and falls back to that of the hidden row.
    world.connected.set(`${NETWORK}1-1`, { isInProcessing: true });
    await scan();
    expect(world.manager.deviceList[0]).toMatchObject({ id: USB, isConnected: true, isInProcessing: true });
    world.connected.clear();
    expect(world.manager.deviceList[0]!.isConnected).toBe(false);
  });

  it('is found over the accessory link without asking the fixed addresses', async () => {
    // `port` stays 0, so the 28900 expected below doesn't come from the link.
    Object.assign(world.aoaConn, { connected: true, ip: '10.9.9.9' });
    await expect(world.manager.checkUSBDevice()).resolves.toBe(true);
    expect(world.services.ping).not.toHaveBeenCalled();
    expect(world.manager).toMatchObject({ usbIp: '10.9.9.9', aoaIp: '10.9.9.9', aoaPort: 28900 });
  });

  it('is not shown when it does not connect', async () => {
    world.answering.add(USB);
    world.connections.getOrCreateConnection.mockRejectedValue(new Error('refused'));
    await scan();
    expect(shown('id')).toEqual(['1', '2']);
    // `isStillAt` accepts `usbIp` as the address of any known machine, so none may be left over
    // from a failed attempt.
    expect(world.manager.usbIp).toBe('');
  });
});

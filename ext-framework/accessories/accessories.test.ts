/*
 * Drives Accessories against a fake machine built anew for each test, with mocked dongle commands
 * and mocked device calls. A test first sets what the mocks answer, then runs an operation and
 * compares the result, the commands sent and the purifier record kept in the device info. The
 * clock is faked, so operations that pause between steps go through settled, which moves time on;
 * those that finish without a pause are simply awaited. The cases cover gear commands, listing,
 * scanning, connecting, unlinking and firmware updates.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { DeviceApis } from '../contract/device-api';
import type { DeviceInfo } from '../contract/device-info';
import type { ExtConnector } from '../contract/ext';
import type { DeviceExtBase } from '../core/base/device-ext-base';
import { Accessories } from './accessories';
import type { AccessoryService } from './accessory-service';
import { createFakeClock } from './fake-clock';
import { PurifierWatch } from './purifier/purifier-watch';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const purifier = {
  id: 'AA:01',
  name: 'device.plugin.purifierName AA01',
  infoKey: 'PURIFIER_INFO_KEY',
  type: 'purifier',
  connectedStatus: 'success',
};
const dongle = (isThere: boolean) => ({ 1: { dev_id: '71', status: isThere } });

/** A machine with a dongle whose answers a test can change. */
function createMachine({ link = 'lan' }: { link?: 'lan' | 'cloud' } = {}) {
  const commands = {
    setConnect: vi.fn(async (): Promise<unknown> => 'ok '),
    deletePart: vi.fn(async () => 'OK'),
    getConnectedList: vi.fn(async () => [purifier]),
    getPartList: vi.fn(async () => [purifier]),
    setBluetoothScanOn: vi.fn(async () => 'OK'),
    setBluetoothScanOff: vi.fn(async () => 'OK'),
    getPurifierInfo: vi.fn(async () => ({ purifierGear: 'A2' })),
    setPurifierGear: vi.fn(async () => 'OK'),
    smokingAccFan: vi.fn(async () => {}),
  };
  // A resting step: with it, getAccessoryFirmwareUpdateStatus goes on to ask whether the machine
  // itself is still installing.
  const status = { step: 'success', progress: 100, error: '' };
  // The empty runningStatus answer names no mode, so the check for a running update falls back to
  // deviceInfo unless a test queues another answer.
  const apis = {
    getAccessoriesListViaPlatform: vi.fn(async () => dongle(true)),
    runningStatus: vi.fn(async (): Promise<unknown> => ({})),
  };
  // updateDeviceInfo writes into this same object and record reads from it. A test that assigns a
  // new ext.deviceInfo cuts that tie, so record would go on reading the old object.
  const info: DeviceInfo = {};
  const ext = {
    apis: apis as unknown as DeviceApis,
    connector: { isCloudConnected: true, isLocalConnected: link === 'lan' } as ExtConnector,
    deviceInfo: info,
    updateDeviceInfo: (fields: DeviceInfo) => void Object.assign(info, fields),
    logError() {},
    logInfo() {},
    on() {},
    deviceErrorManager: { withdrawError() {} },
    // Gives the key followed by the mask, the form of purifier.name above, so an entry still
    // equals purifier after Accessories has named it.
    formatMsg: (key: string, { mask }: { mask?: string } = {}) => `${key} ${mask}`,
    // Read through accessories at each access, so a test that sets accessories to undefined takes
    // the commands away as well.
    get accessInfo() {
      return this.accessories?.accessInfo;
    },
    accessories: {
      accessInfo: commands,
      getAccessoriesGcode: async () => ({ head: 'M9039 C2', tail: 'M9039 C0' }),
      firmwareHooks: {} as never,
      purifier: {} as never,
      firmwareUpgrade: {
        check: async () => ({ shouldUpdate: true }),
        start: async () => {},
        status: () => status,
      },
    } as AccessoryService | undefined,
  };
  // Set only now because the watch needs the finished ext as its argument.
  ext.accessories!.purifier = new PurifierWatch(
    ext as unknown as DeviceExtBase,
    createFakeClock(),
    () => undefined,
  );
  const record = () => info.PURIFIER_INFO_KEY as Record<string, unknown> | null;
  return { ext, commands, apis, record, accessories: new Accessories(ext) };
}

/** Lets the pauses of the operation pass. */
async function settled<T>(operation: Promise<T>): Promise<T | { failure: unknown }> {
  // The catch is attached before the clock moves. A rejection that comes while the timers run is
  // thus already handled, and it reaches the test as a value to compare.
  const outcome = operation.catch((failure) => ({ failure }));
  await vi.runAllTimersAsync();
  return outcome;
}

// Levels below 0 are raised to 0, so -1 gives A0. From 5 on, the command and the stored gear
// differ: 7 sends C-1 but stores C0, along with the default level 2, as no earlier record holds
// one.
test.each([
  [-1, 'A0', { purifierGear: 'A0' }],
  [0, 'A0', { purifierGear: 'A0' }],
  [3, 'A3', { purifierGear: 'A3' }],
  [7, 'C-1', { purifierGear: 'C0', defaultPurifierGear: 2 }],
])('the purifier level %i is sent as %s', async (level, command, stored) => {
  const { accessories, commands, record } = createMachine();
  expect(await accessories.setPurifierGear(level)).toBe(true);
  expect(commands.setPurifierGear).toHaveBeenCalledWith(command);
  expect(record()).toEqual(stored);
});

// Columns: link, number of timeouts, outcome, commands sent, gear in the record. With one timeout
// over the LAN, the second try succeeds and A1 is stored; with two, both tries are used up and
// nothing is stored. Through the cloud, the timeout counts as sent, A1 is stored, and the later
// reading replaces it with A2.
test.each([
  ['lan', 1, true, 2, 'A1'],
  ['lan', 2, { failure: { code: 'COMMON_OPERATION_FAIL', message: 'operation failed' } }, 2, undefined],
  // Through the cloud, the gear that the purifier reports counts then.
  ['cloud', 1, true, 1, 'A2'],
] as const)(
  'a gear command that times out is repeated once over the LAN, but not through the cloud: %s, %i times',
  async (link, times, outcome, sent, shown) => {
    const { accessories, commands, record } = createMachine({ link });
    for (let i = 0; i < times; i++) {
      commands.setPurifierGear.mockRejectedValueOnce(new Error('wsRequest timeout: 5000'));
    }
    expect(await settled(accessories.setPurifierGear(1))).toEqual(outcome);
    expect(commands.setPurifierGear).toHaveBeenCalledTimes(sent);
    expect(record()?.purifierGear).toBe(shown);
  },
);

// The first command stores A1 and starts a lookup that takes 1000 ms. The queue doesn't wait for
// it, so A3 is stored before the lookup brings A0. As the record no longer shows A1, that answer
// is dropped.
test('a gear that is looked up late does not replace the one that was chosen since', async () => {
  const { accessories, commands, record } = createMachine({ link: 'cloud' });
  commands.setPurifierGear.mockRejectedValueOnce(new Error('wsRequest timeout: 5000'));
  commands.getPurifierInfo.mockImplementationOnce(() => sleep(1000).then(() => ({ purifierGear: 'A0' })));
  await settled(Promise.all([accessories.setPurifierGear(1), accessories.setPurifierGear(3)]));
  expect(record()?.purifierGear).toBe('A3');
});

// The queue holds gear 3 back until gear 0 has been repeated after its 800 ms pause, so the order
// sent is A0, A0, A3. Side by side, the repeated A0 would arrive last.
test('the gear that was chosen last stays, whichever command has to be repeated', async () => {
  const { accessories, commands, record } = createMachine();
  commands.setPurifierGear.mockRejectedValueOnce(new Error('wsRequest timeout: 5000'));
  await settled(Promise.all([accessories.setPurifierGear(0), accessories.setPurifierGear(3)]));
  expect([commands.setPurifierGear.mock.lastCall, record()?.purifierGear]).toEqual([['A3'], 'A3']);
});

test.each([
  ['an unanswered', '', 'A2', true],
  ['an unanswered', '', 'A0', { failure: { code: 'COMMON_OPERATION_FAIL', message: 'operation failed' } }],
  ['a refused', 'ERROR', 'A0', { failure: { code: 'COMMON_OPERATION_FAIL', message: 'operation failed' } }],
])(
  'after %s gear command ("%s"), the reported gear %s tells whether it has worked',
  async (_, answer, gear, outcome) => {
    const { accessories, commands } = createMachine();
    // Both tries get this answer, so each one reads the gear. The first reading is A0, not the
    // wanted A2, which forces the second try in each row; the second reading then decides.
    commands.setPurifierGear.mockResolvedValue(answer);
    commands.getPurifierInfo
      .mockResolvedValueOnce({ purifierGear: 'A0' })
      .mockResolvedValue({ purifierGear: gear });
    expect(await settled(accessories.setPurifierGear(2))).toEqual(outcome);
    expect(commands.setPurifierGear).toHaveBeenCalledTimes(2);
  },
);

test('known accessories stay listed as not linked while the dongle is gone', async () => {
  const { accessories, commands, apis } = createMachine();
  await accessories.getConnectedList();
  // An empty list doesn't replace the remembered one. While the dongle is there the empty list is
  // believed; once it is gone, the remembered entries come back.
  commands.getConnectedList.mockResolvedValue([]);
  expect(await accessories.getConnectedList()).toEqual([]);
  apis.getAccessoriesListViaPlatform.mockResolvedValue(dongle(false));
  expect(await accessories.getConnectedList()).toEqual([{ ...purifier, connectedStatus: 'default' }]);
});

// The second search comes 10,500 ms after the scan began, within the 170,000 ms window, so it only
// reads the list. Stopping resets the start to 0, which makes the third search order a new scan.
test('one Bluetooth scan serves all searches until its time is over', async () => {
  const { accessories, commands, apis } = createMachine();
  await settled(accessories.searchAccessory());
  vi.advanceTimersByTime(10_000);
  await settled(accessories.searchAccessory());
  expect(commands.setBluetoothScanOn).toHaveBeenCalledTimes(1);
  await accessories.stopSearchAccessory();
  await settled(accessories.searchAccessory());
  expect(commands.setBluetoothScanOn).toHaveBeenCalledTimes(2);

  // The dongle is looked for only when a scan has to be ordered, so the window must run out before
  // its absence shows.
  vi.advanceTimersByTime(171_000);
  apis.getAccessoriesListViaPlatform.mockResolvedValue(dongle(false));
  expect(await settled(accessories.searchAccessory())).toEqual([]);
});

test('a dongle that does not confirm its scan is still asked what it has found', async () => {
  const { accessories, commands } = createMachine();
  commands.setBluetoothScanOn.mockResolvedValue('');
  expect(await settled(accessories.searchAccessory())).toEqual([purifier]);
});

// The first call is polled three times: an empty list, an error, then the entry, matched
// regardless of letter case. AA:02 is missing from all five polls. The last call fails on its
// answer alone, although the list holds that address.
test('an accessory is connected once the dongle lists it', async () => {
  const { accessories, commands } = createMachine();
  const failure = { code: 'COMMON_ACCESSORY_CONNECT_FAIL', message: 'accessory connect failed' };
  commands.getConnectedList.mockResolvedValueOnce([]).mockRejectedValueOnce(new Error('busy'));
  expect(await settled(accessories.connectAccessory('aa:01'))).toBe('ok ');
  expect(await settled(accessories.connectAccessory('AA:02'))).toEqual({ failure });
  commands.setConnect.mockResolvedValue('ERROR');
  expect(await settled(accessories.connectAccessory('aa:01'))).toEqual({ failure });
});

test('a purifier is read, unlinked and forgotten, but not while the machine installs firmware', async () => {
  const { accessories, commands, apis, record } = createMachine();
  await accessories.getAccessories();
  expect(record()).toEqual({ ...purifier, purifierGear: 'A2' });

  // The mode is idle, so only the busy description tells of the update. It is queued twice, once
  // for each blocked command; afterwards the machine counts as free again.
  const busy = {
    curMode: { mode: 'P_IDLE' },
    deviceBusyState: { busyDescription: 'BUSY_DOOR, BUSY_UPGRADE' },
  };
  const failure = { code: 'COMMON_FIRMWARE_UPGRADING' };
  apis.runningStatus.mockResolvedValueOnce(busy).mockResolvedValueOnce(busy);
  expect(await settled(accessories.deletePurifier())).toMatchObject({ failure });
  expect(await settled(accessories.setPurifierGear(1))).toMatchObject({ failure });
  expect(commands.setPurifierGear).not.toHaveBeenCalled();
  // Also fills the remembered list, without which the last check of this test would pass even if
  // unlinking forgot to remove the entry there.
  expect(await accessories.getConnectedList()).toEqual([purifier]);
  await accessories.deletePurifier();
  expect(commands.deletePart).toHaveBeenCalledWith('AA:01');
  expect(record()).toBeNull();
  // It must not come back to the list, as not linked, once the dongle is gone.
  commands.getConnectedList.mockResolvedValue([]);
  apis.getAccessoriesListViaPlatform.mockResolvedValue(dongle(false));
  expect(await accessories.getConnectedList()).toEqual([]);
});

test('of several purifiers the wanted one is unlinked', async () => {
  const { accessories, commands, record } = createMachine();
  const other = { ...purifier, id: 'BB:02', connectedStatus: 'default' };
  commands.getConnectedList.mockResolvedValue([other, purifier]);
  await accessories.getAccessories();
  expect(record()).toMatchObject(purifier);
  // An empty answer isn't an acceptance, so the list decides: BB:02 is no longer in it and counts
  // as unlinked. The record belongs to AA:01 and therefore stays.
  commands.deletePart.mockResolvedValue('');
  commands.getConnectedList.mockResolvedValue([purifier]);
  await accessories.deletePurifier(other.id);
  expect(commands.deletePart).toHaveBeenCalledWith(other.id);
  expect(record()).toMatchObject(purifier);
});

test('an accessory update goes on while the machine installs it, until that is lost', async () => {
  const { accessories, apis, ext } = createMachine();
  const atRest = { curMode: { mode: 'P_IDLE' }, deviceBusyState: { busyDescription: null } };
  apis.runningStatus.mockResolvedValueOnce(atRest);
  expect(await accessories.getAccessoryFirmwareUpdateStatus()).toMatchObject({ step: 'success' });
  // A failed question counts as no answer, so the last known curStatus decides. The progress of
  // 100 is carried over while the step turns from success to updating.
  apis.runningStatus.mockRejectedValueOnce(new Error('lost'));
  ext.deviceInfo = { curStatus: 'P_UPGRADE' };
  expect(await accessories.getAccessoryFirmwareUpdateStatus()).toEqual({
    step: 'updating',
    progress: 100,
    error: '',
  });
  apis.runningStatus.mockRejectedValueOnce(new Error('lost'));
  ext.deviceInfo = { curStatus: 'P_UPGRADE', connected: false };
  expect(await accessories.getAccessoryFirmwareUpdateStatus()).toMatchObject({ step: 'success' });
  // Sablo machines report it in this way.
  ext.apis = { getStatus: async () => ({ mode: 'P_UPGRADE' }) } as never;
  // deviceInfo still says connected: false, which alone would give false, so the answer must come
  // from the mode that getStatus reports.
  expect(await accessories.isDeviceFirmwareUpgrading()).toBe(true);
  // Others report an update by themselves. Without this check the user could remove the purifier during another phone's
  // update.
  ext.apis = {} as never;
  // The lock isn't held and deviceInfo is empty, so isToldToInstall alone blocks the command.
  Object.assign(ext, { deviceInfo: {}, firmware: { lock: {}, run: { isToldToInstall: true } } });
  await expect(accessories.deletePurifier()).rejects.toMatchObject({ code: 'COMMON_FIRMWARE_UPGRADING' });
});

test('a machine without accessories has nothing to update and refuses commands', async () => {
  const { accessories, ext } = createMachine();
  // Firmware questions fall back to neutral answers, while getConnectedList needs the commands and
  // rejects.
  ext.accessories = undefined;
  expect(await accessories.checkAccessoryFirmwareHasUpdate()).toMatchObject({ shouldUpdate: false });
  expect(await accessories.getAccessoryFirmwareUpdateStatus()).toMatchObject({ step: 'changeLog' });
  expect(await accessories.getAccessoriesGcode()).toEqual({ head: '', tail: '' });
  await expect(accessories.getConnectedList()).rejects.toThrow('not installed');
});

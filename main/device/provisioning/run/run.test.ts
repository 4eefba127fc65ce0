/*
 * Tests the rules for getting a machine onto a Wi-Fi and into an account: which Bluetooth device
 * is meant, when the phone is ready, how cloud replies are read, how the permanent token is asked
 * for and where passwords are kept. Small objects take the place of the phone and the cloud. The
 * token tests run on fake time and share one list of outcomes and one request mock, which are
 * emptied before each of them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { BleConfigWifiViewModel } from '../ble-config-wifi-view-model';
import { AccountDevices } from './account-devices';
import { BleTokenInitializer } from './ble-token-initializer';
import { isNear, isOfModel, strongestDevice } from './device-search';
import { GetRememberPasswordEvent } from './events';
import { checkBlePermissions, type PhoneSettings } from './readiness';
import { RememberedPasswords } from './remembered-passwords';

describe('the machine that is meant', () => {
  // Case and the space in "Sablo Max" don't matter. A longer model name must not pass for the
  // shorter one it contains: "Orvel_SabloMini_4F2A" is an LR350, but no Sablo.
  it.each([
    ['ORVEL_SABLO_4F2A', 'Sablo', true],
    ['Orvel_SabloMini_4F2A', 'Sablo', false],
    ['Orvel_SabloMini_4F2A', 'LR350', true],
    ['VelmoraP_01', 'PV210', true],
    ['Sablo Max', 'SabloMax', true],
    ['', 'Tarvo', false],
    [null, 'Tarvo', false],
    ['Tarvo', 'unknown', false],
  ])('"%s" is a %s: %s', (name, model, expected) => {
    expect(isOfModel({ uuid: '1', name } as never, model)).toBe(expected);
  });

  // On a tie the later device wins. A strength of 0 or a missing one doesn't count as strong, so
  // -90 beats both.
  it.each([
    { strengths: [-70, -55, -60], nearest: 1 },
    { strengths: [-60, -60], nearest: 1 },
    { strengths: [-90, 0, undefined], nearest: 0 },
  ])('is the strongest one: of $strengths number $nearest', ({ strengths, nearest }) => {
    const devices = strengths.map((rssi, index) => ({ uuid: String(index), rssi }));
    expect(strongestDevice(devices)?.uuid).toBe(String(nearest));
  });

  // The limit itself still passes: -100 is near, -101 is not.
  it('is not a machine with a very weak signal', () => {
    expect([-100, -101, undefined].map((rssi) => isNear({ uuid: '1', rssi }))).toEqual([true, false, false]);
  });
});

it('is looked for only where the phone says that it is ready', async () => {
  const yes = async () => true;
  const silent = async () => Promise.reject('the phone took too long');
  const phone: PhoneSettings = {
    isAndroid: () => true,
    app: { getOsVersion: silent },
    permission: {
      isLocationOpen: yes,
      isGrantedLocationPermission: yes,
      isAccuracyLocationOpen: yes,
      grantLocationPermission: yes,
      openLocationPage: yes,
      openAppPermissionPage: yes,
    },
    bluetooth: () => ({
      isOpenBluetooth: yes,
      isGrantedBluetoothPermission: silent,
      grantBluetoothPermission: yes,
      openBluetoothSettingsPage: yes,
    }),
  };
  // As the version can't be read, the phone is treated like an older Android and has to answer the
  // location questions too. The failed Bluetooth question counts as no and doesn't make the whole
  // check reject.
  expect(await checkBlePermissions(phone)).toEqual({
    isGpsOn: true,
    hasLocationPermission: true,
    isBluetoothOpen: true,
    hasBluetoothPermission: false,
  });
});

it('is found in the account, though the cloud’s list has gaps', async () => {
  // The null entry is dropped without losing the machine after it.
  const list = [null, { id: 7, sn: 'SN7', domain: null, isOnline: 1 }];
  const http = { send: async () => ({ data: { code: 0, data: { list } } }) as never };
  const account = new AccountDevices({ http, getToken: () => 'token', getHost: () => 'host' }, () => {});
  expect(await account.list()).toMatchObject([{ id: 7, sn: 'SN7', domain: '', isOnline: true }]);
});

it.each([
  ['present', 'token', 1],
  ['older', 'newer token', 0],
])('ends the login only if it is the present one that has expired: the %s one', async (_, token, times) => {
  let present = 'token';
  const send = async () => {
    // The token may change while the request is under way. The reply then concerns the token that
    // was sent, so it must not end the newer login, though the call itself still rejects.
    present = token;
    return { data: { code: 20101 } } as never;
  };
  const onExpired = vi.fn();
  const account = new AccountDevices(
    { http: { send }, getToken: () => present, getHost: () => 'host' },
    onExpired,
  );
  await expect(account.createBindCode()).rejects.toMatchObject({ code: 20101 });
  expect(onExpired).toHaveBeenCalledTimes(times);
});

describe('the permanent token', () => {
  const outcomes: string[] = [];
  const sendTokenRequest = vi.fn(async () => {});
  let deviceId: string | undefined;
  let token: BleTokenInitializer;

  beforeEach(() => {
    vi.useFakeTimers();
    outcomes.length = 0;
    sendTokenRequest.mockClear();
    deviceId = undefined;
    token = new BleTokenInitializer({
      logger: { log() {}, info() {}, warn() {}, error() {}, debug() {} },
      getUserId: () => 'user',
      saveToken: async () => {},
      uploadCloudToken: async () => true,
      getDeviceSn: () => '',
      sendTokenRequest,
      onSettled: (outcome) => outcomes.push(outcome),
      // Read again on each call, so a test can let the id turn up while the initializer is already
      // waiting.
      getMqttDeviceId: () => deviceId,
    });
  });
  afterEach(() => vi.useRealTimers());

  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

  it('is not asked of firmware that gives none', async () => {
    await token.start({ mqttDeviceId: '7', protocolVer: 0 });
    expect([outcomes, sendTokenRequest.mock.calls.length]).toEqual([['skipped'], 0]);
  });

  // An id after 3000 ms still leads to a request, which at 5500 ms has neither a reply nor a
  // timeout. An id after 5000 ms comes too late, so nothing is sent.
  it.each([
    { cloudTellsAfter: 3000, requests: 1, expected: [] },
    { cloudTellsAfter: 5000, requests: 0, expected: ['skipped'] },
  ])(
    'waits for the id of the machine: $cloudTellsAfter ms',
    async ({ cloudTellsAfter, requests, expected }) => {
      void token.start({ protocolVer: 1 });
      setTimeout(() => {
        deviceId = '7';
      }, cloudTellsAfter);
      await pass(5500);
      expect([sendTokenRequest.mock.calls.length, outcomes]).toEqual([requests, expected]);
    },
  );

  it('is asked for once, and a late reply is ignored', async () => {
    void token.start({ mqttDeviceId: '7', protocolVer: 1 });
    void token.start({ mqttDeviceId: '7', protocolVer: 1 });
    await pass(6000);
    await token.handleResponse(0, 'token');
    expect([outcomes, sendTokenRequest.mock.calls.length]).toEqual([['timeout'], 1]);
  });

  // Code 0 is not enough: a token of blanks fails, while blanks around a real one do no harm.
  it.each([
    [0, ' token ', 'saved'],
    [0, '  ', 'failed'],
    [3, 'token', 'failed'],
  ])('reply %i with "%s" is %s', async (code, text, outcome) => {
    await token.start({ mqttDeviceId: '7', protocolVer: 1 });
    await token.handleResponse(code, text);
    expect(outcomes).toEqual([outcome]);
  });
});

it('moves passwords of earlier versions into the protected storage', async () => {
  const open = new Map([['config_wifi_last_password', '{"Home":"secret"}']]);
  const secure = new Map([['config_wifi_last_password', '{"Work":"other"}']]);
  const passwords = new RememberedPasswords(
    {
      getItem: async (key) => secure.get(key),
      setItem: async (key, value) => secure.set(key, value),
      removeItem: async (key) => secure.delete(key),
    },
    {
      getItem: (key) => open.get(key) ?? null,
      setItem: (key, value) => void open.set(key, value),
      removeItem: (key) => void open.delete(key),
    },
  );
  // This first read merges both stores, writes the result to the protected one and then removes
  // the open entry. The size has to be checked before isWanted is set, as that puts its flag into
  // the same open map.
  expect(await passwords.find('Home')).toBe('secret');
  expect(open.size).toBe(0);
  passwords.isWanted = false;
  // With the flag off, update deletes the entry for Home in spite of the password it is given, and
  // leaves Work alone.
  await passwords.update('Home', 'secret');
  expect([await passwords.find('Home'), await passwords.find('Work')]).toEqual([undefined, 'other']);
});

it('a password that the phone finds late is not used for another network that was chosen meanwhile', async () => {
  const found: Record<string, (password?: string) => void> = {};
  const find = (name: string) =>
    new Promise((resolve) => {
      found[name] = resolve;
    });
  const model = new BleConfigWifiViewModel({ cloud: {}, passwords: { find } } as never, false);
  // Work is asked for last, so it is the chosen network. Both calls must reach find before they
  // first wait, or the resolvers used below would not exist yet.
  const asked = ['Home', 'Work'].map((name) => model.sendEvent(new GetRememberPasswordEvent(name)));
  found.Work!();
  found.Home!('secret');
  await Promise.all(asked);
  expect(model.uiEffect.getRememberPasswordSuccess).toEqual({ rememberPassword: false });
  expect(model.uiEffect.getLastPasswordSuccess).toBeUndefined();
});

/*
 * Drives the app's set-up view model against a simulated phone and machine, on a fake clock that
 * lets long timeouts pass at once. start builds a fresh machine and model; send passes an event to
 * the model, moves the clock on and returns the effects that came out, which the tests compare
 * with a list. Commands go from the model through the phone's native methods to the machine's
 * firmware, and answers come back through the link's handlers. The cloud is a function that a test
 * may replace. The variables below are shared, so start has to run before connect, listNetworks or
 * send.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { watch } from 'vue';
import { HttpError } from '@/common/http-client';
import { addLogSink } from '@/common/log';
import { BleConfigWifiViewModel } from '@/main/device/provisioning/ble-config-wifi-view-model';
import { BoundDeviceNotices } from '@/main/device/provisioning/run/bound-device-notices';
import * as events from '@/main/device/provisioning/run/events';
import type { ProvisioningServices } from '@/main/device/provisioning/run/provisioning-run';
import { RememberedPasswords } from '@/main/device/provisioning/run/remembered-passwords';
import type { ProvisioningEffects } from '@/main/device/provisioning/run/run-state';
import type { NativeMethod, PhoneContext } from '../../phone/service';
import { bluetoothNear, xconfigWifi } from '../../phone/services/xconfig-wifi';
import { BluetoothMachine, type BluetoothMachineOptions } from './bluetooth-machine';
import { STEP_TIME } from './firmware';
import { WIFI_PASSWORD } from './networks';

const PHONE = '127.0.34.1';
const CLOUD = 'http://cloud.test/orvel';
const BIND_CODE = 'b1nd-c0de';
const TOKEN = 'permanent-token';
const SN = 'SN-1';
/** After this time, the machine has finished its step. */
const SOON = STEP_TIME + 100;

let machine: BluetoothMachine;
let model: BleConfigWifiViewModel;
/** The last word under each name, and the order in which they came. */
let effects: string[];
/**
 * Read through getUserId at each call, so a test can let another user sign in halfway through a
 * set-up.
 */
let userId: string;
let secrets: Map<string, string>;
let openStorage: Map<string, string>;
let lines: string[];
let stopLog: () => void;
let bindReplies: (string | undefined)[];
/** Another phone of the account adds a machine at the same time. */
let joinsBeside: string | undefined;
let requestCloud: (url: string) => unknown;
const saveToken = vi.fn(async (_userId: string, _deviceId: string, _token: string) => {});
const uploadCloudToken = vi.fn(async (_token: object) => true);

const storageOf = (map: Map<string, string>) => ({
  getItem: (key: string) => map.get(key) ?? null,
  setItem: (key: string, value: string) => void map.set(key, value),
  removeItem: (key: string) => void map.delete(key),
});

/**
 * Puts the simulated phone behind the interface that the app expects. The phone's methods become
 * functions of link, and what the phone pushes becomes a call of one of link's handlers.
 * Permissions and Bluetooth are granted; tests that need something else replace the bluetooth
 * method.
 */
function createServices(notices: BoundDeviceNotices): ProvisioningServices {
  const link = {} as ProvisioningServices['link'];
  const phone = xconfigWifi({
    address: PHONE,
    access: { bluetooth: true, mayUseBluetooth: true },
  } as PhoneContext);
  const handlers: Record<string, keyof typeof link> = {
    didDiscoverDevice: 'didDiscoverDeviceHandler',
    didReceiveData: 'didReceiveDataHandler',
    connectStatusChange: 'connectStatusChangeHandler',
  };
  const caller = {
    // The handler is looked up at the time of the push, so one that is set later is found too:
    // didReceiveData calls link.didReceiveDataHandler. A push that has no handler is dropped.
    push: (name: string, data: unknown) => (link[handlers[name]!] as (data: unknown) => void)?.(data),
  };
  for (const [name, method] of Object.entries(phone) as [string, NativeMethod][]) {
    // The async wrapper gives each method a promise, also where the phone answers at once or
    // throws.
    Object.assign(link, { [name]: async (...args: unknown[]) => method(args as never, caller) });
  }
  secrets = new Map();
  // Kept apart from the secure storage, so that a test can tell in which of the two a password
  // ended up.
  openStorage = new Map();
  const secure = storageOf(secrets);
  return {
    link,
    phone: {
      isAndroid: () => false,
      app: {} as never,
      permission: {
        isLocationOpen: async () => true,
        isGrantedLocationPermission: async () => true,
        isAccuracyLocationOpen: async () => true,
      } as never,
      bluetooth: () => ({
        isOpenBluetooth: async () => true,
        isGrantedBluetoothPermission: async () => 0,
        grantBluetoothPermission: async () => true,
        openBluetoothSettingsPage: () => {},
      }),
    },
    passwords: new RememberedPasswords(
      {
        getItem: async (key) => secure.getItem(key),
        setItem: async (key, value) => secure.setItem(key, value),
        removeItem: async (key) => secure.removeItem(key),
      },
      storageOf(openStorage),
    ),
    cloud: {
      http: { send: (async ({ url = '' }) => ({ data: await requestCloud(url) })) as never },
      getToken: () => 'user-token',
      getHost: () => CLOUD,
    },
    notices,
    getUserId: () => userId,
    saveToken,
    uploadCloudToken,
    notifyLoginExpired: vi.fn(async () => {}),
    logout: vi.fn(),
    translate: (key) => `text of ${key}`,
  };
}

/**
 * Has to run first in a test, since the helpers below use the machine and the model that it
 * creates. Effects are recorded from here on.
 */
function start(dialect: BluetoothMachineOptions['dialect'], isKwsService = false) {
  const notices = new BoundDeviceNotices();
  machine = new BluetoothMachine({
    dialect,
    bluetoothName: 'Tarvo-1',
    address: '10.0.0.7',
    sn: SN,
    cloudId: '77',
    rssi: -50,
    joinWifi: () => {},
    bind(code) {
      if (code !== BIND_CODE) return undefined;
      // The notice about the new machine is there before the machine itself has answered the
      // phone. The one for joinsBeside follows at once and names no serial number.
      notices.record({ deviceId: '77', sn: SN });
      if (joinsBeside) notices.record({ deviceId: joinsBeside });
      return bindReplies.length ? bindReplies.shift() : TOKEN;
    },
    endPairing: () => {},
    isPairing: () => true,
  });
  // Empties the list before the machine is put in, so that a search doesn't find the machine of an
  // earlier test.
  bluetoothNear(PHONE).splice(0, Number.POSITIVE_INFINITY, machine);
  model = new BleConfigWifiViewModel(createServices(notices), isKwsService);
  model.effectWatch(() => {
    // The copy gives the callback separate old and new values to compare. With the sync flush each
    // change is seen by itself, so two effects in a row are both recorded, in their order.
    watch(
      () => ({ ...model.uiEffect }),
      (now, before) => {
        for (const [name, value] of Object.entries(now)) {
          if (value !== before[name as keyof ProvisioningEffects]) effects.push(describeEffect(name, value));
        }
      },
      { flush: 'sync' },
    );
  });
}

/**
 * Makes one line of an effect, leaving out what it doesn't have: a wrong password gives
 * "setWifiFailed setWifiInfo 5". The code inside an error goes before a code of the effect itself.
 */
function describeEffect(name: string, value: object): string {
  const { code, currentSetWifiStep, error, outcome } = value as Record<string, never>;
  return [name, currentSetWifiStep, outcome, (error as { code: string } | undefined)?.code ?? code]
    .filter((part) => part !== undefined)
    .join(' ');
}

/**
 * The async variant also lets promises settle between timers, which the model and the phone need
 * to get from one step to the next.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** The effects since the last call. */
const news = () => effects.splice(0);

async function send(event: object, ms = 0): Promise<string[]> {
  // Not awaited, because the event may need timers that only fire once pass moves the clock.
  // Awaiting it here could hang the test.
  void model.sendEvent(event);
  await pass(ms);
  return news();
}

async function connect(): Promise<void> {
  // The effects of this step are taken out by send and ignored, so the list below holds only those
  // of the search and the connection.
  await send(new events.CheckPermissionEvent());
  expect(await send(new events.ScanAndConnectDeviceEvent('Tarvo'), 7000)).toEqual([
    'hasFoundDevice',
    'connectSuccess',
  ]);
}

/**
 * Brings the set-up to the point where a network can be chosen. What its own steps report is
 * dropped, so a test that goes on from here sees only new effects.
 */
async function listNetworks(): Promise<void> {
  await connect();
  await send(new events.StartBleConfigWifiEvent(), 3000);
  await send(new events.GetWifiListEvent(), 4500);
}

beforeEach(() => {
  // Comes before start creates anything, so that the timers of model, phone and firmware all run
  // on the fake clock.
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  effects = [];
  lines = [];
  bindReplies = [];
  joinsBeside = undefined;
  userId = 'user-1';
  stopLog = addLogSink((_, args) => lines.push(JSON.stringify(args)));
  // Any request but the one for a bind code gets a device list in which the new machine already
  // stands. Tests replace this function to let the cloud refuse or fail.
  requestCloud = (url) => {
    if (url.endsWith('user-bind-code')) return { code: 0, data: { bindCode: BIND_CODE } };
    return { code: 0, data: { list: [{ id: 77, sn: SN, domain: '10.0.0.7' }] } };
  };
});

afterEach(() => {
  // Done while the clock is still fake, so that timers the model clears are the ones it has set.
  model.onDestroy();
  stopLog();
  vi.useRealTimers();
  vi.restoreAllMocks();
  // These two mocks are made once for all tests. Without the clearing, a check for exactly one
  // call would also count those of earlier tests.
  saveToken.mockClear();
  uploadCloudToken.mockClear();
});

describe.each(['current', 'older'] as const)('%s firmware', (dialect) => {
  const isOld = dialect === 'older';
  // Current firmware reports three steps on the way into the network, older firmware a single
  // success.
  const wifiSteps = ['setWifiInfo', ...(isOld ? [] : ['connectRouter', 'connectNetwork'])];

  test('goes from the box into the account, and no secret into the log', async () => {
    start(dialect);
    await connect();
    // Older firmware does not understand the start and keeps silent, so the app needs up to 3 s to
    // take it for an old device. Current firmware answers right away.
    const answerTime = isOld ? 3000 : 10;
    expect(await send(new events.StartBleConfigWifiEvent(), answerTime)).toEqual([
      'startBleConfigWifiFinish',
    ]);
    expect(model.uiState.isOldDevice).toBe(isOld);

    await send(new events.GetWifiListEvent(), 4500);
    expect(model.uiState.isGettingWifiList).toBe(false);
    // Both dialects also send the open network, which the app leaves out of its list.
    expect(model.uiState.wifiList.map(({ name }) => name)).toEqual([
      'Workshop',
      'Café «Zur Säge»; Gäste',
      'No internet',
      'Bluetooth breaks',
      'Never answers',
    ]);

    await send(new events.SetRememberPasswordEvent(true));
    // This name has spaces, a semicolon and letters beyond ASCII, so it only arrives whole if both
    // sides encode it alike.
    const wifi = 'Café «Zur Säge»; Gäste';
    expect(await send(new events.SetWifiEvent(wifi, WIFI_PASSWORD), SOON)).toEqual(
      wifiSteps.map((step) => `setWifiSuccess ${step}`),
    );

    expect(await send(new events.BindDeviceEvent(), SOON)).toEqual([
      'bindSuccess',
      `tokenInitSettled ${isOld ? 'skipped' : 'saved'}`,
    ]);
    // Older firmware never sends the token over the link, so there is nothing to save for it.
    if (!isOld) {
      expect(saveToken).toHaveBeenCalledExactlyOnceWith('user-1', '77', TOKEN);
      expect(uploadCloudToken).toHaveBeenCalledWith({ sn: SN, deviceId: '77', permanentToken: TOKEN });
    }

    const log = lines.join('\n');
    // Each of these was really used in the steps above, so a log line that printed a request or a
    // message as it is would show up here.
    for (const secret of [WIFI_PASSWORD, BIND_CODE, TOKEN, 'user-token']) expect(log).not.toContain(secret);
    expect([...openStorage.values()].join()).not.toContain(WIFI_PASSWORD);
    expect([...secrets.values()].join()).toContain(WIFI_PASSWORD);
  });

  test.each([
    { network: 'Workshop', password: 'wrong password', time: SOON, failures: ['5'], steps: 0 },
    { network: 'No internet', password: WIFI_PASSWORD, time: SOON, failures: ['4'], steps: isOld ? 0 : 2 },
    { network: 'Never answers', password: WIFI_PASSWORD, time: 60_000, failures: ['TIMEOUT'], steps: 0 },
    { network: 'Bluetooth breaks', password: WIFI_PASSWORD, time: SOON, failures: [], steps: 0 },
  ])('on "$network" with "$password"', async ({ network, password, time, failures, steps }) => {
    start(dialect);
    await listNetworks();
    // steps counts the successes before the failure, and so also picks the step that fails. For
    // "No internet", current firmware gets through two steps and fails with "connectNetwork 4";
    // older firmware fails at once with "setWifiInfo 4".
    expect(await send(new events.SetWifiEvent(network, password), time)).toEqual([
      ...wifiSteps.slice(0, steps).map((step) => `setWifiSuccess ${step}`),
      ...failures.map((code) => `setWifiFailed ${wifiSteps[steps]} ${code}`),
    ]);
    // A broken link gives no failure effect at all. It shows only in the connection status.
    expect(model.uiState.connectStatus).toBe(failures.length ? 'CONNECTED' : 'DISCONNECTED');
  });

  test('is not bound without a code of the cloud, nor with one that the cloud does not know', async () => {
    start(dialect);
    await listNetworks();
    // Here the app fails by itself, with no code to pass on. In the second attempt the machine
    // gets a code and refuses it, which gives the firmware's own 10011. The first failure doesn't
    // stand in the way of the second attempt.
    requestCloud = () => ({ code: 500 });
    expect(await send(new events.BindDeviceEvent(), SOON)).toEqual(['bindFailed C2']);
    requestCloud = () => ({ code: 0, data: { bindCode: 'of somebody else' } });
    expect(await send(new events.BindDeviceEvent(), SOON)).toEqual(['bindFailed 10011']);
  });

  test('says nothing more once the user has left', async () => {
    start(dialect);
    await listNetworks();
    // Sent without send, so that the user leaves after 100 ms, while the machine still needs its
    // second to bind. The long wait afterwards gives late answers and timeouts the chance to show
    // up.
    void model.sendEvent(new events.BindDeviceEvent());
    await pass(100);
    expect(await send(new events.ResetStateEvent(), 200_000)).toEqual([]);
  });
});

test('the permission for a new machine is kept for the account that it joins, not for a user who signs in meanwhile', async () => {
  start('current');
  await listNetworks();
  await send(new events.SetWifiEvent('Workshop', WIFI_PASSWORD), SOON);
  void model.sendEvent(new events.BindDeviceEvent());
  await pass(10);
  // The machine binds only after STEP_TIME, so the user changes between the request and the
  // answer. The token must still go to user-1, and it is not uploaded in the name of user-2.
  userId = 'user-2';
  await pass(SOON);
  expect(saveToken).toHaveBeenCalledExactlyOnceWith('user-1', '77', TOKEN);
  expect(uploadCloudToken).not.toHaveBeenCalled();
});

test('the permission for a new machine does not replace that of another one that joins at the same time', async () => {
  start('current');
  // Binding now leaves two notices, for 77 and for 88. The binding itself counts as a success, but
  // the token is not stored.
  joinsBeside = '88';
  await listNetworks();
  await send(new events.SetWifiEvent('Workshop', WIFI_PASSWORD), SOON);
  expect(await send(new events.BindDeviceEvent(), 10_000)).toEqual([
    'bindSuccess',
    'tokenInitSettled skipped',
  ]);
  expect(saveToken).not.toHaveBeenCalled();
});

test('a silent machine is taken for one with older firmware, lists nothing and is not bound', async () => {
  start('current');
  await connect();
  // Set after the connection, so the link stands and only the answers are missing. The app can't
  // tell this from older firmware, as the next expectation shows.
  machine.isSilent = true;
  expect(await send(new events.StartBleConfigWifiEvent(), 3000)).toEqual(['startBleConfigWifiFinish']);
  expect(model.uiState.isOldDevice).toBe(true);
  await send(new events.GetWifiListEvent(), 30_000);
  expect(model.uiState).toMatchObject({ isGettingWifiList: false, wifiList: [] });
  expect(await send(new events.BindDeviceEvent(), 60_000)).toEqual(['bindFailed other']);
  expect(await send(new events.SendBleDisconnectCommandEvent(), 0)).toEqual([]);
});

test('a machine that repeats its id and then keeps silent is not waited for without end', async () => {
  start('older');
  await listNetworks();
  // Bound before the spy is set, so that the replacement can still reach the real method.
  const receive = machine.receive.bind(machine);
  let question: Buffer;
  // The app asks for the id with M2504 before it binds with M2503. The replacement keeps the first
  // message and delivers it again in place of the second, so the machine repeats its id and never
  // reports a binding. The texts can be searched because this dialect isn't encrypted.
  vi.spyOn(machine, 'receive').mockImplementation((bytes) => {
    if (bytes.includes('M2504')) question = bytes;
    receive(bytes.includes('M2503') ? question : bytes);
  });
  expect(await send(new events.BindDeviceEvent(), 100_000)).toEqual(['bindFailed TIMEOUT']);
});

test.each([
  ['late', 5000, (bytes: Buffer) => void setTimeout(() => machine.receive(bytes), 4000)],
  ['never', 30_000, () => {}],
])('a machine that gets its keys %s still lists its networks', async (_, ms, deliver) => {
  start('current');
  await connect();
  // Only the first message, which carries the keys, is held up or lost; later ones reach the
  // machine as usual. Until the keys arrive, the firmware drops whatever else it gets.
  vi.spyOn(machine, 'receive').mockImplementationOnce(deliver);
  await send(new events.StartBleConfigWifiEvent(), 3000);
  await send(new events.GetWifiListEvent(), ms);
  // An empty list is allowed after the first request, as long as asking again fills it.
  if (!model.uiState.wifiList.length) await send(new events.GetWifiListEvent(), 5000);
  expect(model.uiState.wifiList).toHaveLength(5);
  // Three successes mean that the app still speaks the current dialect. If it had taken the
  // machine for an old one, there would be just one.
  expect(await send(new events.SetWifiEvent('Workshop', WIFI_PASSWORD), SOON)).toHaveLength(3);
});

test('the end of pairing is asked for twice and waits no longer than 2 s', async () => {
  start('current');
  await listNetworks();
  // The machine hears nothing from here on, so no answer can end the wait early. Just before 2 s
  // both requests are out and the promise is open; at 2 s it resolves.
  const received = vi.spyOn(machine, 'receive').mockImplementation(() => {});
  let isOver = false;
  void model.sendBleDisconnectCommand().then(() => {
    isOver = true;
  });
  await pass(1999);
  expect([received.mock.calls.length, isOver]).toEqual([2, false]);
  await pass(1);
  expect(isOver).toBe(true);
});

test('the native screens pick the machine themselves and are given texts', async () => {
  start('current', true);
  await send(new events.CheckPermissionEvent());
  // This search runs without effects. What it finds appears in the state, from which the screen
  // picks a machine.
  expect(await send(new events.ScanDeviceEvent(), 40_000)).toEqual([]);
  expect(model.uiState.deviceList).toMatchObject([{ name: 'Tarvo-1', rssi: -50 }]);
  await send(new events.ConnectDeviceEvent(machine.uuid, machine.name), 2000);
  await send(new events.StartBleConfigWifiEvent(), 10);
  await send(new events.SetWifiEvent('Workshop', 'wrong password'), SOON);
  // translate is a stub that returns the key, so the expectation shows which text was chosen.
  expect(model.uiEffect.setWifiFailed?.error.desc).toBe('text of t7k_app.error_bind_wifi_b5');
});

test('the native screens are told why a machine is not connected while Bluetooth is off', async () => {
  start('current', true);
  vi.spyOn(model.services.phone, 'bluetooth').mockReturnValue({
    isOpenBluetooth: async () => false,
  } as never);
  expect(await send(new events.ConnectDeviceEvent(machine.uuid, machine.name))).toEqual(['connectFailed -1']);
  expect(model.uiEffect.connectFailed?.desc).toBe('text of t7k_app.bluetooth_not_open');
});

test('a machine that an earlier set-up has found is set up without another search', async () => {
  start('current', true);
  await send(new events.ScanDeviceEvent(), 500);
  await send(new events.DisconnectDeviceEvent());
  // The second model gets the services of the first, and it connects without a search of its own.
  // Since effects are still watched on the first model only, the test looks at the state.
  const { services } = model;
  model.onDestroy();
  model = new BleConfigWifiViewModel(services, true);
  await send(new events.CheckPermissionEvent());
  await send(new events.ConnectDeviceEvent(machine.uuid, machine.name), 2000);
  await send(new events.StartBleConfigWifiEvent(), 10);
  expect(model.uiState).toMatchObject({ connectStatus: 'CONNECTED', isOldDevice: false });
});

test.each([
  ['as it lists its networks', new events.GetWifiListEvent()],
  ['on its way into the Wi-Fi', new events.SetWifiEvent('Never answers', WIFI_PASSWORD)],
  ['on its way into the account', new events.BindDeviceEvent()],
])('a machine that is lost %s does not fail the next set-up', async (_, step) => {
  start('current', true);
  await send(new events.CheckPermissionEvent());
  await send(new events.ScanDeviceEvent(), 500);
  const connectAndStart = async () => {
    await send(new events.ConnectDeviceEvent(machine.uuid, machine.name), 2000);
    await send(new events.StartBleConfigWifiEvent(), 10);
  };
  await connectAndStart();
  // 100 ms is too short for any of these steps to finish, so the link breaks in the middle of it.
  await send(step, 100);
  machine.disconnect();
  await connectAndStart();
  // Long enough for the timeouts of the abandoned step to run out. If one still counted, it would
  // report a failure or stop the list of the new set-up.
  await pass(90_000);
  expect(news()).toEqual([]);
  expect(model.uiState.isGettingWifiList).toBe(false);
  expect(await send(new events.SetWifiEvent('Workshop', WIFI_PASSWORD), SOON)).toHaveLength(3);
});

test('a set-up whose machine is lost before it has answered does not count as started after the next connection', async () => {
  start('current', true);
  await send(new events.CheckPermissionEvent());
  await send(new events.ScanDeviceEvent(), 500);
  // 5 s is longer than the 3 s after which a start without an answer counts as finished, so a
  // leftover of the first start would show up among the effects.
  const connectSlowly = () => send(new events.ConnectDeviceEvent(machine.uuid, machine.name), 5000);
  await connectSlowly();
  void model.sendEvent(new events.StartBleConfigWifiEvent());
  machine.disconnect();
  expect(await connectSlowly()).toEqual(['hasFoundDevice', 'connectSuccess']);
});

test('a link that breaks at once is no success', async () => {
  start('current', true);
  await send(new events.CheckPermissionEvent());
  await send(new events.ScanDeviceEvent(), 500);
  await send(new events.ConnectDeviceEvent(machine.uuid, machine.name), 1500);
  // What came before the break has been dropped by send. Afterwards no connectSuccess may follow,
  // and the status has to be DISCONNECTED.
  machine.disconnect();
  await pass(1000);
  expect([model.uiState.connectStatus, ...news()]).toEqual(['DISCONNECTED']);
});

test('switching Bluetooth off ends the link, also on a phone that does not report it', async () => {
  start('current');
  await connect();
  const settings = vi.spyOn(model.services.phone, 'bluetooth');
  // A phone that can't say whether Bluetooth is on is no reason to end a working link. Only a
  // clear "off" does that, in the second half.
  settings.mockReturnValue({ isOpenBluetooth: () => Promise.reject(new Error('timeout')) } as never);
  await send(new events.CheckPermissionEvent());
  expect(model.uiState.connectStatus).toBe('CONNECTED');
  settings.mockReturnValue({ isOpenBluetooth: async () => false } as never);
  await send(new events.CheckPermissionEvent());
  expect(model.uiState.connectStatus).toBe('DISCONNECTED');
  settings.mockRestore();
  await send(new events.ResetStateEvent(false));
  await connect();
});

test.each([
  ['fails', () => Promise.reject('the phone took too long')],
  ['answers that there is none', async () => false],
])(
  'a machine that is gone before it is linked is reported, though the phone only %s',
  async (_, connectDevice) => {
    start('current');
    // Replaced after start, which has built the link. The search still finds the machine, and then
    // both a rejection and a plain false have to end as the same failure.
    model.services.link.connectBlueToothDevice = connectDevice;
    await send(new events.CheckPermissionEvent());
    expect(await send(new events.ScanAndConnectDeviceEvent('Tarvo'), 7000)).toEqual([
      'hasFoundDevice',
      'connectFailed -1',
    ]);
    expect(model.uiState.connectStatus).toBe('DISCONNECTED');
  },
);

test.each([4900, 5100])('leaving the search after %i ms leaves the machine free for others', async (ms) => {
  start('current');
  await send(new events.CheckPermissionEvent());
  await send(new events.ScanAndConnectDeviceEvent('Tarvo'), 200 + ms);
  await send(new events.DisconnectDeviceEvent(), 500);
  await send(new events.ResetStateEvent(), 5000);
  // The machine is pairing throughout this test, so it is findable exactly when it holds no link.
  // A connection that was still under way when the user left must not remain.
  expect(machine.isFindable).toBe(true);
});

test('unbinding tells apart whether the cloud refuses it or does not answer', async () => {
  start('current');
  // A request that gets no answer gives -2 and leaves the user signed in. An answer with code
  // 20101 gives -1 and also signs the user out. Neither needs a connected machine.
  requestCloud = () => Promise.reject(new HttpError('timeout', 'ECONNABORTED'));
  expect(await send(new events.UnBindDeviceEvent('77'))).toEqual(['unBindFailed -2']);
  requestCloud = () => ({ code: 20101 });
  expect(await send(new events.UnBindDeviceEvent('77'))).toEqual(['logout', 'unBindFailed -1']);
  expect(model.services.logout).toHaveBeenCalled();
});

/*
 * Runs the extension service against a fake world with two machines and checks what the native
 * side is told. Every notification lands in `notices`, from which `told` takes those of one name
 * after pending work has settled. A typical test connects a machine, drains what that caused,
 * makes a change and then compares the notifications that are new. Time is faked throughout, so
 * throttling and running times are driven by hand. `createService` has to run inside a test, after
 * the routes have been set.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { shallowReactive } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { type ExtMessage, ExtMessageType } from '@/ext-framework/contract/ext-messages';
import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import { type BridgeNotification, setNotificationRoutes } from '@/main/device-src-bridge/core/notifications';
import { createWorld, FakeMachine } from '../../device/manager/fake-world';
import { startTellingNative } from '../pushes/native-side';
import type { DeviceLogServices } from './device-log';
import { KwsExtService } from './kws-ext-service';

type Uploader = Awaited<ReturnType<DeviceLogServices['createUploader']>>;

/**
 * Replaced rather than emptied by `told` and by some tests. The route reads the variable at each
 * notification, so it always fills the current array.
 */
let notices: BridgeNotification[];

beforeEach(() => {
  vi.useFakeTimers();
  notices = [];
  startTellingNative();
  setNotificationRoutes({ client: () => ({ bridgeNotify: (notice) => notices.push(notice) }) });
});
// Routes are module state and would otherwise carry over into the next test.
afterEach(() => {
  setNotificationRoutes({});
  vi.useRealTimers();
});

/** What the native side was told under this name since the last call. */
async function told(name: string): Promise<unknown[]> {
  // Lets pending dynamic imports finish and then runs what is due now, without moving the clock.
  // Pushes that the test has just caused have then arrived.
  await vi.dynamicImportSettled();
  await vi.advanceTimersByTimeAsync(0);
  const payloads = notices.filter((notice) => notice.name === name).map(({ payload }) => payload);
  // Only the notifications of this name are taken out. Those of other names stay for later calls.
  notices = notices.filter((notice) => notice.name !== name);
  return payloads;
}

async function createService(upload: Uploader['upload'] = vi.fn()) {
  const machine = new FakeMachine('LR330', 'A');
  const world = await createWorld({
    '10.0.0.2': machine,
    '10.0.0.3': new FakeMachine('LR330', 'B'),
  });
  // Writing a field of such a row can be observed, which the test of the list's pace depends on.
  const rows = world.rows.map((row) => shallowReactive(row));
  const service = new KwsExtService({
    deviceManager: world.manager,
    onlineDeviceManager: {
      deviceList: rows,
      allDevices: world.rows,
      scanDevice: async () => {},
      stopScanDevice() {},
    },
    mqttClient: { mqttConnected: true },
    localization: { local: 'en', supportLangs: [{ lang: 'en' }], updateLocal: async (lang) => lang },
    deviceLog: {
      download: async () => new Blob(['log'], { type: 'text/plain' }),
      createUploader: async () => ({ upload }),
      getUserToken: async () => 'token',
      // With no host type the log service falls back to `kws`, hence the app name `orvel-mobile`
      // in the upload test.
      getHostType: async () => undefined,
    },
  });
  // The members are added only after the tap has resolved, so the machine is connected before it
  // has them. Whatever looks at them during the connection misses them.
  const connect = async (row: number, members: object = {}) => {
    const ext = await world.tap(world.rows[row]);
    return Object.assign(ext, { allFeatureSupports: () => ({}), ...members });
  };
  return { service, world, connect, rows, machine };
}

const message = (eventType: string, payload = {}) =>
  ({ eventType, payload, source: 'LR330', timestamp: 0 }) as ExtMessage;

test('the list goes out a few times a second at most, and its last state always', async () => {
  const { rows } = await createService();
  // Drains the first list, so that only those caused by the changes are counted.
  await told('onlineDeviceList');
  // Twenty changes 50 ms apart span one second. The extra 500 ms afterwards give the last state
  // time to go out.
  for (let change = 1; change <= 20; change++) {
    rows[0]!.wifi = `network ${change}`;
    await vi.advanceTimersByTimeAsync(50);
  }
  await vi.advanceTimersByTimeAsync(500);
  const lists = await told('onlineDeviceList');
  expect(lists.length).toBeLessThan(5);
  expect(lists.at(-1)).toMatchObject([{ wifi: 'network 20' }, {}]);
});

test('every message of an extension reaches the native side, but for those of the page alone', async () => {
  const { service } = await createService();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await told('mqttConnected');
  // These types are dropped silently, while the unknown one is dropped with a warning. The check
  // of the warnings at the end tells the two apart.
  const pageOnly = ['ext:processing:step', 'ext:processing:time', 'ext:processing:upload-progress'];
  const unknown = ['ext:device:error'];
  // Goes through the whole enum, so a type added later fails here until it is either pushed or
  // listed above.
  for (const type of Object.values(ExtMessageType)) {
    // Starts afresh for each type, so the payload found can only come from this message.
    notices = [];
    service.distributeExtensionMessage(message(type, { type }));
    await told('');
    const isPushed = ![...pageOnly, ...unknown].includes(type);
    expect(
      notices.map(({ payload }) => payload),
      type,
    ).toEqual(isPushed ? [{ type }] : []);
  }
  // The warning's arguments are a prefix, the text and the type; the first is ignored.
  const unknownTypes = warn.mock.calls.filter(([, text]) => text === 'Unknown event type');
  expect(unknownTypes.map(([, , type]) => type)).toEqual(unknown);
});

test('a new page resets what the last page has told the native side about machines', async () => {
  await createService();
  await told('');
  // If a name was sent more than once, the entry holds its last payload.
  expect(Object.fromEntries(notices.map(({ name, payload }) => [name, payload]))).toMatchObject({
    currentInstanceId: '',
    currentDeviceInfo: {},
    currentDeviceConnected: false,
    deviceData: {},
    latestConnectStatus: { connected: false },
    connectStatus: {},
    processingTaskList: { devices: [] },
  });
});

test('a state is sent once, however often it is written again', async () => {
  const { connect } = await createService();
  const ext = await connect(0, { allFeatureSupports: () => ({ camera: true }) });
  await told('');
  notices = [];
  ext.deviceInfo = { version: '1' };
  await told('');
  // A new object with equal content. Comparing references would send everything a second time.
  ext.deviceInfo = { version: '1' };
  await told('');
  expect(notices.map(({ name }) => name).sort()).toEqual(['currentDeviceInfo', 'deviceData', 'featureGate']);
});

test('without a process manager the status word gives the state, and each state is sent once', async () => {
  const { service, connect } = await createService();
  const ext = await connect(0);
  service.subscribeProcessingState();
  // Three writes but two states: the repeated `START_PROCESS` must not be sent again.
  for (const currentStatus of ['START_PROCESS', 'START_PROCESS', 'IDLE'] as const) {
    ext.deviceInfo = { currentStatus };
    await told('');
  }
  expect(await told('processingState')).toMatchObject([
    { stage: 'START_PROCESS', isProcessing: true, isConnected: true, snCode: 'A', instanceId: 'LR330:A' },
    { stage: 'IDLE', isProcessing: false },
  ]);

  const unsubscribe = vi.fn();
  const onStateChange = vi.fn((listener: (state: ProcessingStateSnapshot) => void) => {
    // The listener is called before `onStateChange` has returned, so the service must cope with
    // states that arrive before it holds the unsubscribe function. The second `IDLE` is a repeat
    // and is dropped.
    for (const stage of ['IDLE', 'IDLE', 'PAUSE_PROCESS']) listener({ stage } as ProcessingStateSnapshot);
    return unsubscribe;
  });
  await connect(1, { processManager: { onStateChange } });
  // It has got its process manager only after it became the current machine.
  await told('processingState');
  // Subscribing again makes the service pick up the process manager that was added after the
  // connection.
  service.subscribeProcessingState();
  expect(await told('processingState')).toEqual([{ stage: 'IDLE' }, { stage: 'PAUSE_PROCESS' }]);
  service.unsubscribeProcessingState();
  expect(unsubscribe).toHaveBeenCalledOnce();
});

/** Returns a function that makes the machine report its job. */
async function followJob() {
  const { service, connect } = await createService();
  let follow!: (state: Partial<ProcessingStateSnapshot>) => void;
  const onStateChange = (listener: typeof follow) => {
    follow = listener;
  };
  await connect(0, { processManager: { onStateChange } });
  // Has to come before the return: subscribing is what assigns `follow`, and its value is handed
  // out here.
  service.subscribeProcessingState();
  return follow;
}

test('the native side is told as soon as known whose job a machine has, and that it is connected', async () => {
  const follow = await followJob();
  // The upload counts as complete at 100. In the second report below it is at 1, so that state is
  // held back although `isLocalTask` has changed.
  const found = { stage: 'BEFORE_START', isProcessing: true, uploadProgress: 100 } as const;
  follow({ ...found, isLocalTask: false });
  // The user sends his own job, but the machine has not received anything yet.
  follow({ ...found, isLocalTask: true, uploadProgress: 1 });
  expect(await told('processingState')).toEqual([{ ...found, isLocalTask: false }]);
  // Now the upload is complete. The first report is sent and the identical second one is not.
  for (const isLocalTask of [true, true]) follow({ ...found, isLocalTask });
  expect(await told('processingState')).toEqual([{ ...found, isLocalTask: true }]);
  // Losing the connection and regaining it are both sent; the last `true` repeats what is known.
  for (const isConnected of [false, true, true]) follow({ ...found, isLocalTask: true, isConnected });
  expect(await told('processingState')).toMatchObject([{ isConnected: false }, { isConnected: true }]);
});

test('the running time of a job is sent again when the machine corrects it, but not as it runs on', async () => {
  const follow = await followJob();
  // A minute passes between the reports. After 400,000 ms the next is expected at 460,000, which
  // matches and is not sent. Another minute later 520,000 would be due, so 260,000 is a correction
  // and goes out.
  for (const elapsedTimeMs of [400_000, 460_000, 260_000]) {
    follow({ stage: 'START_PROCESS', isProcessing: true, uploadProgress: 100, elapsedTimeMs });
    await vi.advanceTimersByTimeAsync(60_000);
  }
  expect(await told('processingState')).toMatchObject([
    { elapsedTimeMs: 400_000 },
    { elapsedTimeMs: 260_000 },
  ]);
});

test('the estimate of a large job is sent, though it is ready only when the job already runs', async () => {
  const follow = await followJob();
  // The stage never changes here, so the arrival of the estimate alone has to cause the second
  // push. The repeated 2400 causes none.
  for (const estimatedTimeSec of [null, 2400, 2400]) {
    follow({ stage: 'START_PROCESS', isProcessing: true, uploadProgress: 100, estimatedTimeSec });
  }
  expect(await told('processingState')).toMatchObject([
    { estimatedTimeSec: null },
    { estimatedTimeSec: 2400 },
  ]);
});

test('the job of another machine is not shown as that of the current one', async () => {
  const { service, connect } = await createService();
  const ext = await connect(0);
  ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  service.subscribeProcessingState();
  await told('processingState');
  // Delivers a finished job under the given instance id and returns the stages sent because of it.
  const stages = async (instanceId: string) => {
    service.distributeExtensionMessage(
      message('ext:processing:state', { instanceId, stage: 'FINISH_PROCESS' }),
    );
    return (await told('processingState')).map((state) => (state as ProcessingStateSnapshot).stage);
  };
  // The other machine's state is passed on, but that of the current machine follows at once. The
  // native side thus ends up with `START_PROCESS`. For the current machine's own message no
  // correction follows.
  expect(await stages('PV220:B')).toEqual(['FINISH_PROCESS', 'START_PROCESS']);
  expect(await stages(ext.instanceId)).toEqual(['FINISH_PROCESS']);
});

test.each(['no other machine', 'a heat press, which has no jobs'])(
  'the job of a machine that the user has left for %s is not shown as running, though that is still connected',
  async (next) => {
    const { service, connect, world } = await createService();
    const ext = await connect(0);
    ext.deviceInfo = { currentStatus: 'START_PROCESS' };
    service.subscribeProcessingState();
    await told('processingState');
    // This promise never settles. The last check needs the machine that was left to be still
    // connected.
    world.world.unattended = new Promise(() => {});
    if (next === 'no other machine') service.clearDevice();
    else await connect(1);
    // The machine's own status word is still `START_PROCESS`, so this state can't be a copy of it.
    // Exactly one state is expected, with nothing from the next machine.
    const left = { instanceId: 'LR330:A', stage: 'DISCONNECT', isConnected: false, isProcessing: false };
    expect(await told('processingState')).toMatchObject([left]);
    expect(ext.connected).toBe(true);
  },
);

test('a report of the state alone keeps everything else that the native side knows of the machine', async () => {
  const { connect } = await createService();
  const ext = await connect(0);
  // The report carries only the id and the status. The serial number and the device id expected
  // below must come from what was known before, so the report has to be merged and must not
  // replace it.
  ext.emit('UPDATE_DEVICE_INFO', { instanceId: ext.instanceId, currentStatus: 'START_PROCESS' });
  const known = { [ext.instanceId]: { snCode: 'A', id: '1', currentStatus: 'START_PROCESS' } };
  expect((await told('deviceData')).at(-1)).toMatchObject(known);
});

test('the task lists of all connected devices are sent together', async () => {
  const { world, connect } = await createService();
  // Takes out the empty list that is pushed at the start, leaving just the three pushes compared
  // below.
  await told('processingTaskList');
  const processingTaskBridge = {
    onTaskListSnapshotChange(listener: (snapshot: object) => void) {
      // Calls back during the subscription and with no fields at all. The defaults then give empty
      // lists and an `updatedAt` of 0.
      listener({});
      return () => {};
    },
  };
  for (const row of [0, 1]) {
    const ext = await connect(row, { processingTaskBridge });
    // Any change makes the app look at the lists again.
    world.manager.sessionRegistry.updateStatus(ext.instanceId, {
      ...world.manager.latestConnectStatus!,
    });
    await told('');
  }
  world.manager.sessionRegistry.remove('10.0.0.2-1');
  // One push for each step: A is connected, B joins it, A is removed. Each push holds the full set
  // and not just the change.
  const lists = await told('processingTaskList');
  expect(lists.map((list) => (list as { devices: { snCode: string }[] }).devices)).toEqual([
    [{ snCode: 'A', deviceId: '1', processing: [], history: [], updatedAt: 0 }],
    [expect.objectContaining({ snCode: 'A' }), expect.objectContaining({ snCode: 'B' })],
    [expect.objectContaining({ snCode: 'B' })],
  ]);
});

test('keys and head of the current machine are followed, and no other machine’s', async () => {
  const { connect } = await createService();
  const first = await connect(0);
  await told('');
  // Makes the second machine the current one, so the key press of the first one below must go
  // unreported.
  const current = await connect(1);
  await told('');
  first.emit('SHOERT_PRESS', '1');
  current.emit('SHOERT_PRESS', '2');
  current.emit('LONG_PRESS', '3');
  // No button is reported for this code on a long press, so only two of the current machine's
  // three presses show up.
  current.emit('LONG_PRESS', '5');
  // The keys differ in case on purpose: `X` and `y` both have to arrive in lower case, and 1.234
  // is rounded to 1.23.
  current.emit('autoReportPoint', { X: 1.234, y: 5 });
  expect(await told('deviceButton')).toEqual([
    { press: 'short', button: 'walkBorder' },
    { press: 'long', button: 'pedal' },
  ]);
  expect(await told('fennowmLaserHeadPosition')).toEqual([{ x: 1.23, y: 5 }]);
});

// In the first case 0.5 gives 45 once, 1 gives 90, and half of the upload adds 5 to make 95. In
// the second case the device reports nothing, so the upload's 50 is shown unscaled. Success
// carries a progress of 0.
test.each([
  { fractions: [0.5, 0.5, 1], progress: ['get 0', 'get 45', 'get 90', 'upload 95', 'success 0'] },
  { fractions: [], progress: ['get 0', 'upload 50', 'success 0'] },
])('a log that is fetched with $fractions is reported as $progress', async ({ fractions, progress }) => {
  const upload = vi.fn<Uploader['upload']>(async (_token, _app, _file, _path, options) => {
    options!.callback!.onProgress!(50);
    options!.callback!.onSuccess!('https://cloud/log');
  });
  const { service, connect } = await createService(upload);
  await connect(0, {
    async getDeviceLog(onProgress: (fraction: number) => void) {
      for (const fraction of fractions) onProgress(fraction);
      // The path ends in a slash and so yields no file name. The storage key checked below
      // therefore ends in the default name.
      return 'http://10.0.0.2/logs/';
    },
  } satisfies Partial<Ext>);
  await service.uploadDeviceLog();
  const statuses = (await told('deviceLogStatus')) as { status: string; progress: number }[];
  expect(statuses.map((it) => `${it.status} ${it.progress}`)).toEqual(progress);
  expect(upload.mock.lastCall!.slice(0, 2)).toEqual(['token', 'orvel-mobile']);
  expect(upload.mock.lastCall![3]).toMatch(/^\d{4}-\d\d-\d\d\/LR330_firmware_log_\d+_device-log\.txt$/);
});

test('a machine that can’t be reached is reported as such, and connects once it is back', async () => {
  const { service, world, machine } = await createService();
  const [row] = world.rows;
  const { instanceId } = await service.connectExt(row!);
  machine.unplug();
  const gone = { code: 'COMMON_DISCONNECTED' };
  // All three ways to connect must fail with the same code, whether they start from a row, an
  // address or an instance id.
  await expect(service.connectExt(row!)).rejects.toMatchObject(gone);
  await expect(service.connectExtSimple({ ip: row!.ip })).rejects.toMatchObject(gone);
  await expect(service.reconnectDevice(instanceId)).rejects.toMatchObject(gone);
  machine.isPluggedIn = true;
  // Nothing asks for a connection again; the service has to get it back by itself. `waitFor` moves
  // the fake clock on while it polls.
  await vi.waitFor(() => expect(service.connected()).toBe(true));
});

test('a log that can’t be fetched is reported as failed', async () => {
  const { service } = await createService();
  // No machine was connected. The call still resolves, and the failure is the only status, because
  // the check for a device comes before the first `get` report.
  await service.uploadDeviceLog();
  expect(await told('deviceLogStatus')).toMatchObject([
    { status: 'fail', failReason: 'no device is connected' },
  ]);
});

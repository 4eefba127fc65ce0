/*
 * Checks what the native clients send to the hub and what they make of answers and events. Most
 * tests replace `hub.request` with a queue of prepared answers, so no phone is needed, and feed
 * events in through `push`. The drawing test uses its own hub with a simulated phone and fake
 * timers, because there the order and timing of requests matter.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { MiddleCenter } from '../../bridge/hub';
import { AdClient } from './ad';
import { AlgorithmKitClient } from './algorithm-kit';
import { AppClient } from './app';
import { ConfigWifiClient } from './config-wifi';
import { DiscoveryClient } from './discovery';
import { FontClient, ImageClient } from './media';
import { NativeActionsClient } from './native-actions';
import { OpenedFileClient } from './opened-file';
import { OrderDatabaseClient, ProcessTaskClient } from './tasks-and-orders';
import { ThrenwickClient } from './threnwick';
import { PermissionClient, WifiClient } from './wifi';

let hub: MiddleCenter;
let answers: unknown[];

beforeEach(() => {
  hub = new MiddleCenter();
  answers = [];
  // Each request takes the next entry of `answers`. An Error is thrown as a failed call, and an
  // empty queue answers undefined, which is enough for tests that look at the request alone.
  vi.spyOn(hub, 'request').mockImplementation(async () => {
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    return answer as never;
  });
  // Relative paths are resolved against this folder, so 'in' is expected as '/data/app/in', while
  // a path already inside it is expected unchanged.
  vi.stubGlobal('appDataPath', '/data/app');
});

afterEach(() => {
  // The drawing test switches to fake timers; left on, they would stall later tests that wait for
  // real ones.
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Events enter through the hub, so these tests also cover the way from the service name to the
 * right client.
 */
const push = (service: string, eventName: string, data: unknown) =>
  hub.processEvent({ service, eventName, data });

type Client = new (hub: MiddleCenter) => object;

const texts = [1, 2, 3, 4, 5];
const genGCode = { inputDir: 'in', outputFile: 'out.gc' };
const rotation = { dstPath: 'd', imgPath: 's', angle: 90, dstH: 2, dstW: 1 };

// The rows cover the places where the request differs from the call: another method name, defaults
// that are filled in, ids turned into strings, and named options put into a fixed order. In
// 'ResizeRoteImgSync', for example, the width 1 goes before the height 2, although the options
// name them the other way round.
it.each<[Client, operation: string, args: unknown[], method: string, params: unknown, timeout?: number]>([
  [AppClient, 'openBrowser', ['http://a'], 'openBrowser', ['http://a'], 1000],
  [AppClient, 'updateAppInGooglePlay', [], 'updateAppVersion', [], 5000],
  [AppClient, 'updateAppInGooglePlay', ['2'], 'updateAppVersion', ['2'], 5000],
  [ImageClient, 'imageOptimize', ['a.png'], 'imageOptimize', ['a.png', 0], 15_000],
  [FontClient, 'getFontPaths', [], 'getFontPaths', ['vyxfetch://vyxfile'], 15_000],
  [WifiClient, 'getWifiList', [], 'getWifiList', '', 10_000],
  [PermissionClient, 'grantCameraPermission', [], 'grantCameraPermission', [], 600_000],
  [ConfigWifiClient, 'isOpenBluetooth', [], 'isOpenBluetoothIos', []],
  [ConfigWifiClient, 'connectBlueToothDevice', ['id'], 'connectBlueToothDevice', ['id'], 15_000],
  [OrderDatabaseClient, 'insertProcessRecord', texts, 'insertProcessRecord', ['1', '2', 3, 4, 5], 5000],
  [OrderDatabaseClient, 'getOffLineOrderList', [7], 'getOrdersByUploadStatus', ['7', false], 5000],
  [ProcessTaskClient, 'updateStatus', [7, 1], 'updateStatus', ['7', '1'], 5000],
  [NativeActionsClient, 'correctPicture', texts, 'correctPicture', [1, 2, 3, 4, 5, [], '', '', 0], 3_600_000],
  [
    AlgorithmKitClient,
    'genGCode',
    [genGCode],
    'genGCode',
    ['/data/app/in', '/data/app/out.gc', 'genGCodeSync', 'manifest.json', 1, ''],
    600_000,
  ],
  [
    AlgorithmKitClient,
    'generatePrnSync',
    [{ inputPath: 'i', prnConfigName: 'c', outputPath: 'o' }],
    'generatePrnSync',
    ['i', 'c', 'o'],
    86_400_000,
  ],
  [AlgorithmKitClient, 'correct_halvik', [1, 2, '', 4, 5], 'correct_halvik', [1, 2, 0, 4, 5], 15_000],
  [AlgorithmKitClient, 'ResizeRoteImgSync', [rotation], 'ResizeRoteImgSync', ['s', 1, 2, 0, 90, 'd'], 60_000],
  [
    AlgorithmKitClient,
    'correctImage',
    [{ imagePath: 'i', jsonPath: 'j', calibPath: 'c' }],
    'correct_lr320',
    ['/data/app/i', '/data/app/c', '/data/app/j'],
    60_000,
  ],
  [
    AlgorithmKitClient,
    'svgJsonToPng',
    [{ svgJsonPath: '/data/app/a.json', pngDir: 'png' }],
    'svgJsonToPng',
    ['/data/app/a.json', '/data/app/png'],
    30_000,
  ],
  [
    AlgorithmKitClient,
    'zqmHandle',
    [
      'GCodeTimeEstimateSync',
      { settingType: 6, motionVersion: 2, paths: [{ attributeName: 'gcodePath', value: 'g' }] },
    ],
    'estimatedTime',
    ['g', 6, 0, '', 2],
    300_000,
  ],
])('%o sends %s(%j)', async (Service, operation, args, method, params, timeout) => {
  // The operations are looked up by name, so the types of the arguments in the rows are not
  // checked by the compiler.
  const client = new Service(hub) as Record<string, (...args: unknown[]) => unknown>;
  await client[operation]!(...args);
  expect(hub.request).toHaveBeenCalledWith(expect.objectContaining({ method, params, timeout }));
});

it('sends nothing for Android outside of Android', async () => {
  const ad = new AdClient(hub);
  const results = [
    ad.enableBar(true),
    ad.is32Inch(),
    ad.downloadApk('u'),
    new WifiClient(hub).getWifiSignalLevel(),
  ];
  // Outside of Android these calls still resolve, with fixed values, so callers need no platform
  // check of their own.
  expect(await Promise.all(results)).toEqual([undefined, false, undefined, 4]);
  expect(hub.request).not.toHaveBeenCalled();
});

it('answers nothing in place of failures that nobody expects', async () => {
  // One failure for each call below: the first is turned into null, the second reaches the caller.
  answers = [new Error(), new Error()];
  const tasks = new ProcessTaskClient(hub);
  await expect(tasks.getMinimizedTask()).resolves.toBeNull();
  await expect(tasks.getAll()).rejects.toThrow();
});

it('changes the cut paths one by one and reports the first failure', async () => {
  const kit = new AlgorithmKitClient(hub);
  // All three files are processed, but the result keeps the first code that is not 0: 0 gives way
  // to 3, and 5 no longer replaces it.
  answers = [{ code: 0 }, { code: 3 }, { code: 5 }];
  const kerfData = ['a', 'b', 'c'].map((id) => ({ id, kerfDistance: 0.1 }));
  await expect(kit.kerf({ kerfData, dstDir: 'job' })).resolves.toEqual({ code: 3 });
  const file = '/data/app/job/c.svg';
  expect(hub.request).toHaveBeenLastCalledWith(expect.objectContaining({ params: [file, 0.1, file] }));

  answers = [new Error('busy')];
  await expect(kit.kerf({ kerfData, dstDir: 'job' })).resolves.toBeUndefined();
  // Three requests from the first run and one from the second: the failure at file 'a' ends the
  // loop, so 'b' and 'c' are not sent.
  expect(hub.request).toHaveBeenCalledTimes(4);
});

it.each<[string, (kit: AlgorithmKitClient, path: string) => Promise<unknown>]>([
  ['drawings', (kit, svgJsonPath) => kit.svgJsonToPng({ svgJsonPath, pngDir: '' })],
  ['photos', (kit, path) => kit.bitmap_resize(path, 9, 9, 3, 3)],
])(
  'the %s of a job wait for the drawing kit, which may still draw those of the last job',
  async (_, make) => {
    // Has to come before the first drawing, so that its time limits run on the fake clock.
    vi.useFakeTimers();
    const phone = new MiddleCenter();
    const drawn: string[] = [];
    // How long the phone takes for each request, in the order in which requests reach it. The
    // first and third outlast the 30 seconds that the app waits.
    const seconds = [40, 1, 1000, 1];
    phone.delegate = {
      request({ id, params }) {
        const draw = () => {
          drawn.push((params as string[])[0]!);
          phone.onResponse({ id, code: 0 });
        };
        // The delay is taken when the request arrives, not when the drawing ends, so a request
        // that is held back does not use up its entry early.
        setTimeout(draw, 1000 * seconds.shift()!);
      },
    };
    const kit = new AlgorithmKitClient(phone);
    // The rejection is caught at once, as it happens while the clock is being advanced and would
    // otherwise count as unhandled.
    const draw = (path: string) => make(kit, path).catch(() => 'too late');
    const first = draw('/data/app/1');
    await vi.advanceTimersByTimeAsync(30_000);
    await expect(first).resolves.toBe('too late');
    void draw('/data/app/2');
    // The second drawing is asked for at 30 s but held back until the first one ends at 40 s. It
    // then takes 1 s, so both are done at 41 s.
    await vi.advanceTimersByTimeAsync(11_000);
    expect(drawn).toEqual(['/data/app/1', '/data/app/2']);

    // A call that is never answered must not block the others for good.
    void draw('/data/app/3');
    // The third drawing starts at 41 s and is given up at 71 s. The fourth then waits at most 90
    // s, starts at 161 s and is done at 162 s, before the clock stops at 171 s. The third would
    // not be done until 1041 s.
    await vi.advanceTimersByTimeAsync(30_000);
    void draw('/data/app/4');
    await vi.advanceTimersByTimeAsync(100_000);
    expect(drawn.slice(2)).toEqual(['/data/app/4']);
  },
);

it('emits what machines answer to a search', async () => {
  const discovery = new DiscoveryClient(hub);
  const receiver = vi.fn();
  const once = vi.fn();
  // The listeners are set before the search, and `on` returns the client, so the calls can be
  // chained.
  discovery.on('receiver', receiver).once('receiver', once);
  await discovery.list();
  push('xnet', 'listenTcp', '10.0.0.7');
  push('xnet', 'sendUdpData', '{"ip":"10.0.0.8"}');
  // The first three are known empty answers, 'half {' is not JSON, and 'null' and '5' are JSON but
  // no records. None of them may reach a listener.
  for (const noise of ['', '\x0f', '\x0f\x12', 'half {', 'null', '5']) push('xnet', 'sendMulticast', noise);
  expect(receiver.mock.calls).toEqual([[{ ip: '10.0.0.7', type: 'UDP' }], [{ ip: '10.0.0.8' }]]);
  expect(once).toHaveBeenCalledOnce();
});

it('an empty Bluetooth message is not passed on', () => {
  const bluetooth = new ConfigWifiClient(hub);
  bluetooth.didReceiveDataHandler = vi.fn();
  bluetooth.didDiscoverDeviceHandler = vi.fn();
  for (const data of [null, []]) push('xconfigWifi', 'didReceiveData', data);
  push('xconfigWifi', 'didDiscoverDevice', null);
  // One message with content shows that the handler is connected, so the silence after the empty
  // ones has a meaning.
  push('xconfigWifi', 'didReceiveData', [0xf0]);
  expect(bluetooth.didReceiveDataHandler).toHaveBeenCalledExactlyOnceWith([0xf0]);
  expect(bluetooth.didDiscoverDeviceHandler).not.toHaveBeenCalled();
});

it('keeps what a report of the system does not mention', () => {
  // Both objects are taken out before the reports arrive, so the client has to update them in
  // place; replacing them would leave old values here.
  const { systemInfo, aoaConn } = new AdClient(hub);
  push('ad', 'systemInfo', { wifiInfo: { rssi: -40 } });
  push('ad', 'aoaConnected', { connected: true, ip: '10.0.0.9' });
  // The report names `rssi` alone; the other fields of `wifiInfo` and the whole `batteryInfo` must
  // survive it.
  expect(systemInfo.wifiInfo).toEqual({ description: 0, rssi: -40, signalLevel: 'MEDIUM', ssid: '' });
  expect(systemInfo.batteryInfo.percentage).toBe(-1);
  expect(aoaConn).toEqual({ connected: true, ip: '10.0.0.9', port: 28900, updateTime: expect.any(Number) });
});

it('follows a package update to its end', async () => {
  const threnwick = new ThrenwickClient(hub);
  const onProgress = vi.fn();
  const update = () => {
    answers = [true];
    return threnwick.updatePackageData(1, 2, 3, 4, onProgress);
  };
  // Not awaited yet: the promise settles with the 'result' event, which is pushed further down.
  // The events follow at once, so the client must be ready for them before it waits for its first
  // answer.
  const finished = update();
  push('thren_wick', 'updatePackageData', {
    type: 'progress',
    fileName: 'a',
    fileProgress: 5,
    totalProgress: 2,
  });
  push('thren_wick', 'updatePackageData', { type: 'result', code: 0 });
  await expect(finished).resolves.toEqual({ type: 'result', code: 0 });
  // The result event ends the update but is not reported as progress, so there is one call, with
  // the file's progress before the total.
  expect(onProgress.mock.calls).toEqual([['a', 5, 2]]);

  const canceled = update();
  // Code -2 stands for a cancelled update and rejects, unlike code 0 above, which resolves with
  // the event itself.
  push('thren_wick', 'updatePackageData', { type: 'result', code: -2 });
  await expect(canceled).rejects.toMatchObject({ name: 'CanceledError' });
});

it.each([
  ['http://localhost/?x=1&fileUrl=%2Fdata%2Fa%20b.svg#/device/home', '/data/a b.svg'],
  ['http://localhost/?fileUrl=100%.svg', '100%.svg'],
  ['http://localhost/?fileUrls=a', ''],
])('%s was opened with the file "%s"', (address, file) => {
  const client = new OpenedFileClient(hub);
  // The rows show that an encoded path is decoded and cut before the '#', that a stray '%' leaves
  // the text as it is instead of throwing, and that the similar name `fileUrls` does not count.
  client.parseOpenFilePath(address);
  expect(client.getFile()).toBe(file);
});

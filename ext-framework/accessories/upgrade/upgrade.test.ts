/*
 * Plays whole accessory updates against a fake machine whose calls are mocks and whose clock is
 * moved by the code's own waits. `createMachine` builds the machine, and its `burn` runs the
 * upload hook directly, while tests of `upgrade` go through check, download and lock as a page
 * does. A test steers events through `clock.onTick`, which feeds reports, cuts the link or changes
 * the machine while the update waits. The expected times in the tables therefore follow from the
 * polling steps and limits of the code. Later tests lose the connection in the middle and look at
 * what the next one does.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { watchEffect } from 'vue';
import type { FirmwareFile } from '../../contract/firmware';
import { createFakeExt } from '../../core/fake-ext';
import type { DownloadedFirmware } from '../../firmware/accessory-hooks';
import { FirmwareService } from '../../firmware/firmware-service';
import { Accessories } from '../accessories';
import { systemClock } from '../clock';
import { createFakeClock } from '../fake-clock';
import { installAccessoryService } from '../install-accessory-service';
import { mergePurifierInfo, purifierOf } from '../purifier/purifier-record';

/**
 * Also a key of `platformAccessoryIds`, so the same file can take the platform route when the
 * config allows it.
 */
const PURIFIER = 'vyx-bigPurifier-firmware';
const NEW = '40.1.1.2';
/**
 * The checksum of the body that the stubbed fetch returns, so a download passes its check unless a
 * test changes the md5.
 */
const MD5_OF_ABC = '900150983cd24fb0d6963f7d28e17f72';

beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  // Makes a new response for each call, because a body can be read only once.
  vi.stubGlobal('fetch', async () => new Response('abc'));
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * The size is that of the three bytes in the blob. `burn` gives a total of 6, so this file is half
 * of the update.
 */
const fileFor = (id: string): DownloadedFirmware => ({
  id,
  url: 'http://packages/1',
  md5: MD5_OF_ABC,
  name: 'fw.bin',
  fileSize: 3,
  checked: true,
  blob: new Blob(['abc']),
});

/** A machine that reports these shares as its progress, one after the other. The last one is repeated. */
function createMachine(config: object = {}, shares: number[] = [1, 0.2, 0.6, 1], clock = createFakeClock()) {
  // The config chooses the route: the accessory platform, file transfer or, with neither flag,
  // port 8080.
  const ext = createFakeExt({
    definition: config,
    parts: {
      firmware: (owner) => new FirmwareService(owner),
      accessoryControl: (owner) => new Accessories(owner),
    },
  });
  installAccessoryService(ext, clock);
  // A copy, because the shares are taken out one by one and the caller's array must stay whole.
  const left = [...shares];
  // The order to install never settles here, so on the routes without the platform the end has to
  // be found by asking for the progress.
  const apis = {
    uploadAccessoryFirmware: vi.fn(async () => true),
    updateAccessoryFirmware: vi.fn(() => new Promise(() => undefined)),
    updateFirmWareProgress: vi.fn(async () => ({
      curr_progress: left.length > 1 ? left.shift() : left[0],
      total_progress: 1,
    })),
    updateFirmwareForV2Platform: vi.fn(async () => true),
    startAccessoryFirmwareUpgrade: vi.fn(async () => true),
    getAccessoriesListViaPlatform: vi.fn(async () => ({ 1: { dev_id: 69, status: true } })),
  };
  ext.apis = apis as never;
  ext.connected = true;
  // With a known version, `start` and `check` need no refresh. Tests of an unknown purifier take
  // this record away again.
  mergePurifierInfo(ext, { id: 'AA', purifierVersion: '40.1.1 1', connectedStatus: 'success' });
  vi.spyOn(ext, 'getPurifierInfo').mockResolvedValue({});
  const progress: number[] = [];
  const { firmwareHooks, firmwareUpgrade } = ext.accessories!;
  // Rounded to two decimals, so that the shares can be compared exactly.
  const burn = (id = PURIFIER) =>
    firmwareHooks.upload(fileFor(id), 0, 6, (share) => progress.push(Number(share.toFixed(2))));
  return { ext, clock, apis, burn, progress, hooks: firmwareHooks, upgrade: firmwareUpgrade };
}

// The leading 1 in the default shares belongs to an earlier update and must not appear. File
// transfer passes the machine's shares on as they are. Port 8080 takes the numbers as bytes of 6
// in total: 0.2 / 6 gives 0.03, 0.6 / 6 gives 0.1 and 1 / 6 gives 0.17.
test.each([
  ['over file transfer', { useAccessoryFileTransferUpgrade: true }, `${MD5_OF_ABC}.bin`, [0.2, 0.6, 1]],
  ['over port 8080', {}, 'fw.bin', [0.03, 0.1, 0.17]],
])('new firmware is installed %s', async (_, config, filename, shares) => {
  const { apis, burn, progress } = createMachine(config);
  expect(await burn()).toBe(true);
  expect(apis.uploadAccessoryFirmware).toHaveBeenCalledWith({
    data: expect.any(Blob),
    params: { filename, md5: MD5_OF_ABC },
    signal: expect.any(AbortSignal),
  });
  // The values of the board table together with the file name. Matched loosely, because file
  // transfer also sends them as data.
  const params = { machine: '212', type: '7360', blockID: '4528', offset: '2048', blockLen: '64', filename };
  expect(apis.updateAccessoryFirmware).toHaveBeenCalledWith(expect.objectContaining({ params }));
  expect(progress).toEqual(shares);
});

// The last column is the second at which waiting ends. The changes set in after second 12, so the
// lost machine is noticed at 15 and the missing purifier at 20.
test.each([
  ['the machine reports only an earlier update', [1], {}, 40],
  ['the update stands still', [1, 0.3], {}, 45],
  ['the machine is lost', [1, 0.1, 0.2, 0.3, 1], { connected: false }, 15],
  ['the purifier is unplugged', [1, 0.3], { deviceInfo: { PURIFIER_INFO_KEY: null } }, 20],
])('an update has failed when %s', async (_, shares, change, seconds) => {
  const { ext, clock, burn } = createMachine({}, shares);
  // Applied again at each later tick, so the loss is permanent.
  clock.onTick = (now) => now > 12_000 && Object.assign(ext, change);
  expect(await burn()).toBe(false);
  expect(clock.now()).toBe(seconds * 1000);
});

test.each([
  ['40.1.1 2', true],
  ['40.1.1 1', false],
  ['', false],
])(
  'after an update that nobody has seen, the purifier’s version "%s" tells whether it has worked: %s',
  async (purifierVersion, isBurnt) => {
    const { ext, burn } = createMachine({}, [1]);
    ext.firmware!.checkResult = { versionMap: { [PURIFIER]: NEW } } as never;
    vi.spyOn(ext, 'getPurifierInfo').mockResolvedValue({ purifierVersion });
    expect(await burn()).toBe(isBurnt);
  },
);

test('a refused upload is never installed', async () => {
  const { apis, burn } = createMachine();
  // The refusal comes as an answer of false, not as an error, and must still stop the order.
  apis.uploadAccessoryFirmware.mockResolvedValue(false);
  expect(await burn()).toBe(false);
  expect(apis.updateAccessoryFirmware).not.toHaveBeenCalled();
});

test('an upload that a lost machine never answers ends', async () => {
  const { ext, apis, burn } = createMachine();
  // Settles only through the signal. The listener is added before the link is cut, so an abort
  // that comes during that very call is not missed.
  const hang = ({ signal }: { signal: AbortSignal }) =>
    new Promise((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
      ext.updateDeviceInfo({ connected: false });
    });
  apis.uploadAccessoryFirmware.mockImplementation(hang as never);
  await expect(burn()).rejects.toMatchObject({ name: 'AbortError' });
});

const platform = { useAccessoryPlatformApi: true };

test.each([
  ['by itself', {}],
  ['on its platform', platform],
])('an update does not begin when a job has begun meanwhile (%s)', async (_, config) => {
  const { ext, apis, burn } = createMachine(config);
  // The job begins while the file is being uploaded, after any check made at the start. Both
  // upload calls get this behaviour, so one test covers both routes.
  const begin = async () => {
    ext.deviceInfo.currentStatus = 'START_PROCESS';
    return true;
  };
  apis.uploadAccessoryFirmware.mockImplementation(begin);
  apis.updateFirmwareForV2Platform.mockImplementation(begin);
  await expect(burn()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(apis.updateAccessoryFirmware).not.toHaveBeenCalled();
  expect(apis.startAccessoryFirmwareUpgrade).not.toHaveBeenCalled();
});

test('the reports of an accessory platform show how far an update is', async () => {
  const { clock, burn, hooks, progress } = createMachine(platform);
  // The empty array and "x" are no progress and are dropped. The others give 0.5 * 3 / 6 = 0.25
  // and 1 * 3 / 6 = 0.5, after the 0 that is shown at the beginning.
  const reports = [{ progress: '0.5' }, [], { progress: 'x' }, { dev_id: 69, progress: 1 }];
  clock.onTick = () => hooks.feedProgress(reports.shift());
  expect(await burn()).toBe(true);
  expect(progress).toEqual([0, 0.25, 0.5]);
});

test('an update goes on while the machine calls the accessory lost, as long as it makes progress', async () => {
  const { clock, apis, burn, hooks } = createMachine(platform);
  // From the second report on the list calls the accessory offline. Each report brings a new
  // share, which forgives the miss before a second one can follow.
  const shares = [0.1, 0.3, 0.5, 0.7, 1];
  clock.onTick = () => hooks.feedProgress({ progress: shares.shift() });
  apis.getAccessoriesListViaPlatform.mockImplementation(async () => ({
    1: { dev_id: 69, status: shares.length > 3 },
  }));
  expect(await burn()).toBe(true);
});

test('an accessory that restarts during its update does not count as lost, however many messages that causes', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The system clock replaces the fake one here, because a message has to arrive in the middle of
  // a sleep. Vitest moves its timers.
  const { apis, burn, hooks } = createMachine(platform, [], Object.assign(createFakeClock(), systemClock));
  let status = true;
  apis.getAccessoriesListViaPlatform.mockImplementation(async () => ({ 1: { dev_id: 69, status } }));
  const isBurnt = burn();
  // Long enough for the first regular look, which still finds the accessory online.
  await vi.advanceTimersByTimeAsync(4000);
  status = false;
  // The first message causes a look that misses the accessory. The second must not cause another,
  // or two misses within half a second would end the update.
  for (const _ of [1, 2]) {
    hooks.feedAccessoryMessageReport();
    await vi.advanceTimersByTimeAsync(500);
  }
  status = true;
  hooks.feedProgress({ progress: 1 });
  expect(await isBurnt).toBe(true);
});

// A refusal rejects before any waiting. A timeout leaves open whether the order arrived, so the
// reports are awaited and the 1 completes the update.
test.each([
  ['is refused', { code: 7 }, false],
  ['gets no answer', new Error('timeout'), true],
])(
  'an update through the accessory platform fails only if its order is really refused: it %s: %j, installed: %s',
  async (_, failure, isBurnt) => {
    const { clock, apis, burn, hooks } = createMachine(platform);
    apis.startAccessoryFirmwareUpgrade.mockRejectedValue(failure);
    clock.onTick = () => hooks.feedProgress({ progress: 1 });
    // A rejected burn is counted as not installed, so both rows can be compared with one value.
    expect(await burn().catch(() => false)).toBe(isBurnt);
  },
);

// Looks come every 3 seconds. Without a report, 15 seconds are not yet over the limit, but 18 are.
// An accessory that is there at 3 and missing at 6 and 9 is given up. A single report at 3 allows
// silence up to 33, so the look at 36 ends it.
test.each([
  ['nothing is reported', [true], [], 18_000],
  ['the accessory leaves', [true, false], [0.1], 9000],
  ['the accessory leaves, and its last report is repeated', [true, false], Array(300).fill(0.1), 9000],
  ['the reports end', [true], [0.1], 36_000],
])('a platform’s update ends when %s', async (_, states, reports, ms) => {
  const { clock, apis, burn, hooks } = createMachine(platform);
  // Keeps giving the last state once the others are used up.
  const isThere = () => (states.length > 1 ? states.shift()! : states[0]!);
  apis.getAccessoriesListViaPlatform.mockImplementation(async () => ({
    1: { dev_id: 69, status: isThere() },
  }));
  clock.onTick = () => hooks.feedProgress({ progress: reports.shift() });
  expect(await burn()).toBe(false);
  expect(clock.now()).toBe(ms);
});

test.each([
  ['the machine is asked', {}],
  ['the machine reports', platform],
])('an update goes on while the phone sleeps, where %s how far it is', async (_, config) => {
  const { clock, burn, hooks } = createMachine(config, [1, 0.2, 0.2, 0.2, 1]);
  // The third tick brings the nap and no report, so a look at the machine comes first. If the 600
  // seconds asleep counted, it would end the update as stalled.
  const reports = [0.2, undefined, undefined, 1];
  clock.onTick = () => {
    // When the phone wakes up, its timers run first, and the reports come after them.
    if (reports.length === 2) clock.nap(600_000);
    hooks.feedProgress({ progress: reports.shift() });
  };
  expect(await burn()).toBe(true);
});

test('the update of a slow purifier is followed to its end', async () => {
  // Ninety rising shares from 0 to 89/90. The 1 before them is left from an earlier update, and
  // the 1 after them is the real end.
  const shares = Array.from({ length: 90 }, (_, index) => index / 90);
  expect(await createMachine({}, [1, ...shares, 1]).burn()).toBe(true);
});

test.each([
  ['the machine is asked', {}],
  ['the machine reports', platform],
])('an update goes on after a gap of the network, where %s how far it is', async (_, config) => {
  const { clock, apis, burn, hooks } = createMachine(config, [1, 0.2, 0.4, 1]);
  let isGap = false;
  // Both ways of asking fail during the gap, so the test doesn't depend on which one the route
  // uses.
  for (const ask of [apis.updateFirmWareProgress, apis.getAccessoriesListViaPlatform]) {
    const answer = ask.getMockImplementation()!;
    ask.mockImplementation((async () => (isGap ? Promise.reject(new Error('timeout')) : answer())) as never);
  }
  clock.onTick = (now) => {
    // The gap lasts 48 seconds, longer than the 30 seconds of silence that the platform route
    // allows. It survives because a failed query moves the start of the silence forward.
    isGap = now > 12_000 && now < 60_000;
    if (!isGap) hooks.feedProgress({ progress: now < 60_000 ? 0.2 : 1 });
  };
  expect(await burn()).toBe(true);
});

// A timeout may be a gap in the network, so it is borne much longer than a refusal. The last
// column is an upper limit, not the exact end.
test.each([
  ['keeps silent', new Error('timeout'), 10_000, 630_000],
  ['refuses to tell', { code: 7 }, 0, 45_000],
])('the machine is free again if it %s how far an update is', async (_, failure, silence, most) => {
  const { clock, apis, burn } = createMachine();
  apis.updateFirmWareProgress.mockImplementation(async () => {
    // The fake time that passes before the failure, as with a real timeout.
    await clock.sleep(silence);
    throw failure;
  });
  expect(await burn()).toBe(false);
  expect(clock.now()).toBeLessThanOrEqual(most);
});

/**
 * Puts the purifier's firmware on offer. The blob is left out, since the download has to supply
 * it.
 */
function offer({ ext }: ReturnType<typeof createMachine>, change: Partial<FirmwareFile> = {}) {
  const { blob, ...file } = fileFor(PURIFIER);
  const found = {
    changeLog: [{ id: PURIFIER, en: '', zh: '', title: '', version: NEW }],
    versionMap: { [PURIFIER]: NEW },
    files: [{ ...file, ...change }],
  };
  return vi.spyOn(ext.firmware!, 'checkHasUpdate').mockImplementation(async () => {
    // Stored as well as returned, because `findOffer` reads the service's result and not the
    // answer of the check.
    ext.firmware!.checkResult = found as never;
    return found as never;
  });
}

test('the purifier is updated once, and asked for its version before the next offer', async () => {
  const machine = createMachine();
  const { ext, upgrade, apis } = machine;
  const ask = offer(machine);
  expect(await upgrade.check()).toMatchObject({ shouldUpdate: true, latestVersion: NEW });
  // Both starts wait for the same checks. The first then moves to download, and the second finds
  // that step and returns, hence the single upload.
  await Promise.all([upgrade.start(), upgrade.start()]);
  await vi.waitFor(() => expect(upgrade.status()).toMatchObject({ step: 'success', progress: 100 }));
  expect(apis.uploadAccessoryFirmware).toHaveBeenCalledOnce();
  expect(ext.getPurifierInfo).toHaveBeenCalled();
  // This check is answered by the shortcut after a success, so the service is still asked once in
  // all. The one after it asks again.
  expect(await upgrade.check()).toMatchObject({ shouldUpdate: false });
  expect(ask).toHaveBeenCalledOnce();
  await upgrade.check();
  expect(ask).toHaveBeenCalledTimes(2);
});

test.each([
  ['40.1.1 2', 'success'],
  ['40.1.1 1', 'failed'],
  ['', 'failed'],
])(
  'after an update that nobody has seen, a purifier that runs "%s" counts as: %s',
  async (purifierVersion, step) => {
    const machine = createMachine({}, [1]);
    const { ext, upgrade } = machine;
    const ask = offer(machine);
    const found = ask.getMockImplementation()!;
    // Offers nothing once the purifier's record shows the new version, so the outcome hangs on
    // what `getPurifierInfo` merges into it.
    ask.mockImplementation(async () => (purifierOf(ext)?.purifierVersion === '40.1.1 2' ? null : found()));
    vi.mocked(ext.getPurifierInfo).mockImplementation(async () =>
      mergePurifierInfo(ext, { purifierVersion }),
    );
    await upgrade.start();
    await vi.waitFor(() => expect(upgrade.status()).toMatchObject({ step }));
  },
);

test('a file with a wrong checksum never reaches the machine', async () => {
  const machine = createMachine();
  // Differs from the checksum of the downloaded body, so the update ends in the download step and
  // must still give back the lock.
  offer(machine, { md5: 'f00d' });
  await machine.upgrade.start();
  await vi.waitFor(() =>
    expect(machine.upgrade.status()).toMatchObject({ step: 'failed', error: 'download' }),
  );
  expect(machine.apis.uploadAccessoryFirmware).not.toHaveBeenCalled();
  expect(machine.ext.firmware!.lock.isHeld).toBe(false);
});

test('updates of a machine and its purifier shut each other out', async () => {
  const machine = createMachine();
  const { ext, upgrade } = machine;
  offer(machine);
  // Stands for an update of the machine itself. While it holds the lock, the purifier's start is
  // refused. Afterwards the purifier's update holds it and refuses others.
  const giveBack = ext.firmware!.lock.take();
  await expect(upgrade.start()).rejects.toMatchObject({ code: 'COMMON_FIRMWARE_UPGRADING' });
  giveBack();
  await upgrade.start();
  expect(() => ext.firmware!.lock.take()).toThrow(
    expect.objectContaining({ code: 'COMMON_FIRMWARE_UPGRADING' }),
  );
  await vi.waitFor(() => expect(ext.firmware!.lock.isHeld).toBe(false));
});

// In the last row the record is gone and the refresh brings nothing, so the purifier counts as
// disconnected although the machine is connected.
test.each([
  ['COMMON_DISCONNECTED', { connected: false }],
  ['COMMON_CLOUD_ONLY', { connector: { isCloudConnected: true } }],
  ['COMMON_DISCONNECTED', { deviceInfo: { PURIFIER_INFO_KEY: null }, getAccessories: async () => null }],
])('a start is refused with %s', async (code, change) => {
  const { ext, upgrade } = createMachine();
  Object.assign(ext, change);
  await expect(upgrade.start()).rejects.toMatchObject({ code });
  // A refusal comes before the first step, so the page still shows the offer.
  expect(upgrade.status()).toMatchObject({ step: 'changeLog' });
});

/** Stores values as a phone does. */
function keepNotes({ storage }: ReturnType<typeof createMachine>['ext']): void {
  // Kept for one test, so that what is stored before the link is lost can be read after it.
  const notes = new Map<string, unknown>();
  vi.spyOn(storage, 'get').mockImplementation((name) => notes.get(name) as never);
  vi.spyOn(storage, 'set').mockImplementation((name, value) => void notes.set(name, value));
}

test('an upload whose link is lost installs nothing, and the machine is free at the next connection', async () => {
  const { ext, apis, burn } = createMachine();
  keepNotes(ext);
  // The link breaks during the upload, before the order to install.
  apis.uploadAccessoryFirmware.mockImplementation(async () => {
    ext.connected = false;
    throw new Error('socket hang up');
  });
  await expect(burn()).rejects.toThrow('socket hang up');
  ext.connected = true;
  ext.emit('connected');
  // Read right after the event, without waiting: nothing was ordered, so there is nothing to
  // follow.
  expect(ext.firmware!.lock.isHeld).toBe(false);
});

test('an update that goes on from an earlier connection is followed, and the machine takes no job meanwhile', async () => {
  const { ext, clock, burn, upgrade } = createMachine({}, [1, 0.2, 0.4, 0.6, 0.8, 1]);
  const { lock } = ext.firmware!;
  keepNotes(ext);
  // Cuts the link after the order was sent, while the machine goes on installing.
  clock.onTick = (now) => now > 12_000 && Object.assign(ext, { connected: false });
  expect(await burn()).toBe(false);
  const seen: unknown[] = [];
  // Notes the status if the lock is held and false if not, so one comparison proves both the lock
  // and the upload step at each tick.
  clock.onTick = () => void seen.push(lock.isHeld && upgrade.status());
  ext.connected = true;
  ext.emit('connected');
  await vi.waitFor(() => expect(lock.isHeld).toBe(false));
  expect(seen.length).toBeGreaterThan(1);
  expect(seen).toEqual(seen.map(() => expect.objectContaining({ step: 'upload' })));
  expect(upgrade.status()).toMatchObject({ step: 'success' });
  // The end has been seen, so a further connection has nothing to follow and leaves the lock
  // alone.
  ext.emit('connected');
  expect(lock.isHeld).toBe(false);
});

test('an update that goes on without the phone has not failed, unless the purifier never comes back', async () => {
  const machine = createMachine({}, [1, 0.2]);
  const { ext, clock, upgrade } = machine;
  offer(machine);
  keepNotes(ext);
  clock.onTick = (now) => now > 12_000 && Object.assign(ext, { connected: false });
  await upgrade.start();
  await vi.waitFor(() => expect(ext.firmware!.lock.isHeld).toBe(false));
  // The state behind this is already failed. `status` shows upload as long as the installation may
  // still be going on.
  expect(upgrade.status()).toMatchObject({ step: 'upload', error: '' });
  // Eleven minutes later the order is too old to be still at work. Nothing else has changed, so
  // the answer depends on the time of the call.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 660_000);
  onTestFinished(() => now.mockRestore());
  expect(upgrade.status()).toMatchObject({ step: 'failed', error: 'update' });
});

test('an open page shows after a reconnect that an update has failed', async () => {
  const machine = createMachine({}, [1, 0.2]);
  const { ext, clock, upgrade } = machine;
  const { lock } = ext.firmware!;
  offer(machine);
  keepNotes(ext);
  clock.onTick = (now) => now > 12_000 && Object.assign(ext, { connected: false });
  await upgrade.start();
  await vi.waitFor(() => expect(lock.isHeld).toBe(false));
  let shown: unknown;
  // Behaves like an open page: it runs again only when the reactive state changes, so the failure
  // must reach that state and not just the next call of `status`.
  const close = watchEffect(() => {
    shown = upgrade.status();
  });
  onTestFinished(close);
  // The link now holds. The machine keeps repeating 0.2, so the followed update comes to a
  // standstill and fails.
  clock.onTick = () => undefined;
  ext.connected = true;
  ext.emit('connected');
  await vi.waitFor(() => expect(lock.isHeld).toBe(false));
  expect(shown).toMatchObject({ step: 'failed', error: 'update' });
});

test('an update whose end is never reported does not block the machine at each further connection', async () => {
  const { ext, clock, burn } = createMachine({}, [1, 0.2]);
  const { lock } = ext.firmware!;
  keepNotes(ext);
  clock.onTick = (now) => now > 12_000 && Object.assign(ext, { connected: false });
  // Taken before the order, so the minutes below are counted from about that moment.
  const ordered = Date.now();
  await burn();
  const held = [];
  const now = vi.spyOn(Date, 'now');
  onTestFinished(() => now.mockRestore());
  // At six minutes the order is still followed and holds the lock. At twelve it is too old, and
  // the connection leaves the machine free.
  for (const minutes of [6, 12]) {
    now.mockReturnValue(ordered + minutes * 60_000);
    ext.connected = true;
    ext.emit('connected');
    // Read before anything is awaited, because the tick handler cuts the link again and the lock
    // would soon be given back.
    held.push(lock.isHeld);
    await vi.waitFor(() => expect(lock.isHeld).toBe(false));
  }
  expect(held).toEqual([true, false]);
});

/*
 * Runs a real FirmwareService inside a fake ext and checks how it finds, downloads, sends and
 * confirms new firmware. The tests fill offered and files; the stubbed fetch serves both and notes
 * each question in asked. createMachine builds the ext, with a machine whose version answers are
 * scripted, and install starts an update and runs the fake clock until it ends. Time is simulated
 * throughout, so limits of many minutes can be checked to the second. beforeEach renews the shared
 * variables, so a test has to set offered before it checks or installs.
 */
import { createHash } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import type { DeviceApis, DeviceRequest } from '../contract/device-api';
import type { DeviceInfo } from '../contract/device-info';
import type { FirmwareCheckResult, FirmwareFile } from '../contract/firmware';
import { createFakeExt } from '../core/fake-ext';
import { withSomethingChecked } from './check-result';
import { FirmwareService } from './firmware-service';
import type { FirmwarePackage } from './package-query';

const MAIN = 'kws-laser-firmware';
/**
 * This is the id in the service's results. The cloud's package and the question to the cloud carry
 * kws-bigPurifier-firmware instead, so the tests that use both forms also check the translation.
 * The same holds for the dongle.
 */
const PURIFIER = 'vyx-bigPurifier-firmware';
const DONGLE = 'vyx-dongle-firmware';

/**
 * The lengths matter. "new firmware" has 12 bytes and "for the dongle" has 14, and the tests of
 * sizes and of interrupted uploads count on the 12.
 */
const contents: Record<string, string> = { '/main': 'new firmware', '/dongle': 'for the dongle' };
const md5 = (text: string) => createHash('md5').update(text).digest('hex');

/** What the package service offers, and what it is asked. */
let offered: FirmwarePackage[];
let asked: { url: string; body: Record<string, unknown> }[];
/**
 * What a download really delivers. It is a copy for each test, while packageOf takes digest and
 * size from contents, so a test that changes an entry here gets a file that doesn't match its
 * package.
 */
let files: typeof contents;

beforeEach(() => {
  // The fake clock also drives Date.now(), so differences between two readings are simulated time
  // and can be compared exactly.
  vi.useFakeTimers();
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  offered = [];
  asked = [];
  files = { ...contents };
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit) => {
    const url = new URL(address);
    // A request without a body is a download and gets the file of its path. One with a body is a
    // question about packages, which is noted and answered with offered. Tests that replace fetch
    // keep to the same distinction.
    if (!body) return new Response(files[url.pathname]);
    asked.push({ url: url.pathname, body: JSON.parse(String(body)) });
    return Response.json({ code: 0, data: offered });
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Digest and size come from the unchanged contents, so the function can also be called in the
 * tables of test.each, which are built before beforeEach has run.
 */
const packageOf = (id: string, version: string, path: string, advice = 0): FirmwarePackage => ({
  id,
  version,
  advice,
  description: { en: `News of ${version}`, zh: '' },
  contents: [
    {
      url: `http://cloud${path}`,
      md5: md5(contents[path]!),
      name: 'fw.img',
      fileSize: contents[path]!.length,
    },
  ],
});
/**
 * Makes a new package for each call, because a test may change the one it has offered. The version
 * is in the short form; a machine that answers 40.52.021.00.ht0 counts as running it.
 */
const mainPackage = () => packageOf(MAIN, '40.52.21.0', '/main');

interface FakeMachine {
  /** The versions that the machine answers, one for each question. The last one is repeated. */
  versions?: (string | undefined)[];
  info?: DeviceInfo;
  /**
   * These replace the default calls of the machine. An entry of undefined takes a call away, which
   * stands for a machine that doesn't know it.
   */
  apis?: Record<string, unknown>;
  accessories?: object;
}

function createMachine({ versions = ['40.52.021.00.ht0'], info, apis, accessories }: FakeMachine = {}) {
  // Answers are taken off the front of the array until one is left, so the array is used up and
  // can't be shared between machines. An undefined entry is an answer without a version. As this
  // is a mock, its number of calls tells how often the machine was asked.
  const firmwareOf = vi.fn(async () => ({ version: versions.length > 1 ? versions.shift() : versions[0] }));
  const ext = createFakeExt({
    definition: { firmwareContentId: MAIN },
    appContext: {
      getDeviceInfo: firmwareOf,
      utils: {
        // Remembers nothing, so no test can find what another has stored.
        storage: () => ({ get() {}, set() {} }),
        getDomain: () => ({ domain: { commonApi: 'http://cloud/common' } }),
      },
    },
    parts: {
      firmware: (owner) => new FirmwareService(owner),
      // Reports that no accessory is installing, so the end of an update depends on the machine
      // alone unless a test says otherwise.
      accessoryControl: () => ({ isDeviceFirmwareUpgrading: async () => false }) as never,
    },
  });
  const machine = {
    updateFirmwareHandshake: vi.fn(async () => ({})),
    updateFirmware: vi.fn(async ({ data }: { data: Blob }) => data.text()),
    updateFirmwareBurn: vi.fn(async () => ({})),
    uploadAccessoryFirmware: async () => true,
    deviceInfo: async () => ({}),
    ...apis,
  };
  // With the new protocol, the upload and the order to install are separate calls. Tests for old
  // firmware set useNewProtocol to false after this.
  Object.assign(ext, { apis: machine as unknown as DeviceApis, useNewProtocol: true, accessories });
  // The ext knows the machine by version 020, while the machine answers 021 by default. So without
  // further settings there is an update to find, and the first question after the installation
  // confirms it.
  const own = [{ contentId: MAIN, contentVersion: '40.52.020.00.ht0' }];
  ext.deviceInfo = { connected: true, ip: '10.0.0.2', snCode: 'SN', accessoriesFirmware: own, ...info };
  const firmware = ext.firmware!;
  firmware.useMultiPackages = true;
  return { ext, firmware, machine, firmwareOf };
}

/** Installs to the end, however long that takes. */
async function install({ firmware, ext }: ReturnType<typeof createMachine>) {
  const ended = firmware.run.start();
  // The update waits on fake timers, so they have to run before its end is awaited. The other way
  // round, the test would hang.
  await vi.runAllTimersAsync();
  await ended;
  // told is the status as the device info passes it on, next to the status of the run itself, so a
  // test can see that both agree.
  return { ...firmware.run.status, told: ext.deviceInfo.fmUpdateStatus };
}

describe('the check', () => {
  test.each([true, false])(
    'offers no package without a file; several at once: %s',
    async (useMultiPackages) => {
      const { firmware } = createMachine({ info: { version: '40.52.020.00.ht0' } });
      firmware.useMultiPackages = useMultiPackages;
      const main = { ...mainPackage(), contents: [{ url: null }] };
      // The check for one package gets a bare object from the cloud, the one for several gets a
      // list.
      offered = (useMultiPackages ? [main] : main) as never;
      const check = useMultiPackages ? firmware.checkPkgsUpdate() : firmware.checkPkgUpdate();
      // A rejected check and an answer of null both count as no offer.
      expect(await check.catch(() => null)).toBeNull();
    },
  );

  test.each<[string, DeviceInfo['currentStatus'], boolean, number, isJobAtRest?: boolean, current?: string]>([
    ['a machine at rest', 'IDLE', false, 1],
    ['no machine that works', 'START_PROCESS', false, 0],
    ['no machine between two steps of its job', 'IDLE', false, 0, true],
    ['no machine from which the user has turned to another', 'IDLE', false, 0, false, 'LR360:2'],
    ['one that works, if the user asks for it', 'START_PROCESS', true, 1],
  ])(
    'is followed by an offer to update %s',
    async (_, currentStatus, isManual, offers, isJobAtRest = false, instanceId = '') => {
      const { ext, firmware } = createMachine({ info: { currentStatus } });
      Object.assign(ext, { delivery: { isJobAtRest } });
      Object.assign(ext.appContext, { instanceId });
      ext.connected = true;
      offered = [mainPackage()];
      const offer = vi.spyOn(ext, 'showNewFirmwareDialog').mockReturnValue();
      // An update is found in each row, also in those without an offer. What differs is whether
      // the dialog is shown, so the result of a check must not be read as a sign that the user was
      // asked.
      expect(await firmware.checkShouldUpdate(isManual)).toMatchObject({ shouldUpdate: true });
      expect(offer).toHaveBeenCalledTimes(offers);
    },
  );

  test('finds one package without notes', async () => {
    const { firmware } = createMachine({ info: { version: '40.52.020.00.ht0' } });
    firmware.useMultiPackages = false;
    offered = { ...mainPackage(), description: null, extra: null } as never;
    expect(await firmware.checkPkgUpdate()).toMatchObject({
      shouldUpdate: true,
      latestVersion: '40.52.21.0',
    });
  });

  test('asks for the machine and its purifier, and marks the machine alone', async () => {
    const purifier = packageOf('kws-bigPurifier-firmware', '40.212.3.28', '/dongle');
    offered = [purifier, mainPackage()];
    const { firmware } = createMachine({
      info: { PURIFIER_INFO_KEY: { connectedStatus: 'success' } },
      accessories: {
        firmwareHooks: {
          // The accessory's entry in the question comes from this hook. The machine's own entry
          // comes from accessoriesFirmware, with 40.52.020.00.ht0 shortened to 40.52.20.0.
          buildCheckPackages: (_: string, contentId: string) => [{ contentId, contentVersion: '0.0.0.0' }],
        },
      },
    });
    const result = (await firmware.checkHasUpdate())!;
    expect(asked).toMatchObject([
      {
        url: '/common/efficacy/v1/packages/version/latest',
        body: {
          domain: 'orvel_mobile',
          deviceId: 'SN',
          packages: [
            { contentId: MAIN, contentVersion: '40.52.20.0' },
            { contentId: 'kws-bigPurifier-firmware', contentVersion: '0.0.0.0' },
          ],
        },
      },
    ]);
    // The machine comes first although the cloud has listed it last, and the purifier, with advice
    // 0, is left for the user to select.
    expect(result.files.map(({ id, checked }) => [id, checked])).toEqual([
      [MAIN, true],
      [PURIFIER, false],
    ]);
    // Files that aren't checked don't count: the total is the 12 bytes of the main file, without
    // the 14 of the purifier's.
    expect(result).toMatchObject({ versionMap: { [MAIN]: '40.52.21.0' }, totalSize: 12 });
    expect(firmware.shouldUpdate).toBe(true);
  });

  test('offers no accessory’s firmware to a machine that has no way for it', async () => {
    offered = [packageOf('kws-dongle-firmware', '40.210.4.28', '/dongle', 1)];
    const { firmware } = createMachine({ apis: { uploadAccessoryFirmware: undefined } });
    expect(await firmware.checkHasUpdate()).toBeNull();
  });

  test('that has found an update is made again by the next connection: another phone may have installed it', async () => {
    const { ext, firmware } = createMachine();
    offered = [mainPackage()];
    await firmware.checkHasUpdate();
    expect(ext.checkFirmwareUpdateResult.shouldUpdate).toBe(true);
    offered = [];
    await ext.onConnected();
    // The check that a connection sets off may end later than onConnected, so its result is waited
    // for.
    await vi.waitFor(() => expect(ext.checkFirmwareUpdateResult.shouldUpdate).toBeUndefined());
  });

  test('that lands during an update leaves the update alone', async () => {
    offered = [mainPackage()];
    const { firmware } = createMachine();
    await firmware.checkHasUpdate();
    // Set by hand to stand for a running update. While it is set, upgradeSource keeps the package
    // found before, though the later check has found nothing. Once it is cleared, the result of
    // that later check shows.
    firmware.isUpdatingFirmware = true;
    expect(firmware.upgradeSource?.latestVersion).toBe('40.52.21.0');
    offered = [];
    await firmware.checkHasUpdate();
    expect(firmware.upgradeSource?.latestVersion).toBe('40.52.21.0');
    firmware.isUpdatingFirmware = false;
    expect(firmware.upgradeSource).toBeNull();
  });

  test.each([
    { ids: [DONGLE, MAIN], chosen: [MAIN] },
    { ids: [DONGLE, PURIFIER], chosen: [DONGLE, PURIFIER] },
  ])('selects $chosen by itself when the user has selected none of $ids', ({ ids, chosen }) => {
    const offers = ids.map((id) => ({ id, version: id, checked: false, fileSize: 5 }));
    const result = { files: offers, changeLog: offers, totalSize: 0 } as unknown as FirmwareCheckResult;
    // With the machine's own firmware in the list, that alone is selected, for 5 bytes. Without
    // it, both accessories are, for 10.
    const { versionMap, totalSize } = withSomethingChecked(result, MAIN);
    expect([Object.keys(versionMap), totalSize]).toEqual([chosen, 5 * chosen.length]);
  });
});

describe('an update', () => {
  test('waits until the head rests, and then no head can be moved any more', async () => {
    offered = [mainPackage()];
    const { ext, firmware, machine } = createMachine({ versions: ['40.52.021.00.ht0'] });
    // The head moves for 5 s. After 1 s nothing may have been sent, and at 6 s the move is over
    // and the update holds the machine, so a further move is refused.
    const moved = ext.runs.move(() => sleep(5000));
    const ended = firmware.run.start();
    await vi.advanceTimersByTimeAsync(1000);
    expect(machine.updateFirmware).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(5000);
    await moved;
    await expect(ext.runs.move(async () => undefined)).rejects.toMatchObject({
      code: 'COMMON_FIRMWARE_UPGRADING',
    });
    await vi.runAllTimersAsync();
    await ended;
    expect(firmware.run.status.step).toBe('success');
  });

  test('does not begin while a job is on its way to the machine', async () => {
    const { ext, firmware } = createMachine();
    const job = ext.turns.begin('make');
    // The refusal is thrown at once and not as a rejected promise, so start is called inside a
    // function. The lock is checked afterwards because a refused start must not leave it held, or
    // no later update could begin.
    expect(() => firmware.run.start()).toThrow(expect.objectContaining({ code: 'COMMON_BUSY' }));
    job.end();
    expect(firmware.lock.isHeld).toBe(false);
  });

  test('does not reach a machine that rests between two steps of a job', async () => {
    const update = createMachine({ versions: ['40.52.020.00.ht0'] });
    offered = [mainPackage()];
    vi.spyOn(update.ext, 'isJobAtRest', 'get').mockReturnValue(true);
    expect(await install(update)).toMatchObject({ step: 'failed' });
    expect(update.machine.updateFirmwareBurn).not.toHaveBeenCalled();
  });

  test('ends well once the machine tells the new version', async () => {
    offered = [mainPackage()];
    const made = createMachine({ versions: [undefined, undefined, '40.52.021.00.ht0'] });
    const steps: string[] = [];
    // Collects the step at each report. Progress sends many reports for the same step, so the Set
    // below reduces them to the order in which the steps first appear.
    made.ext.on('UPDATE_DEVICE_INFO', () => void steps.push(made.firmware.run.status.step));
    expect(await install(made)).toMatchObject({ step: 'success', told: { step: 'success', error: '' } });
    expect([...new Set(steps)]).toEqual(['changeLog', 'download', 'upload', 'updating', 'success']);
    expect(await made.machine.updateFirmware.mock.results[0]!.value).toBe(contents['/main']);
    // Two answers without a version and the one that confirms the update. After that the machine
    // isn't asked again.
    expect(made.firmwareOf).toHaveBeenCalledTimes(3);
    expect(made.firmware).toMatchObject({ isUpdatingFirmware: false, shouldUpdate: false });
  });

  test.each([
    { fault: 'a damaged file', content: 'other firmware', packages: [mainPackage()] },
    {
      fault: 'half a file without a digest',
      content: 'new firm',
      packages: [{ ...mainPackage(), contents: [{ ...mainPackage().contents![0]!, md5: '' }] }],
    },
    {
      fault: 'what is for another model',
      content: contents['/main']!,
      packages: [packageOf('kws-other-firmware', '40.52.21.0', '/main')],
    },
    { fault: 'nothing to install', content: contents['/main']!, packages: [] },
  ])('never installs $fault', async ({ content, packages }) => {
    offered = packages;
    // The rows fail for different reasons. "other firmware" doesn't match the digest; "new firm"
    // has no digest to fail, but only 8 of the 12 bytes that the package states. Each must be
    // found out before the handshake, so that the machine isn't touched.
    files['/main'] = content;
    const made = createMachine();
    expect(await install(made)).toMatchObject({ step: 'failed', error: 'download' });
    expect(made.machine.updateFirmwareHandshake).not.toHaveBeenCalled();
  });

  test.each([
    { fault: 'the old version stays', machine: { versions: ['40.52.020.00.ht0'] }, questions: 3 },
    { fault: 'the machine stays away', machine: { versions: [undefined] }, questions: 100 },
    {
      fault: 'the machine refuses the file',
      machine: {
        versions: ['40.52.020.00.ht0'],
        apis: { updateFirmware: async () => Promise.reject({ code: 7 }) },
      },
      questions: 1,
    },
  ])('fails when $fault, and can begin anew', async ({ machine, questions }) => {
    offered = [mainPackage()];
    const made = createMachine(machine);
    expect(await install(made)).toMatchObject({ step: 'failed', error: 'update' });
    // The patience depends on the answer. An old version is believed after 3 questions, silence
    // after 100, since a restarting machine is silent too. After a refused upload, one question
    // settles that the old version still runs.
    expect(made.firmwareOf).toHaveBeenCalledTimes(questions);
    expect(made.firmware.lock.isHeld).toBe(false);
  });

  test('fails as an update, not as a download, when nobody tells what the new version is', async () => {
    const made = createMachine();
    vi.spyOn(made.firmware, 'checkHasUpdate').mockRejectedValue(new Error('no answer'));
    // The machine answers with 021, but without a target there is nothing to compare it with, so
    // the update can't count as a success.
    expect(await install(made)).toMatchObject({ step: 'failed', error: 'update' });
  });

  test.each([
    { sent: 12, step: 'success' },
    { sent: 11, step: 'failed' },
  ])('of old firmware that is cut off after $sent of 12 bytes: $step', async ({ sent, step }) => {
    offered = [mainPackage()];
    const updateFirmware = async ({ onUploadProgress }: DeviceRequest) => {
      // With 12 of 12 bytes sent, uploadToMachine takes the error for a lost answer, returns false
      // and leaves the verdict to the version. With 11, the file is incomplete and the error is
      // passed on.
      onUploadProgress!({ loaded: sent });
      throw new Error('Network Error');
    };
    const version = async () => (sent === 12 ? '40.52.021.00.ht0' : '40.52.020.00.ht0');
    const made = createMachine({ apis: { updateFirmware, version } });
    made.ext.useNewProtocol = false;
    expect(await install(made)).toMatchObject({ step });
  });

  test.each([
    { order: 'answered', burn: async () => ({}), end: ['success', 90_000] },
    { order: 'unanswered', burn: () => Promise.reject(new Error('timeout')), end: ['success', 30_000] },
  ])(
    'to a machine that reports its new version late, the order $order, ends as $end',
    async ({ burn, end }) => {
      offered = [mainPackage()];
      // Made anew for each row, because createMachine uses the array up.
      const versions = ['40.52.020.00.ht0', '40.52.020.00.ht0', '40.52.021.00.ht0'];
      const made = createMachine({ versions, apis: { updateFirmwareBurn: burn } });
      const before = Date.now();
      const { step } = await install(made);
      expect([step, Date.now() - before]).toEqual(end);
    },
  );

  test('does not fail while the machine still installs, which takes no other order', async () => {
    offered = [mainPackage()];
    const versions = ['40.52.020.00.ht0', '40.52.020.00.ht0', '40.52.021.00.ht0'];
    const updateFirmwareBurn = async () => made.ext.updateDeviceInfo({ currentStatus: 'UPGRADE' });
    // The type is written out because the burn function refers to made, so TypeScript can't infer
    // it from its own initializer. The function runs only after made has been set.
    const made: ReturnType<typeof createMachine> = createMachine({ versions, apis: { updateFirmwareBurn } });
    expect(await install(made)).toMatchObject({ step: 'success' });
    // Also when another phone has ordered the update.
    expect(() => made.ext.turns.begin('reset')).toThrow(
      expect.objectContaining({ code: 'COMMON_FIRMWARE_UPGRADING' }),
    );
  });

  const [OLD, NEW] = ['40.52.020.00.ht0', '40.52.021.00.ht0'];

  test('is not offered again to a machine that has reported nothing since', async () => {
    offered = [mainPackage()];
    const made = createMachine({ versions: [NEW!] });
    await install(made);
    await made.firmware.checkHasUpdate();
    // The device info was last given version 020, yet the question now states 021. The service has
    // to remember what it has installed, or the cloud would offer the same package again.
    expect(asked.at(-1)!.body.packages).toEqual([{ contentId: MAIN, contentVersion: '40.52.21.0' }]);
  });

  test.each([
    { minutes: 5, least: 5 },
    // After the last question within the time limit.
    { minutes: 11.3, least: 11.3 },
    // A machine that reports an installation for so long has failed to report its end.
    { minutes: 600, least: 15 },
  ])('that a machine with its new version is at for $minutes minutes takes at least $least', async (row) => {
    offered = [mainPackage()];
    const made = createMachine({ versions: [NEW!] });
    made.ext.connected = true;
    // Takes away the limit on the number of questions, so that the time alone can end the wait.
    // The copy leaves the original way object as it was.
    made.firmware.way = { ...made.firmware.way, attempts: Number.POSITIVE_INFINITY };
    const start = Date.now();
    const minutes = () => (Date.now() - start) / 60_000;
    vi.spyOn(made.ext, 'isDeviceFirmwareUpgrading').mockImplementation(async () => minutes() < row.minutes);
    expect(await install(made)).toMatchObject({ step: 'success' });
    // A lower bound only. The machine tells its new version from the start, so the run must be
    // held back by the report that an installation is going on; for the row of 600 minutes, that
    // holds for at least 15.
    expect(minutes()).toBeGreaterThanOrEqual(row.least);
  });

  test('goes on while a machine that has restarted, and is connected again later, renews its boards', async () => {
    offered = [mainPackage()];
    const { ext, firmware } = createMachine({ versions: [NEW!] });
    const ended = firmware.run.start();
    await vi.advanceTimersByTimeAsync(70_000);
    ext.updateDeviceInfo({ connected: false });
    await vi.advanceTimersByTimeAsync(20_000);
    const isInstalling = vi.spyOn(ext, 'isDeviceFirmwareUpgrading').mockResolvedValue(true);
    ext.updateDeviceInfo({ connected: true });
    await vi.advanceTimersByTimeAsync(60_000);
    // The new version has been answered long before, at 150 s of simulated time, but it doesn't
    // end the update while the machine says that it is still installing.
    expect(firmware.run.status.step).toBe('updating');
    isInstalling.mockResolvedValue(false);
    await vi.runAllTimersAsync();
    await ended;
    expect(firmware.run.status.step).toBe('success');
  });

  test.each([
    { minutes: 20, end: 'success' },
    { minutes: 600, end: 'failed' },
  ])('of a machine that says for $minutes minutes that it installs: $end', async ({ minutes, end }) => {
    offered = [mainPackage()];
    // Twelve old answers for each minute, which fits one question every 5 s: 240 for the row of 20
    // minutes, 7200 for that of 600. An installation report is thus believed for long, but not
    // without end.
    const versions = [...Array.from({ length: minutes * 12 }, () => OLD), NEW];
    const updateFirmwareBurn = async () => made.ext.updateDeviceInfo({ currentStatus: 'UPGRADE' });
    const made: ReturnType<typeof createMachine> = createMachine({ versions, apis: { updateFirmwareBurn } });
    made.ext.connected = true;
    expect(await install(made)).toMatchObject({ step: end });
  });

  test('does not fail when its time runs out during the restart of the machine', async () => {
    offered = [mainPackage()];
    const updateFirmwareBurn = async () => made.ext.updateDeviceInfo({ currentStatus: 'UPGRADE' });
    const made: ReturnType<typeof createMachine> = createMachine({
      versions: [OLD],
      apis: { updateFirmwareBurn },
    });
    made.ext.connected = true;
    const ended = made.firmware.run.start();
    // The machine goes away at 560 s and answers again at 620 s, so the time runs out while it is
    // silent.
    await vi.advanceTimersByTimeAsync(560_000);
    made.ext.onDisconnect();
    made.firmwareOf.mockRejectedValue(new Error('no answer'));
    await vi.advanceTimersByTimeAsync(60_000);
    made.firmwareOf.mockResolvedValue({ version: NEW });
    await vi.runAllTimersAsync();
    await ended;
    expect(made.firmware.run.status.step).toBe('success');
  });

  test.each([
    { listed: [OLD, NEW], renewsBoards: false, end: ['success', 80] },
    { listed: [OLD, NEW], renewsBoards: true, end: ['success', 575] },
    { listed: [OLD, OLD], renewsBoards: false, end: ['failed', 575] },
    // The same version is installed again, and that may have failed.
    { listed: [NEW, NEW], renewsBoards: false, end: ['failed', 575] },
  ])(
    'whose machine no longer lets the phone in ends as $end when the cloud lists $listed, with boards: $renewsBoards',
    async ({ listed: [before, after], renewsBoards, end }) => {
      offered = [mainPackage()];
      const made = createMachine();
      made.firmware.way = { ...made.firmware.way, renewsBoards };
      made.firmwareOf.mockRejectedValue(new Error('device refused the app (code 406)'));
      // The first answer is the cloud's listing before the update, and the later ones follow it. A
      // change from OLD to NEW is the proof of success; NEW alone proves nothing if it was listed
      // before. For a way that renews boards, even that change ends the update only at 575 s
      // instead of 80 s.
      vi.spyOn(made.ext.appContext, 'getListedVersion')
        .mockResolvedValueOnce(before)
        .mockResolvedValue(after);
      const start = Date.now();
      const { step } = await install(made);
      expect([step, (Date.now() - start) / 1000]).toEqual(end);
    },
  );

  test.each([20, 100, 3600])('ends well after %i s in which the phone slept', async (seconds) => {
    offered = [mainPackage()];
    const made = createMachine({ versions: [undefined, undefined, undefined, '40.52.021.00.ht0'] });
    const ended = made.firmware.run.start();
    await vi.advanceTimersByTimeAsync(85_000);
    expect(made.firmware.run.status.step).toBe('updating');
    // Moves the clock without running any timer, as when a phone sleeps. A wait that compared
    // times alone would take the jump of up to an hour for a machine that didn't answer.
    vi.setSystemTime(Date.now() + seconds * 1000);
    await vi.runAllTimersAsync();
    await ended;
    expect(made.firmware.run.status.step).toBe('success');
  });

  test('that another phone has installed first ends well, too', async () => {
    offered = [mainPackage()];
    const updateFirmware = async () => Promise.reject({ code: 503 });
    // The machine restarts, and then runs what the other phone has sent.
    const versions = [undefined, undefined, '40.52.021.00.ht0'];
    const made = createMachine({ versions, apis: { updateFirmware } });
    // The refused upload isn't the last word: the machine is still asked for its version, and the
    // target version decides.
    expect(await install(made)).toMatchObject({ step: 'success' });
    expect(made.machine.updateFirmwareBurn).not.toHaveBeenCalled();
  });

  test('does not end by the version of another machine that answers instead', async () => {
    offered = [mainPackage()];
    const made = createMachine();
    // The version is the wanted one, but the serial number isn't the SN of this machine, so the
    // answer must not count.
    made.firmwareOf.mockResolvedValue({ version: '40.52.021.00.ht0', snCode: 'OTHER' } as never);
    expect(await install(made)).toMatchObject({ step: 'failed' });
  });

  test.each([
    { fault: 'without a word', reports: [], step: 'failed', within: 20_000 },
    {
      fault: 'after another phone has had it install',
      reports: ['UPGRADE'],
      step: 'success',
      within: 130_000,
    },
    {
      fault: 'after it has told that in words of its line',
      reports: ['P_UPGRADE'],
      step: 'success',
      within: 130_000,
    },
  ] as const)('whose machine is lost $fault during the upload: $step', async ({ reports, step, within }) => {
    offered = [mainPackage()];
    const updateFirmware = ({ signal }: DeviceRequest) =>
      new Promise((_, reject) => {
        // This upload never ends by itself. It takes uploadToMachine to abort it: the connection
        // is lost after 1 s, and 10 s later the limit for a lost connection cancels. Without that
        // limit, the one for missing progress would take 120 s, too long for the row of 20 s.
        (signal as AbortSignal).addEventListener('abort', () =>
          reject(new DOMException('aborted', 'AbortError')),
        );
      });
    const versions = [undefined, undefined, '40.52.021.00.ht0'];
    const made = createMachine({ versions, apis: { updateFirmware } });
    made.firmware.way = {
      ...made.firmware.way,
      isInstalling: ({ deviceInfo }) => deviceInfo.currentStatus === 'P_UPGRADE',
    };
    const start = Date.now();
    const ended = made.firmware.run.start();
    await vi.advanceTimersByTimeAsync(1000);
    // The loss of the connection overwrites currentStatus right after this, so a report of an
    // installation has to be noted when it comes. P_UPGRADE is recognised by the isInstalling of
    // the way set above.
    for (const currentStatus of reports) made.ext.updateDeviceInfo({ currentStatus });
    made.ext.updateDeviceInfo({ connected: false, currentStatus: 'DISCONNECT' });
    await vi.runAllTimersAsync();
    await ended;
    expect(made.firmware.run.status.step).toBe(step);
    expect(Date.now() - start).toBeLessThan(within);
  });

  test.each([
    ['has the whole file and checks it', 1, false],
    ['is back and takes its time', 0.5, true],
  ])('waits for a machine that was lost for a moment, %s', async (_, share, isBack) => {
    offered = [mainPackage()];
    const updateFirmware = async ({ data, signal, onUploadProgress }: DeviceRequest) => {
      onUploadProgress!({ loaded: (data as Blob).size * share });
      made.ext.updateDeviceInfo({ connected: false });
      if (isBack) made.ext.updateDeviceInfo({ connected: true });
      // The answer takes 30 s, longer than the 10 s allowed for a lost connection. Neither row may
      // be cancelled then: in the first all 12 bytes are sent, and in the second, with 6 sent, the
      // machine is connected again.
      await new Promise((resolve) => setTimeout(resolve, 30_000));
      made.ext.updateDeviceInfo({ connected: true });
      (signal as AbortSignal).throwIfAborted();
    };
    const made: ReturnType<typeof createMachine> = createMachine({ apis: { updateFirmware } });
    expect(await install(made)).toMatchObject({ step: 'success' });
    expect(made.machine.updateFirmwareBurn).toHaveBeenCalled();
  });

  test.each([
    ['new firmware', true, 0],
    ['new firmware, on a phone that sleeps', true, 60],
    ['old firmware', false, 0],
  ])('lets a job that was started meanwhile go on, with %s', async (_, useNewProtocol, slept) => {
    offered = [mainPackage()];
    const updateFirmwareBurn = vi.fn();
    const made: ReturnType<typeof createMachine> = createMachine({
      apis: {
        updateFirmwareBurn,
        updateFirmware: async ({ signal }: DeviceRequest) => {
          const hearOfJob = () => {
            made.ext.deviceInfo = { currentStatus: 'START_PROCESS' };
          };
          if (slept) {
            sleepPhone(slept);
            // In this case the answer comes before the report of the job.
            setTimeout(hearOfJob, 50);
          } else hearOfJob();
          // With old firmware, uploadToMachine aborts in the same moment in which the job is
          // reported, as its watcher is synchronous, so this throws before the machine can
          // install. With new firmware the upload may finish, and the order to install has to be
          // withheld.
          (signal as AbortSignal).throwIfAborted();
          // With the old protocol, the machine installs a complete file by itself.
          if (!useNewProtocol) updateFirmwareBurn();
        },
      },
    });
    Object.assign(made.ext, { connected: true, useNewProtocol });
    expect(await install(made)).toMatchObject({ step: 'failed', error: 'update' });
    expect(updateFirmwareBurn).not.toHaveBeenCalled();
  });

  test('comes over a slow network, too', async () => {
    offered = [mainPackage()];
    const { fetch } = globalThis;
    vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
      // Questions about packages still go to the stub of beforeEach. Only the download is
      // replaced.
      if (init.body) return fetch(address, init);
      const pieces = ['new ', 'firm', 'ware'].map((piece) => new TextEncoder().encode(piece));
      const pull = async (stream: ReadableStreamDefaultController) => {
        // Three pieces and the close wait 400 s each, so the download takes 1600 s in all. It must
        // not be aborted while pieces still arrive.
        await sleep(400_000);
        init.signal!.throwIfAborted();
        const piece = pieces.shift();
        if (piece) stream.enqueue(piece);
        else stream.close();
      };
      return new Response(new ReadableStream({ pull }));
    });
    expect(await install(createMachine())).toMatchObject({ step: 'success' });
  });

  test('ends when its download stands still or its machine is lost', async () => {
    offered = [mainPackage()];
    const { fetch } = globalThis;
    vi.stubGlobal('fetch', (address: string, init: RequestInit) => {
      if (init.body) return fetch(address, init);
      return new Promise((_, reject) => {
        init.signal!.addEventListener('abort', () => reject(new DOMException('aborted', 'AbortError')));
      });
    });
    const made = createMachine();
    made.firmware.downloadGuardOptions = {};
    const start = Date.now();
    expect(await install(made)).toMatchObject({ step: 'failed', error: 'download' });
    expect(Date.now() - start).toBe(120_000);

    const ended = made.firmware.run.start();
    await vi.advanceTimersByTimeAsync(10);
    expect(made.firmware.run.status.step).toBe('download');
    made.ext.deviceInfo = { connected: false };
    // No timers are run here, so the loss of the machine has to end the download directly. If it
    // waited for the 120 s limit, this line would hang.
    await ended;
    expect(made.firmware.run.status).toMatchObject({ step: 'failed', error: 'download' });
  });

  test('never runs at the same time as the update of an accessory', async () => {
    offered = [mainPackage()];
    const made = createMachine();
    const refusal = expect.objectContaining({ code: 'COMMON_FIRMWARE_UPGRADING' });
    const giveBack = made.firmware.lock.take();
    expect(() => made.firmware.run.start()).toThrow(refusal);
    giveBack();
    // Not awaited yet: start takes the lock at once, so the next line already finds it held.
    const ended = install(made);
    expect(() => made.firmware.lock.take()).toThrow(refusal);
    // The former holder can no longer release the lock.
    giveBack();
    expect(made.firmware.lock.isHeld).toBe(true);
    expect(await ended).toMatchObject({ step: 'success' });
  });

  test('brings an accessory its file once the machine is back', async () => {
    offered = [packageOf('kws-dongle-firmware', '40.210.4.28', '/dongle', 1), mainPackage()];
    offered[1]!.advice = 1;
    let questions = 0;
    const upload = async () => {
      // Notes how often the machine had been asked when the accessory got its file. The third
      // answer is the first with the new version, so 3 means that the upload waited for it.
      questions = made.firmwareOf.mock.calls.length;
      return true;
    };
    const made: ReturnType<typeof createMachine> = createMachine({
      versions: [undefined, undefined, '40.52.021.00.ht0'],
      accessories: { firmwareHooks: { upload, buildCheckPackages: () => [] } },
    });
    expect(await install(made)).toMatchObject({ step: 'success' });
    expect(questions).toBe(3);
  });

  test('of accessories alone needs no new version of the machine, but fails when nothing can install them', async () => {
    offered = [packageOf('kws-dongle-firmware', '40.210.4.28', '/dongle', 1)];
    // The parameter isn't used, but gives the recorded calls their type, so that the file can be
    // read from them below.
    const upload = vi.fn(async (_file: FirmwareFile) => true);
    const hooks = { upload, buildCheckPackages: () => [] };
    // 1.0.0 is older than any version offered here, so a comparison with the machine's version
    // would make this update fail.
    const equipped = createMachine({ versions: ['1.0.0'], accessories: { firmwareHooks: hooks } });
    expect(await install(equipped)).toMatchObject({ step: 'success' });
    expect(upload.mock.calls[0]![0]).toMatchObject({ id: DONGLE });
    expect(await install(createMachine())).toMatchObject({ step: 'failed' });
  });
});

test.each([
  ['40.52.021.00.ht1', '40.52.21.1', true],
  ['40.52.021.00.ht0', '40.52.021.00.ht1', false],
  ['40.52.021.01.ht0', '40.52.021.01.ht0', true],
  ['40.52.020.00.ht0', '40.52.21.0', false],
])('a machine with %s runs %s: %s', async (version, target, expected) => {
  const { firmware } = createMachine({ versions: [version] });
  // Sets the target directly, without a check. A target of four numbers is compared with the short
  // form of the machine's version, and one with more in full: 40.52.021.00.ht0 becomes
  // 40.52.021.00.0, which is less than 40.52.021.00.1, so the second row is false. An equal
  // version counts as installed.
  firmware.checkResult = { latestVersion: target } as FirmwareCheckResult;
  expect(await firmware.checkFirmwareVersion()).toBe(expected);
});

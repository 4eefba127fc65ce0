/*
 * Drives the purifier's parsers, alarms, watch and job gear together, with spied accessory
 * commands at one end and the device information, alarm codes and sent gears at the other. Most
 * tests build a printer, feed it reports or a paired list, move the fake timers, then compare what
 * was recorded, raised or sent. The timers must move because reports pass through debounces before
 * they touch the record. Helpers hand out live arrays, so a test may change the list or empty the
 * alarms halfway through.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MachineState } from '../../contract/machine-state';
import { createFakeExt } from '../../core/fake-ext';
import { Accessories } from '../accessories';
import { accessoryExceptions } from '../accessory-exceptions';
import type { AccessoryEntry } from '../accessory-service';
import { createFakeClock } from '../fake-clock';
import { installAccessoryService } from '../install-accessory-service';
import { parsePartList, parsePurifierInfo } from './parsers';
import { mergePurifierInfo, purifierOf } from './purifier-record';

/**
 * What the stubbed localStorage reads. As long as it has no mockFilterLife, the filter lives come
 * from the reports themselves.
 */
const storage = new Map<string, string>();

beforeEach(() => {
  vi.useFakeTimers();
  storage.clear();
  vi.stubGlobal('localStorage', { getItem: (key: string) => storage.get(key) ?? null });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The type is longer than four characters and begins with 45, so the entry is kept; the last 1
 * makes it linked. The empty piece behind the semicolon is dropped.
 */
const entry = parsePartList('1,AA:01,452124528,1;')[0]!;
/**
 * The same address, but not linked: paired and out of reach. For a known purifier tellLoss takes
 * this as a loss, unlike an empty list, which may come from a busy dongle.
 */
const unlinked = parsePartList('1,AA:01,452124528,0;')[0]!;

/**
 * The list is answered by reference, so a test that changes its array changes the next answer.
 * Tests that expect JobGear to send a gear pass another id, because joinJob does nothing where
 * autoGear.isSupported.
 */
function createPrinter({ list = [entry], id = 'PV210' }: { list?: AccessoryEntry[]; id?: string } = {}) {
  const ext = createFakeExt({ definition: { id, deviceExceptions: { ...accessoryExceptions } } });
  installAccessoryService(ext, createFakeClock());
  const { accessInfo, purifier } = ext.accessories!;
  const commands = {
    getConnectedList: vi.spyOn(accessInfo, 'getConnectedList').mockImplementation(async () => list),
    getPurifierInfo: vi
      .spyOn(accessInfo, 'getPurifierInfo')
      .mockResolvedValue({ purifierGear: 'A2', snCode: 'K1' }),
    setPurifierGear: vi.spyOn(accessInfo, 'setPurifierGear').mockResolvedValue('OK'),
  };
  // Holds the codes in the order in which they are raised. An alarm gets here only if
  // getExceptionsByKey knows its code, which is why the definition needs the accessory exceptions.
  const alarms: (string | undefined)[] = [];
  vi.spyOn(ext, 'onReceiveError').mockImplementation(({ code }) => void alarms.push(code));
  // Also gets codes that were never raised, since withdraw passes on every code it is given.
  const withdrawn: string[] = [];
  ext.deviceErrorManager.withdrawError = (code) => void withdrawn.push(code);
  // A text that begins with M is taken without a type. A board's name needs CONNECT or DISCONNECT,
  // or takeReport ignores it.
  const hear = (info: unknown, type = '') => purifier.takeReport({ info, type });
  return { ext, purifier, commands, alarms, withdrawn, hear };
}

// BB has a foreign type and CC's type has only four characters, so both go. DD lacks the linked
// field and counts as not linked. Its sort is 3, not 1, because positions are counted before
// anything is left out.
test('of the parts that the dongle lists only purifiers are shown', () => {
  const list = parsePartList('1,AA,452124528,1;2,BB,47123,1;3,CC,4521;4,DD,45212;');
  const shown = list.map(({ id, connectedStatus, sort }) => [id, connectedStatus, sort]);
  expect(shown).toEqual([
    ['AA', 'success', 0],
    ['DD', 'default', 3],
  ]);
});

// The S4 inside the serial number must not be read as a fault, so S0 wins in the first row. D2C
// has both letters, and D is looked for first, which gives A0. An empty reply leaves the gear
// undefined, and by that the watch knows that the purifier hasn't answered.
test.each([
  [
    'V40.212.018 4528 A3 S0 H80 I70.5 J-1 K50 L40 E:"AK12 S4"',
    ['40.212.018 4528', 'A3', 'S0', [80, 70.5, -1, 50, 40], 'AK12 S4'],
  ],
  ['V1 2 D2C H1', ['1 2', 'A0', null, [1, undefined, undefined, undefined, undefined], null]],
  ['V1 2 C3', ['1 2', 'C0', null, new Array(5).fill(undefined), null]],
  ['', ['', undefined, null, new Array(5).fill(undefined), null]],
])('a purifier says "%s" of itself', (reply, values) => {
  const { purifierVersion, purifierGear, exception, cartridgeLifeList, snCode } = parsePurifierInfo(reply);
  expect([purifierVersion, purifierGear, exception, cartridgeLifeList, snCode]).toEqual(values);
});

// The fault code is a sum of bits: S3 is 1 + 2 and raises S1 and S2, S5 is 1 + 4 and raises S1 and
// S4. Without a fault the filters begin one place earlier, at the H token. Any gear with a C is
// recorded as C0.
test.each([
  ['M9039 C2 S3 H80 I70 J60 K50 L40 end', 'C0', ['M9039 S1', 'M9039 S2']],
  ['M9039 A1 S5 H80 I70 J60 K50 L40 end', 'A1', ['M9039 S1', 'M9039 S4']],
  ['M9039 A2 H80 I70 J60 K50 L40 end', 'A2', []],
])('the report "%s" sets gear and filters, and raises what is wrong', (text, purifierGear, raised) => {
  const { ext, alarms, hear } = createPrinter();
  // Replaced by the next report after 500 ms, before its 800 ms are over. If it were taken, S2
  // would show up among the alarms of the last two rows.
  hear('M9039 A4 S2 H1 I1 J1 K1 L1 end');
  vi.advanceTimersByTime(500);
  hear(text);
  vi.advanceTimersByTime(800);
  expect(purifierOf(ext)?.purifierGear).toBe(purifierGear);
  expect(alarms).toEqual(raised);
  // The filter life has a debounce of its own, which starts only when the report is taken.
  vi.advanceTimersByTime(1000);
  expect(purifierOf(ext)?.cartridgeLifeList).toEqual([80, 70, 60, 50, 40]);
});

test('the alarm of a fault ends with the fault', () => {
  const { withdrawn, hear } = createPrinter();
  hear('M9039 A2 S3 H80 I70 J60 K50 L40 end');
  vi.advanceTimersByTime(800);
  // S3 stands for S1 and S2, so S4 is the only fault that can be withdrawn.
  expect(withdrawn).toEqual(['M9039 S4']);
  hear('M9039 A2 S1 H80 I70 J60 K50 L40 end');
  vi.advanceTimersByTime(800);
  // The slice skips the S4 that was checked above. The splice empties the array, so the S1
  // expected below can only come from the disconnection.
  expect(withdrawn.splice(0).slice(1)).toEqual(['M9039 S2', 'M9039 S4']);
  // Needs no timers: handleAccessoryReport reaches no await on DISCONNECT, so all is done when the
  // call returns.
  hear('EXT_PURIFIER', 'DISCONNECT');
  expect(withdrawn).toContain('M9039 S1');
});

test('a purifier that connects right after its dongle is found', async () => {
  const list: AccessoryEntry[] = [];
  const { ext, purifier } = createPrinter({ list });
  ext.connected = true;
  purifier.onAccessoryMessageReport();
  await vi.advanceTimersByTimeAsync(1000);
  // While no purifier is known, an empty list is a full answer, and a look that gets it isn't
  // repeated. So the entry is found only by a look that the second message causes, at the latest
  // when its 3000 ms have passed.
  list.push(entry);
  purifier.onAccessoryMessageReport();
  await vi.advanceTimersByTimeAsync(3000);
  expect(purifierOf(ext)).toMatchObject({ id: 'AA:01' });
});

test('a dongle that says nothing has not unlinked its purifier', async () => {
  const ext = createFakeExt();
  installAccessoryService(ext, createFakeClock());
  // Here no command is spied; the answer without content comes from one layer below. It must count
  // as a failure and leave the record untouched.
  ext.apis = { setAccessoryInfo: async () => ({}) } as never;
  mergePurifierInfo(ext, entry);
  await expect(new Accessories(ext).deletePurifier()).rejects.toMatchObject({
    code: 'COMMON_OPERATION_FAIL',
  });
  expect(purifierOf(ext)).toMatchObject(entry);
});

// Each watch has its own debounce. With a shared one the second report would cancel the first, and
// A1 would be lost.
test('the reports of two machines are not mixed up', () => {
  const printers = [createPrinter(), createPrinter()];
  for (const [index, { hear }] of printers.entries()) hear(`M9039 A${index + 1}`);
  vi.runAllTimers();
  expect(printers.map(({ ext }) => purifierOf(ext)?.purifierGear)).toEqual(['A1', 'A2']);
});

test('a purifier that comes is read, and one that goes is forgotten', async () => {
  const { ext, commands, hear } = createPrinter();
  hear('EXT_PURIFIER', 'CONNECT');
  await vi.runAllTimersAsync();
  expect(purifierOf(ext)).toMatchObject({ id: 'AA:01', connectedStatus: 'success', purifierGear: 'A2' });

  // The purifier is disconnected while it is being read.
  commands.getPurifierInfo.mockImplementation(async () => {
    // Comes when the list has already passed the check of the changes counter. What keeps A3 out
    // of the record is the comparison of ids after getPurifierInfo.
    hear('EXT_PURIFIER', 'DISCONNECT');
    return { purifierGear: 'A3' };
  });
  hear('EXT_DONGLE', 'CONNECT');
  await vi.runAllTimersAsync();
  expect(purifierOf(ext)).toBeNull();
});

test.each([
  ['EXT_PURIFIER', 'PURIFIER DISCONNECT', false],
  ['EXT_DONGLE', 'DONGLE DISCONNECT', false],
  ['EXT_PURIFIER', 'PURIFIER DISCONNECT', true],
])('a lost connection (%s) raises an alarm during a job, and only then', async (board, alarm, isOfOthers) => {
  const { ext, alarms, hear } = createPrinter();
  const leave = async () => {
    hear('EXT_PURIFIER', 'CONNECT');
    await vi.runAllTimersAsync();
    hear(board, 'DISCONNECT');
  };
  ext.connected = true;
  await leave();
  expect(alarms).toEqual([]);
  // An untold job counts as work just like a running one, whatever the status says.
  if (isOfOthers) vi.spyOn(ext, 'hasUntoldJob', 'get').mockReturnValue(true);
  else ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  await leave();
  // Without a known purifier there is nothing to raise an alarm for.
  hear('EXT_DONGLE', 'DISCONNECT');
  expect(alarms).toEqual([alarm]);
});

test.each<[string, string[], AccessoryEntry, boolean]>([
  ['whose dongle comes back alone', ['EXT_DONGLE DISCONNECT', 'EXT_DONGLE CONNECT'], unlinked, false],
  [
    'that comes back for a moment',
    ['EXT_PURIFIER DISCONNECT', 'EXT_PURIFIER CONNECT', 'EXT_PURIFIER DISCONNECT'],
    unlinked,
    false,
  ],
  ['that comes back', ['EXT_PURIFIER DISCONNECT', 'EXT_PURIFIER CONNECT'], entry, true],
])('the alarm of a lost purifier %s ends only when it is found', async (_, reports, found, isOver) => {
  const list = [entry];
  const { ext, purifier, alarms, withdrawn, hear } = createPrinter({ id: 'LR360', list });
  ext.connected = true;
  await purifier.refreshAccessoryList();
  ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  // The first refresh found the purifier and so has already withdrawn both connection alarms.
  // Without this reset the last check would see those.
  withdrawn.length = 0;
  list[0] = found;
  // Nothing is awaited between the reports, so a look begun by CONNECT is still under way when the
  // next DISCONNECT comes. Its list is then discarded and asked for again.
  for (const report of reports) hear(...(report.split(' ') as [string, string]));
  await vi.runAllTimersAsync();
  // In the second row the later DISCONNECT finds no record any more and raises nothing.
  expect(alarms).toHaveLength(1);
  expect(withdrawn.includes(alarms[0]!)).toBe(isOver);
});

test.each<[string | undefined, string, MachineState, string[], string[], string?]>([
  [undefined, 'C0', 'START_PROCESS', ['C2'], []],
  ['C0', 'C0', 'START_PROCESS', ['C2'], []],
  ['C0', 'C0', 'START_PROCESS', ['C2'], [], 'EXT_DONGLE'],
  ['A3', 'A3', 'START_PROCESS', ['A3'], []],
  ['C0', 'A0', 'START_PROCESS', ['C2'], ['PURIFIER DISCONNECT']],
  // The user has switched the purifier off, so it stays off.
  ['A0', 'A0', 'START_PROCESS', [], []],
  [undefined, 'A0', 'IDLE', [], []],
])(
  'a purifier that connects (gear before: %s, after its start: %s) is started only if its laser works: %s',
  async (before, after, currentStatus, sent, told, board = 'EXT_PURIFIER') => {
    const { ext, commands, alarms, hear } = createPrinter({ id: 'LR360' });
    ext.connected = true;
    ext.deviceInfo = { currentStatus };
    const come = async (purifierGear: string) => {
      commands.getPurifierInfo.mockResolvedValue({ purifierGear });
      hear(board, 'CONNECT');
      await vi.runAllTimersAsync();
    };
    if (before) {
      await come('C0');
      // Sets the gear in which the purifier leaves. A0 without a start command under way means
      // that the user has switched it off.
      mergePurifierInfo(ext, { purifierGear: before });
      // The dongle's loss moves the gear from the record to JobGear and clears the record. The
      // purifier's own DISCONNECT and the later CONNECT then find no gear, and must keep the noted
      // one.
      hear('EXT_DONGLE', 'DISCONNECT');
      hear('EXT_PURIFIER', 'DISCONNECT');
      alarms.length = 0;
    }
    commands.setPurifierGear.mockImplementation(async () => {
      commands.getPurifierInfo.mockResolvedValue({ purifierGear: after });
      return '';
    });
    await come('A0');
    // One command at most, even if the purifier stays off: takeFound clears the noted gear before
    // joinJob runs, so the look behind the command doesn't send it again.
    expect(commands.setPurifierGear.mock.calls.flat()).toEqual(sent);
    expect(alarms).toEqual(told);
  },
);

test.each<[MachineState, string, boolean]>([
  ['START_PROCESS', 'A2', true],
  ['START_PROCESS', 'A2', false],
  ['BEFORE_START', 'C2', true],
])(
  'a purifier that left in %s and came back during a sleep of the phone is started in gear %s (reported: %s)',
  async (currentStatus, gear, isHeard) => {
    const list = [entry];
    const { ext, purifier, commands, hear } = createPrinter({ id: 'LR360', list });
    await purifier.refreshAccessoryList();
    ext.updateDeviceInfo({ currentStatus });
    // Both ways end in forget, which notes the gear before it clears the record: at once with the
    // report, otherwise when the next list shows the purifier unlinked.
    if (isHeard) hear('EXT_PURIFIER', 'DISCONNECT');
    else {
      list[0] = unlinked;
      await purifier.refreshAccessoryList();
      list[0] = entry;
    }
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
    commands.getPurifierInfo.mockResolvedValue({ purifierGear: 'A0' });
    await purifier.refreshAccessoryList();
    // A2 was in use during the job and is sent as it is. Before the start a gear doesn't count
    // yet, so C0 is noted instead, and joinJob replaces it with the gear from the job's head, C2.
    expect(commands.setPurifierGear.mock.calls).toEqual([[gear]]);
  },
);

test.each<[string, AccessoryEntry[], string | undefined, MachineState, string[]]>([
  ['left', [unlinked], undefined, 'START_PROCESS', ['PURIFIER DISCONNECT']],
  ['not answered', [], undefined, 'START_PROCESS', []],
  ['stalled', [entry], 'S4', 'START_PROCESS', ['M9039 S4']],
  ['left', [unlinked], undefined, 'IDLE', []],
])(
  'a purifier that has %s unnoticed raises an alarm only once its machine is known to be at work',
  async (_, list, exception, currentStatus, told) => {
    const { ext, purifier, commands, alarms } = createPrinter();
    await purifier.refreshAccessoryList();
    ext.deviceInfo = { currentStatus: 'DISCONNECT' };
    // Makes the empty list of the second row mean a busy dongle, so that no loss is told.
    vi.spyOn(ext, 'isDongleConnected').mockResolvedValue(true);
    commands.getConnectedList.mockResolvedValue(list);
    commands.getPurifierInfo.mockResolvedValue({ purifierGear: 'A2', exception });
    await purifier.refreshAccessoryList();
    ext.connected = true;
    // Triggers raiseWaiting while the status is still DISCONNECT. The alarms must stay in waiting
    // then, neither raised nor dropped.
    ext.updateDeviceInfo({});
    // The machine has not told yet whether it is at work.
    expect(alarms).toEqual([]);
    ext.updateDeviceInfo({ currentStatus });
    expect(alarms).toEqual(told);
    // The machine is at work now, yet nothing may be added. The idle row has dropped its alarm for
    // good, a purifier that left is no longer known, and S4 is skipped because it is already among
    // the raised ones.
    ext.updateDeviceInfo({ currentStatus: 'PAUSE_PROCESS' });
    await purifier.refreshAccessoryList();
    expect(alarms).toEqual(told);
  },
);

test.each([
  ['while it is started', (bounce: () => void) => bounce()],
  ['after a lost start command', (bounce: () => void) => void setTimeout(bounce, 1)],
])('a purifier that leaves a job and comes back %s is started again', async (_, next) => {
  const { ext, purifier, commands, hear } = createPrinter({ id: 'LR360' });
  ext.connected = true;
  await purifier.refreshAccessoryList();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  commands.getPurifierInfo.mockResolvedValue({ purifierGear: 'A0' });
  const bounce = () => {
    for (const type of ['DISCONNECT', 'CONNECT']) hear('EXT_PURIFIER', type);
  };
  // At this moment the record says A0 although A2 has been sent. JobGear must take the A0 for a
  // start that hasn't worked, not for the user's wish, and therefore note A2 again.
  commands.setPurifierGear.mockImplementationOnce(async () => {
    next(bounce);
    throw new Error('lost');
  });
  bounce();
  await vi.runAllTimersAsync();
  expect(commands.setPurifierGear.mock.calls).toEqual([['A2'], ['A2']]);
});

test('a purifier that leaves right behind the start of its job and comes back is started again', async () => {
  const { ext, purifier, commands, hear } = createPrinter({ id: 'LR360' });
  ext.connected = true;
  commands.getPurifierInfo.mockResolvedValue({ purifierGear: 'A0' });
  await purifier.refreshAccessoryList();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  // Still waits in its debounce when the purifier leaves, so the record says A0. Forget reads the
  // gear from the dropped report, C0, which joinJob turns into C2. With the A0 of the record the
  // purifier would stay off.
  hear('M9039 C2 H80 I70 J60 K50 L40 end');
  for (const type of ['DISCONNECT', 'CONNECT']) hear('EXT_PURIFIER', type);
  await vi.runAllTimersAsync();
  expect(commands.setPurifierGear.mock.calls).toEqual([['C2']]);
});

test.each([0, 900])('a purifier’s report from %i ms before it leaves does not bring it back', async (ms) => {
  const { ext, hear } = createPrinter();
  hear('EXT_PURIFIER', 'CONNECT');
  await vi.runAllTimersAsync();
  hear('M9039 A1 S0 H80 I70 J60 K50 L40 end');
  vi.advanceTimersByTime(ms);
  // After 0 ms the report itself still waits. After 900 ms it has been taken, but its filter life
  // waits until 1800 ms. Either would create a new record if forget didn't cancel both.
  hear('EXT_PURIFIER', 'DISCONNECT');
  vi.runAllTimers();
  expect(purifierOf(ext)).toBeNull();
});

test('a purifier stays known when the dongle can’t be asked', async () => {
  const { ext, purifier, commands } = createPrinter();
  await purifier.refreshAccessoryList();
  // A failed question ends as null, and the refresh returns before it touches the record.
  commands.getConnectedList.mockRejectedValueOnce(new Error('busy'));
  expect(await purifier.refreshAccessoryList()).toBeNull();
  expect(purifierOf(ext)?.purifierGear).toBe('A2');
});

test('a list that was asked for before a purifier left does not bring it back', async () => {
  const { ext, purifier, commands, hear } = createPrinter();
  await purifier.refreshAccessoryList();
  commands.getConnectedList.mockImplementationOnce(async () => {
    // Raises the changes counter while the list is on its way, so the linked entry below is out of
    // date and is ignored.
    hear('EXT_PURIFIER', 'DISCONNECT');
    return [entry];
  });
  await purifier.refreshAccessoryList();
  expect(purifierOf(ext)).toBeNull();
});

test('repeated messages do not multiply the questions to a silent purifier', async () => {
  const { ext, purifier, commands } = createPrinter();
  ext.connected = true;
  commands.getPurifierInfo.mockResolvedValue({});
  await Promise.all([1, 2, 3].map(() => purifier.lookForAccessories()));
  // The first two searches ask once each, notice after their pause that a newer one runs, and take
  // over its result. Only the third goes through all five looks.
  expect(commands.getPurifierInfo).toHaveBeenCalledTimes(2 + 5);
});

test('a new purifier is shown without the values of the last one', async () => {
  const list = [entry];
  const { ext, purifier, commands } = createPrinter({ list });
  await purifier.refreshAccessoryList();
  // Another id than the known one makes refresh forget the old record first. As the question that
  // follows fails, nothing fills the gear in again.
  list[0] = { ...entry, id: 'BB:02' };
  commands.getPurifierInfo.mockRejectedValueOnce(new Error('lost'));
  await purifier.refreshAccessoryList();
  expect(purifierOf(ext)).toMatchObject({ id: 'BB:02' });
  expect(purifierOf(ext)).not.toHaveProperty('purifierGear');
});

test('a purifier whose gear command got lost is shown in its real gear', async () => {
  const { ext, purifier, commands } = createPrinter();
  await purifier.refreshAccessoryList();
  commands.setPurifierGear.mockRejectedValueOnce(new Error('lost'));
  purifier.autoGear.setPurifierGearDebounced('C-1');
  // Overwrites the A2 in the record, so the A2 expected at the end can only come from asking the
  // purifier anew.
  mergePurifierInfo(ext, { purifierGear: 'C0' });
  await vi.runAllTimersAsync();
  expect(purifierOf(ext)?.purifierGear).toBe('A2');
});

// A purifier whose record already says C0 needs no command.
test.each([
  ['A2', ['C-1']],
  ['C0', []],
])('at the start of a print a purifier in gear %s is sent %j', async (purifierGear, told) => {
  const { ext, purifier, commands } = createPrinter();
  commands.getPurifierInfo.mockResolvedValue({ purifierGear });
  const { autoGear } = purifier;
  Object.assign(ext.events, {
    onAccessoriesConnectSuccess: () => autoGear.setPurifierGearDebounced('C-1'),
  });
  await autoGear.autoPurifierGearOnProcessStart();
  vi.advanceTimersByTime(800);
  expect(commands.setPurifierGear.mock.calls.flat()).toEqual(told);
});

test.each([
  ['getConnectedList', () => Promise.reject(new Error('lost'))],
  // An empty list, as from a busy dongle.
  ['getConnectedList', async () => []],
  ['getPurifierInfo', () => Promise.reject(new Error('lost'))],
  ['setPurifierGear', () => Promise.reject(new Error('lost'))],
] as const)(
  'a print starts its purifier although one answer to %s gets lost',
  async (lost, answer: () => Promise<never[]>) => {
    const { ext, purifier, commands } = createPrinter();
    const { autoGear } = purifier;
    ext.connected = true;
    Object.assign(ext.events, {
      onAccessoriesConnectSuccess() {
        autoGear.setPurifierGearDebounced('C-1');
        mergePurifierInfo(ext, { purifierGear: 'C0' });
      },
    });
    vi.spyOn(ext, 'isDongleConnected').mockResolvedValue(true);
    // Makes the purifier known first. Only then does an empty list count as silence and lead to
    // another look, rather than as a machine without a purifier.
    await purifier.refreshAccessoryList();
    commands[lost].mockImplementationOnce(answer as never);
    // Not awaited, as the repeated looks and the debounced command need the timers that are run
    // next.
    void autoGear.autoPurifierGearOnProcessStart();
    await vi.runAllTimersAsync();
    // The last command counts, because in the row for setPurifierGear the one before it has
    // failed.
    expect(commands.setPurifierGear.mock.settledResults.at(-1)).toEqual({ type: 'fulfilled', value: 'OK' });
  },
);

test('a job starts the purifier in the gear that was chosen for it', async () => {
  const { ext } = createPrinter();
  const head = async () => (await ext.accessories!.getAccessoriesGcode()).head;
  // The first key is what a missing serial number would yield. Its 1 must never be used, so C2 is
  // expected as long as no serial number is known.
  storage.set('auto_purifier_gear_undefined', '1').set('auto_purifier_gear_K1', '3');
  expect(await head()).toBe('M9039 C2');
  ext.deviceInfo = { defaultPurifierGear: 4 };
  expect(await head()).toBe('M9039 C4');
  // With the serial number the gear stored for this purifier is found, and its 3 goes before the
  // machine's default of 4.
  mergePurifierInfo(ext, { snCode: 'K1' });
  expect(await head()).toBe('M9039 C3');
});

/*
 * Runs whole prints through the processor against a pretended printer and phone, on fake timers. A
 * map from path to size stands for the phone's disk, and a list of calls records what the printer
 * was asked, in order. A test starts a print, moves the clock, changes the map or the fakes on the
 * way, and then compares the result with the calls. Two tests need no running print: one checks
 * the order of passes, the other the keeping of a task's files.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createListedPrinter } from '../task-list/fake-listed-printer';
import { ShownPrint } from '../task-list/shown-print';
import { keepTaskFiles, type PrintTaskFiles } from '../task-list/task-files';
import { newPasses } from './pass-files';
import { FilmPrintProcessor } from './print-processor';

beforeEach(() => {
  vi.useFakeTimers();
  // Vitest runs the returned function after each test, so the fake clock doesn't leak into the
  // next one.
  return () => vi.useRealTimers();
});

const FOLDER = '/app/task/T1';
/**
 * The folder ends in a slash, which the transfer strips before it adds a file name. Otherwise the
 * paths would not match the keys of the map.
 */
const task = { id: 'T1', gcodeRootPath: `${FOLDER}/`, pdPath: `${FOLDER}/PV21.pd` } as PrintTaskFiles;

/** A task of two passes. `files` are those that the phone makes of it, `left` those that are there already. */
function startPrinting(files: Map<string, number>, left: readonly string[] = []) {
  // The files are set aside and the map is emptied, as they shall appear only with `startRIP`. It
  // stays the caller's own map, so a test can add or grow files during the print.
  const made = [...files];
  files.clear();
  for (const name of left) files.set(`${FOLDER}/${name}`, 10);
  // A pass below 10 bytes counts as still being written. With two files in total, pass 1 gives a
  // progress of 50 and pass 2 gives 100, which ends the sending.
  const record = { id: 'T1', snCode: 'SN1', currentStatus: 'WAIT_START', pdFileSize: 10, totalPdFileNum: 2 };
  const calls: string[] = [];
  const call = (name: string) =>
    vi.fn(async ({ params }: { params: Record<string, unknown> }) => {
      // The head and the first pass both carry index 1, so both are noted as "uploadPD 1". Calls
      // without an index are noted by name alone.
      calls.push(`${name} ${params.pass_index ?? ''}`.trim());
      return {};
    });
  const apis = Object.fromEntries(
    ['startRIP', 'uploadPD', 'resetWaitCount', 'transferFinished', 'cancelTask'].map((name) => [
      name,
      call(name),
    ]),
  );
  // Holds for the first call; a repeated `startRIP` is just noted and makes no files.
  apis.startRIP!.mockImplementationOnce(async () => {
    calls.push('startRIP');
    for (const [path, size] of made) files.set(path, size);
    return {};
  });
  const generate = vi.fn(async (): Promise<unknown> => ({ code: 0 }));
  const ext = createListedPrinter({
    showToast() {},
    processUtils: { generatePrnSync: generate, renewCalibrationPath: async () => undefined },
    taskController: {
      getTaskDetail: async () => record,
      findTask: async () => record,
      getDeviceTasks: async () => ({ tasks: [record], historyTasks: [] }),
      // Writes into the one record that the lookups return, so progress and status can be read
      // from it afterwards.
      updadeTaskInfo: async (_: string, fields: object) => void Object.assign(record, fields),
      cancelTask: async (taskId: string) => apis.cancelTask!({ params: { taskId } }),
      moveTaskToHistory: async () => void Object.assign(record, { currentStatus: 'CANCEL_PROCESS' }),
      getTaskById: () => undefined,
      historyTasks: [],
    },
  });
  // The printer lists the task until a cancel has been asked for.
  const getDeviceTasks = async () => ({ tasks: apis.cancelTask!.mock.calls.length > 0 ? [] : [record] });
  ext.apis = { ...apis, getDeviceTasks } as never;
  Object.assign(ext.fileHelper, {
    // A folder has no entry of its own, so it exists when some file lies under it.
    exists: async (path: string) =>
      files.has(path) || [...files.keys()].some((file) => file.startsWith(`${path}/`)),
    // Only the size counts. A path that isn't in the map reads as an empty buffer, because an
    // undefined length becomes 0.
    read2Buffer: async (path: string) => new ArrayBuffer(files.get(path)!),
    // Gives full paths; the transfer cuts them down to names.
    readdirSync: async () => [...files.keys()],
    removeSync: async (path: string) => files.delete(path),
  });
  const processor = new FilmPrintProcessor(ext);
  // The print is already under way when the caller gets `run`, but it gets past its waits only as
  // the test moves the clock.
  return { ext, processor, apis, calls, record, generate, run: processor.startAutoPrint(task) };
}

/**
 * The second pass has 4 of its 10 bytes, so a print of these files can't finish until a test sets
 * it to 10.
 */
const allFiles = () =>
  new Map([
    [`${FOLDER}/PV21.pd`, 10],
    [`${FOLDER}/passdata_1.pd`, 10],
    [`${FOLDER}/passdata_2.pd`, 4],
  ]);

test('passes go in the order of their numbers, each once', () => {
  // Sorted as text, 10 would come before 2 and 9. PV21.pd lacks the mark of a pass, and
  // passdata_1.pd counts as sent.
  const names = ['passdata_10.pd', 'passdata_9.pd', 'PV21.pd', 'passdata_2.pd', 'passdata_1.pd'];
  expect(newPasses(names, new Set(['passdata_1.pd']))).toEqual([
    'passdata_2.pd',
    'passdata_9.pd',
    'passdata_10.pd',
  ]);
});

test('a pass is sent when it is whole, and sent again when the printer has not taken it', async () => {
  const files = allFiles();
  const { run, apis, calls, record } = startPrinting(files);
  // The rejection takes the place of the noting fake for one call, so the failed head upload is
  // missing from `calls`. The next attempt waits until 10 seconds after the first began.
  apis.uploadPD!.mockRejectedValueOnce(new Error('busy'));
  await vi.advanceTimersByTimeAsync(12_000);
  expect(calls).toEqual(['startRIP']);
  await vi.advanceTimersByTimeAsync(5000);
  // The repeated head and the whole first pass. The second pass is held back at 4 bytes.
  expect(calls).toEqual(['startRIP', 'uploadPD 1', 'uploadPD 1']);
  expect(record).toMatchObject({ transformProgress: 50 });
  files.set(`${FOLDER}/passdata_2.pd`, 10);
  // A pass that is too short is read again every 3 seconds, so the grown file is noticed within
  // this step.
  await vi.advanceTimersByTimeAsync(3000);
  expect(await run).toMatchObject({ code: 0 });
  expect(calls.slice(3)).toEqual(['uploadPD 2', 'transferFinished']);
});

test('a head file that the phone has only just begun is not sent empty, and the printer waits for it', async () => {
  const files = allFiles().set(`${FOLDER}/PV21.pd`, 0);
  const { calls } = startPrinting(files);
  await vi.advanceTimersByTimeAsync(15_000);
  // The head is looked for once a second and every tenth look asks the printer to wait, so 15
  // seconds hold one such request.
  expect(calls).toEqual(['startRIP', 'resetWaitCount']);
  files.set(`${FOLDER}/PV21.pd`, 10);
  await vi.advanceTimersByTimeAsync(3000);
  expect(calls[2]).toBe('uploadPD 1');
});

test('a file that the printer does not take at all ends the task', async () => {
  const { run, apis, record } = startPrinting(allFiles());
  apis.uploadPD!.mockRejectedValue(new Error('busy'));
  // Three attempts of 10 seconds each, with room for the start of the print.
  await vi.advanceTimersByTimeAsync(40_000);
  expect(await run).toMatchObject({ code: -1, msg: 'UPLOAD PD TIME_OUT 30s' });
  expect(apis.uploadPD).toHaveBeenCalledTimes(3);
  expect(apis.cancelTask).toHaveBeenCalledOnce();
  expect(record.currentStatus).toBe('CANCEL_PROCESS');
});

test('data that the phone can no longer read end the task', async () => {
  const files = allFiles();
  const { run, apis, record, ext } = startPrinting(files);
  const gone = async () => Promise.reject(new Error('no such file'));
  // The files still exist and are listed; just their content can't be read. Three tries, a second
  // apart, fit into the 5 seconds below.
  Object.assign(ext.fileHelper, { read2Buffer: gone });
  await vi.advanceTimersByTimeAsync(5000);
  expect(await run).toMatchObject({ code: -1, msg: 'no such file' });
  expect(apis.cancelTask).toHaveBeenCalledOnce();
  expect(record.currentStatus).toBe('CANCEL_PROCESS');
});

test('a print goes on though the phone loses one answer in the middle', async () => {
  const files = allFiles();
  // Without this file the transfer keeps listing the folder after the first pass, and one of those
  // listings is the answer to be lost.
  files.delete(`${FOLDER}/passdata_2.pd`);
  const { run, ext, apis, calls } = startPrinting(files);
  await vi.advanceTimersByTimeAsync(4000);
  expect(calls.at(-1)).toBe('uploadPD 1');
  // Fails once; the phone is asked again a second later, so the print never sees the error.
  vi.spyOn(ext.fileHelper, 'readdirSync').mockRejectedValueOnce('no answer');
  await vi.advanceTimersByTimeAsync(10_000);
  files.set(`${FOLDER}/passdata_2.pd`, 10);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await run).toMatchObject({ code: 0 });
  expect(apis.cancelTask).not.toHaveBeenCalled();
});

test.each(['startRIP', 'transferFinished'])(
  'a print is completed though the printer’s answer to %s gets lost',
  async (name) => {
    const { run, ext } = startPrinting(allFiles().set(`${FOLDER}/passdata_2.pd`, 10));
    const { [name]: tell } = ext.apis as unknown as Record<string, (request: object) => Promise<unknown>>;
    // The first call fails and the later ones reach the original fake, so a count of two means one
    // repetition.
    const told = vi.fn((request: object) => tell!(request)).mockRejectedValueOnce(new Error('timeout'));
    Object.assign(ext.apis!, { [name]: told });
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await run).toMatchObject({ code: 0 });
    expect(told).toHaveBeenCalledTimes(2);
  },
);

test('a print that is cancelled while the phone looks for its calibration does not begin', async () => {
  const { run, ext, calls, processor } = startPrinting(allFiles());
  // The wait runs on the fake clock, so the stop after 100 ms falls in the middle of it.
  vi.spyOn(ext.processUtils, 'renewCalibrationPath').mockImplementation(() => sleep(500));
  await vi.advanceTimersByTimeAsync(100);
  processor.stopTaskRIP('T1');
  await vi.advanceTimersByTimeAsync(5000);
  expect([await run, calls]).toMatchObject([{ msg: 'CANCEL' }, []]);
});

test('a print that is cancelled during its last pass is not reported as completely sent', async () => {
  const { run, apis, processor } = startPrinting(allFiles().set(`${FOLDER}/passdata_2.pd`, 10));
  apis.uploadPD!.mockImplementation(async ({ params }) => {
    // The upload still succeeds and brings the progress to 100. The check after the passes has to
    // turn this success into a cancel and leave out `transferFinished`.
    if (params.pass_index === 2) processor.stopTaskRIP('T1');
    return {};
  });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await run).toMatchObject({ msg: 'CANCEL' });
  expect(apis.transferFinished).not.toHaveBeenCalled();
});

test('a print that is paused after its data were sent is not reported as sent once more', async () => {
  const { run, ext, apis, record } = startPrinting(allFiles().set(`${FOLDER}/passdata_2.pd`, 10));
  // The answer fails after 10 seconds, yet the print is done before 7: the report of the end isn't
  // waited for.
  apis.transferFinished!.mockImplementation(() => sleep(10_000).then(() => Promise.reject('timeout')));
  await vi.advanceTimersByTimeAsync(7000);
  expect(await run).toMatchObject({ code: 0 });
  // The pause arrives while the first report is still open. When that fails, the shown print is
  // paused and no second report goes out.
  new ShownPrint(ext, console).take({ ...record, currentStatus: 'PAUSED' });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(apis.transferFinished).toHaveBeenCalledOnce();
});

test.each([
  ['makes the next pass', 0],
  ['writes the next pass', 4],
])('the printer is told to keep waiting while a slow phone %s', async (_, size) => {
  const files = allFiles();
  files.delete(`${FOLDER}/passdata_2.pd`);
  const { calls } = startPrinting(files);
  await vi.advanceTimersByTimeAsync(5000);
  // Size 0 stands for a file that isn't there at all, 4 for one that has been begun.
  if (size) files.set(`${FOLDER}/passdata_2.pd`, size);
  // Requests come about every 10 seconds while a pass is missing and every 9 while it grows, so
  // each window of 15 seconds must hold at least one.
  for (const seconds of [15, 15, 15]) {
    calls.length = 0;
    await vi.advanceTimersByTimeAsync(1000 * seconds);
    expect(calls).toContain('resetWaitCount');
  }
  // The phone may have failed without a word, so the printer is not asked to wait on.
  await vi.advanceTimersByTimeAsync(100_000);
  // By now 150 seconds have passed. Both limits, 120 looks of 1 second and 40 of 3 seconds, are
  // used up at about 120, so the printer hears nothing more.
  calls.length = 0;
  await vi.advanceTimersByTimeAsync(30_000);
  expect(calls).toEqual([]);
});

test('without a head file the printer is kept waiting for two minutes', async () => {
  // With an empty map `startRIP` is answered but no file ever appears.
  const { run, calls } = startPrinting(new Map());
  await vi.advanceTimersByTimeAsync(130_000);
  expect(await run).toMatchObject({ code: -1, msg: 'RIP TIME OUT HEAD NOT FOUND' });
  // 120 looks with a request at every tenth make 12. The last one goes out on the very look that
  // gives up.
  expect(calls.filter((name) => name === 'resetWaitCount')).toHaveLength(12);
});

test('when the phone fails in the middle of a print, the print is cancelled on the printer', async () => {
  const files = allFiles();
  files.delete(`${FOLDER}/passdata_2.pd`);
  const { run, apis, generate } = startPrinting(files);
  // Ends with a code other than 0 after 20 seconds, while the transfer still waits for the second
  // pass. `setTimeout` hands its third argument to `resolve`.
  generate.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 20_000, { code: 7 })));
  await vi.advanceTimersByTimeAsync(25_000);
  expect(await run).toMatchObject({ msg: 'CANCEL' });
  expect(apis.cancelTask).toHaveBeenCalledOnce();
});

test.each([
  ['has ended', ['PV21.pd', 'passdata_2.pd']],
  ['has ended, and an answer is lost', ['PV21.pd', 'passdata_2.pd']],
  // Only the progress file is left, as all passes that were made had been sent.
  ['still writes', ['progressValue.txt']],
])(
  'after the app has ended in the middle of a print, all passes are sent again: its kit %s',
  async (kit, left) => {
    // Empty, so `startRIP` makes nothing here; the files come one by one from the `generate` fake
    // below.
    const files = new Map<string, number>();
    const write = (name: string) => files.set(`${FOLDER}/${name}`, 10);
    // The printer had already got the first pass.
    const { run, calls, generate, ext } = startPrinting(files, left);
    if (kit.endsWith('lost')) vi.spyOn(ext.fileHelper, 'readdirSync').mockRejectedValueOnce('no answer');
    // Plays the kit of the earlier run, which would still write a pass at 3.5 seconds unless it is
    // ended before.
    const late = setTimeout(() => kit === 'still writes' && write('passdata_2.pd'), 3500);
    const terminatePVFileProcess = async () => clearTimeout(late);
    Object.defineProperty(ext, 'zqm', { value: { terminatePVFileProcess } });
    // The head comes 4 seconds after the start, the first pass after 8 and the second after 12, so
    // a second pass seen earlier is an old one.
    generate.mockImplementation(async () => {
      for (const name of ['PV21.pd', 'passdata_1.pd', 'passdata_2.pd']) {
        await sleep(4000);
        write(name);
      }
      return { code: 0 };
    });
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await run).toMatchObject({ code: 0 });
    // An old second pass, whole at 10 bytes, would give a progress of 100 and end the sending
    // without the first pass. This order shows that it wasn't used.
    expect(calls).toEqual(['startRIP', 'uploadPD 1', 'uploadPD 1', 'uploadPD 2', 'transferFinished']);
  },
);

test('a phone that is slow to end a cancelled print does not end the next one', async () => {
  const files = allFiles().set(`${FOLDER}/passdata_2.pd`, 10);
  const { run, ext, generate } = startPrinting(files);
  let isEnded = false;
  // Ending the earlier print takes 2 seconds, and the flag tells when it is over.
  const terminatePVFileProcess = () => sleep(2000).then(() => (isEnded = true));
  Object.defineProperty(ext, 'zqm', { value: { terminatePVFileProcess } });
  generate.mockImplementation(async () => {
    // If the ending falls into the 2.5 seconds of this run, the flag changes in between and the
    // answer is code 7. So the print succeeds only if it waits for the ending before it starts.
    const wasEnded = isEnded;
    await sleep(2500);
    return { code: wasEnded === isEnded ? 0 : 7 };
  });
  // The cancel of an earlier print.
  new ShownPrint(ext, console).setMachineState('CANCEL_PROCESS');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await run).toMatchObject({ code: 0 });
});

test('a print that is cancelled while the phone still ends another one is not begun', async () => {
  const { run, ext, generate, processor } = startPrinting(new Map());
  // The ending takes 4 seconds, so the stop after 2 comes while the new print still waits for it.
  Object.defineProperty(ext, 'zqm', { value: { terminatePVFileProcess: () => sleep(4000) } });
  new ShownPrint(ext, console).setMachineState('CANCEL_PROCESS');
  await vi.advanceTimersByTimeAsync(2000);
  processor.stopTaskRIP('T1');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await run).toMatchObject({ msg: 'CANCEL' });
  expect(generate).not.toHaveBeenCalled();
});

test('a print is not sent without its colour profile while the phone does not tell whether that is there', async () => {
  const ext = createListedPrinter({ commonPath: '/app', processUtils: { getIccName: () => 'film.icm' } });
  // A rejection is no answer, unlike false, which would say that the profile is absent.
  const exists = () => Promise.reject(new Error('timeout'));
  // The other file calls don't fail, so the expected "timeout" can come only from `exists`.
  const files = { exists, copy: vi.fn(), read2JSON: async () => ({}), writeJSON: async () => true };
  Object.assign(ext.fileHelper, files);
  const optionalIccPath = (name: string) => `${FOLDER}/${name}`;
  await expect(keepTaskFiles(ext, { ...task, whiteLayerPath: '', optionalIccPath })).rejects.toThrow(
    'timeout',
  );
});

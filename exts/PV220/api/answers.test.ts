/*
 * Checks how raw answers of a UV printer become queue entries, offsets, ink tanks and the place of
 * an interrupted print. The readers are called directly with small made-up answers, many of them
 * with nulls, empty values or numbers written as texts.
 */
import { expect, test } from 'vitest';
import { inkSlotIssue } from '../checks/ink-slots';
import { readBaseConfig, readInkTanks, readInterrupted, readNumbers } from './answers';
import { readTaskList, type UvReportedTask } from './task-answers';

/**
 * `fields` come last, so a case can override the status or any other default.
 */
const task = (id: string, index: number, fields: Partial<UvReportedTask> = {}): UvReportedTask => ({
  ...{ id, index, status: 'WAIT_PRINT', frameIndex: 0, processingTime: 2 },
  ...fields,
});
const history = ['a', 'b', 'c'].map((id) => task(id, 0, { status: 'FINISHED' }));

// In the first row the running print takes place -1, so the next task gets 0 and its total is 1,
// not 2. The processing time of 2 becomes a timeUse of 2000, and frame index 0 becomes 1.
test.each<[string, UvReportedTask[], object[]]>([
  [
    'the running print has the place -1 and is not counted by others',
    [task('now', 0, { status: 'PRINTING' }), task('next', 1)],
    [
      { id: 'now', index: -1, currentStatus: 'START_PROCESS', timeUse: 2000, frameIndex: 1, total: 1 },
      { id: 'next', index: 0, currentStatus: 'WAIT_PRINT', total: 1 },
    ],
  ],
  [
    'the first task waits for its start when nothing is printed',
    [task('next', 1, { status: 'PAUSED' }), task('later', 2, { status: 'ODD' })],
    [
      { id: 'next', index: 0, currentStatus: 'WAIT_START', total: 2 },
      { id: 'later', index: 1, currentStatus: undefined },
    ],
  ],
  [
    'a task whose data are being made has already begun',
    [task('next', 1, { type: 'RIP_PROCESSING', status: 'TRANSFERRING' })],
    [{ currentStatus: 'START_PROCESS' }],
  ],
])('in the queue, %s', (_, print_tasks, expected) => {
  const list = readTaskList({ print_tasks, history_tasks: history, totalPrintTaskCount: print_tasks.length });
  expect(list.deviceProTasks).toMatchObject(expected);
  // Three finished tasks go in and two come out, while the raw history keeps all three.
  expect(list.deviceHisTasks.map(({ id }) => id)).toEqual(['a', 'b']);
  expect(list.history_tasks).toHaveLength(3);
});

test.each([null, {}])('%j is an empty queue, unless the printer counts tasks', (list) => {
  const answer = { print_tasks: list as null, history_tasks: history };
  expect(readTaskList(answer)).toMatchObject({ deviceProTasks: [] });
  // With a count of 1 but no list, an empty queue would be a false answer, so the reader throws.
  expect(() => readTaskList({ ...answer, totalPrintTaskCount: 1 })).toThrow('does not tell its queue');
});

test.each([null, {}, '', [null]])('a history of %j does not hide the queue', (list) => {
  const answer = { print_tasks: [task('next', 1)], history_tasks: list as null };
  expect(readTaskList(answer)).toMatchObject({ deviceProTasks: [{ id: 'next' }], deviceHisTasks: [] });
});

test('the distances between head and sensor are known only when the printer reports them', () => {
  // The offset is 12 - 6 = 6, and 5400 seconds are 1.5 hours.
  const known = { linearToHeadDistance: 12, bestPrintHeight: 6, processTotalTime: 5400, standbyTime: 0 };
  expect(readBaseConfig(known)).toMatchObject({
    zValueOffset: 6,
    scanHeightOffset: 6,
    timeModeWorking: '1.5',
  });
  expect(readBaseConfig({ bestPrintHeight: 6 })).not.toHaveProperty('zValueOffset');
  // A null scan height falls back to the height for prints, again 12 - 6.
  expect(readBaseConfig({ ...known, bestScanHeight: null })).toMatchObject({ scanHeightOffset: 6 });
  for (const unknown of [null, '', 0]) {
    expect(readBaseConfig({ ...known, bestPrintHeight: unknown })).not.toHaveProperty('zValueOffset');
  }
});

test('numbers that arrive as texts are read as numbers', () => {
  const told = { waste: { level: '2', exist: true }, heads: [{ temp: '61.5', name: 'uv' }, null] };
  expect(readNumbers(told)).toEqual({
    waste: { level: 2, exist: true },
    heads: [{ temp: 61.5, name: 'uv' }, null],
  });
  expect(readBaseConfig({ printHeadOverheatThreshold: '45' })).toMatchObject({
    printHeadOverheatThreshold: 45,
  });
  const tank = { serial: 'PVINK0UC1', exist: true, level: '1' as never };
  // In a serial number, position 7 is the colour and position 6 the type, so PVINK0UC1 gives C and
  // U. Had 000000012 been turned into the number 12, its colour '1' at position 7 would be lost.
  const { inkRoad1 } = readInkTanks({ inkRoad1: [tank, { ...tank, serial: '000000012' }] });
  expect(inkRoad1!.map((told) => inkSlotIssue(told, 'C', 'U'))).toEqual(['insufficient', 'mismatch']);
  expect(inkRoad1![1]!.color).toBe('1');
});

test('an interrupted print goes on from the pass that the printer names, or not at all', () => {
  const place = { powerDownPass: '7', powerDownFinishDotCurPass: 120 };
  // Just the pass and the dot count are converted; the id '12' stays a text.
  expect(readInterrupted({ id: '12', ...place })).toEqual({ id: '12', ...place, powerDownPass: 7 });
  for (const powerDownPass of [null, undefined])
    expect(() => readInterrupted({ id: '12', ...place, powerDownPass })).toThrow('where the print');
  // Without an id there is no interrupted print, so a missing pass is no error.
  expect(readInterrupted({ id: '', powerDownPass: null })).toEqual({ id: '', powerDownPass: null });
});

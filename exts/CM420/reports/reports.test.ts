/*
 * Checks how a report is split and routed, how a reported state is weighed against the job's
 * stage, and how waits for reports end. The first two are tables of plain calls. The later tests
 * give each machine its own `TopicWaits` and drive `commandUntilReport` and `gotoWithRetry` with
 * fake commands.
 */
import { expect, test, vi } from 'vitest';
import { TopicWaits } from '@/ext-framework/core/reports/topic-waits';
import { commandUntilReport, gotoWithRetry } from '../device/motion';
import { decideStatus } from '../states';
import { normalizeMqttReport, routePath } from './normalize-report';
import type { AwaitedTopic } from './topics';

const PATH = '/v1/platform/device/state';
/**
 * Puts the path under that many `data` keys: `wrap(2)` is `{ data: { data: { [PATH]: … } } }`.
 */
const wrap = (levels: number): unknown =>
  levels ? { data: wrap(levels - 1) } : { [PATH]: { mode: 'Idle' } };

// The last two cases mark the limit of `unwrap`: the eighth pass still finds the path inside
// `wrap(8)`, while `wrap(9)` stays as it is, has no `url` and so routes to ''. In the list, `{}`
// and 7 cause one warning each.
test.each([
  ['by path', { method: 'REPORT', data: { [PATH]: 1, note: 2 } }, [PATH], 1],
  ['as one item', { url: 'platform/device/state', data: {} }, [PATH], 0],
  [
    'a list of notices',
    { method: 'NOTIFY', data: [{ name: 'a' }, { info: { name: '/b' } }, {}, 7] },
    ['/v1/a', '/v1/b'],
    2,
  ],
  ['a record', { method: 'NOTIFY-RECORD', data: { name: 'project/x' } }, ['/v1/project/x'], 0],
  ['a name in a report', { method: 'report', data: { name: 'x' } }, [''], 1],
  ['wrapped eight times', { method: 'REPORT', data: wrap(8) }, [PATH], 0],
  ['wrapped nine times', { method: 'REPORT', data: wrap(9) }, [''], 1],
])('reads a report that comes %s', (_, message, paths, warnings) => {
  const warn = vi.fn();
  expect(normalizeMqttReport(message, warn).map(({ url }) => routePath(url))).toEqual(paths);
  expect(warn).toHaveBeenCalledTimes(warnings);
});

test.each([
  ['IDLE', 'START_PROCESS', 'DEFER'],
  ['IDLE', 'PAUSE_PROCESS', 'DEFER'],
  ['IDLE', 'FINISH_PROCESS', 'SUPPRESS'],
  ['IDLE', 'BEFORE_START', 'APPLY'],
  ['PAUSE_PROCESS', 'START_PROCESS', 'APPLY'],
  [undefined, 'FINISH_PROCESS', 'APPLY'],
] as const)('the state %s in the stage %s: %s', (event, stage, decision) => {
  expect(decideStatus(event, stage)).toBe(decision);
});

const machineReports = () => new TopicWaits<AwaitedTopic, unknown>();

test('a report ends the oldest wait for its own machine', async () => {
  const [mine, other] = [machineReports(), machineReports()];
  const waits = [other, mine, mine].map((reports) => reports.waitForSocketEvent('GOTO_FINISH', 50));
  // Takes up the rejections before the waits of 50 ms run out. Only the second wait gets the
  // report, as the first belongs to the other machine.
  const results = Promise.allSettled(waits);
  expect(mine.serve('GOTO_FINISH', 'first')).toBe(true);
  expect(mine.serve('MEASURE_DONE', 'none')).toBe(false);
  expect(await results).toMatchObject([
    { reason: { message: 'waitForSocketEvent timeout: GOTO_FINISH' } },
    { value: 'first' },
    { status: 'rejected' },
  ]);
});

test('a refused command leaves no wait behind that would take the next report', async () => {
  const reports = machineReports();
  const wait = (signal: AbortSignal) => reports.waitForSocketEvent('RESET_FINISH', 1000, signal);
  await expect(commandUntilReport(() => Promise.reject(new Error('refused')), wait)).rejects.toThrow(
    'refused',
  );
  // The limit of 1000 ms has not passed yet, so only the refusal can have removed the wait.
  expect(reports.serve('RESET_FINISH', {})).toBe(false);

  const cancel = new AbortController();
  const measuring = commandUntilReport(async () => undefined, wait, cancel.signal);
  cancel.abort();
  await expect(measuring).rejects.toMatchObject({ isDeviceCancellation: true });
});

// Four attempts have three pauses between them, each 300 ms longer than the last; after the
// fourth, the refusal itself reaches the caller.
test.each([
  [500, 4, [400, 700, 1000]],
  [400, 1, []],
])('a move that is refused with %i is sent %i times', async (code, attempts, pauses) => {
  const sendGoto = vi.fn(() => Promise.reject({ code }));
  const sleep = vi.fn(async () => undefined);
  const reports = machineReports();
  const waitFinish = (signal: AbortSignal) => reports.waitForSocketEvent('GOTO_FINISH', 1000, signal);
  await expect(gotoWithRetry({ sendGoto, waitFinish, sleep })).rejects.toEqual({ code });
  expect(sendGoto).toHaveBeenCalledTimes(attempts);
  expect(sleep.mock.calls.flat()).toEqual(pauses);
});

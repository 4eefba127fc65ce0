/*
 * Runs the head temperature service against a fake printer, from the alarm and the pause to
 * continuing, cooling and polling. createHotPrinter starts with head 1 at 50 degrees, a threshold
 * of 45 and a closed lid. A test then changes `temps` and `doors` in place, reports the job's
 * status with `work` and raises the alarm with `alarm`. Changed temperatures reach the service
 * with its next poll, and timers run only when a test moves the time on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { createFakeUvPrinter } from '../fake-printer';
import { COOLING_MAX_DURATION_SEC } from '../model/limits';

beforeEach(() => void vi.useFakeTimers());
// Timers and globals are restored after each test, so that none leaks into the next.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const TASK = 'T1';

/** A printer with a job, whose heads are as hot as `temps` says. */
function createHotPrinter(threshold: number | undefined = 45) {
  // The fake reads this array at each question, so tests must change its items and not replace it.
  const temps: (number | null)[] = [50, 30];
  // True means open. The closed lid lets a job continue but blocks a cooling, which needs all
  // three open.
  const doors = { front: true, rear: true, lid: false };
  const sent: string[] = [];
  const { ext, push } = createFakeUvPrinter({
    getPrinterHeadInfo: () => ({
      printer_head_param: temps.map((temp, at) => ({ ink_road: at + 1, exit_state: true, temp })),
    }),
    getPeripheralStatus: () => ({
      lid: doors.lid,
      doors: [
        { type: 1, status: doors.front },
        { type: 2, status: doors.rear },
      ],
    }),
    startHeadCooling: ({ data }: { data: object }) => sent.push(`cool ${JSON.stringify(data)}`),
    stopHeadCooling: () => sent.push('stop cooling'),
  });
  ext.updateDeviceInfo({ printHeadOverheatThreshold: threshold, snCode: 'SN1' });
  // Nothing resumes by itself here: a test has to report the running job with `work` afterwards.
  const resume = vi.spyOn(ext.processManager.tasks, 'resume').mockResolvedValue(undefined);
  const told = vi.spyOn(ext, 'emitExtMsg').mockReturnValue(undefined);
  const { headTemp } = ext.services;
  // The job must be stored first, as onTaskUpdated reads it from the reactive data.
  const work = (currentStatus: string) => {
    ext.updateReactiveData('processingTaskDetail', { id: TASK, currentStatus });
    headTemp.onTaskUpdated();
  };
  const alarm = () =>
    push('ALARM_INFO', [{ timestamp: 1, info: { code: 5054, message: 'head 1 temp 50 threshold 45' } }]);
  return { ext, push, headTemp, temps, doors, sent, resume, told, work, alarm };
}

test('a print that a hot head has paused can be continued once, and after that only with cooler heads', async () => {
  const { ext, headTemp, temps, resume, work, alarm, doors } = createHotPrinter();
  work('START_PROCESS');
  alarm();
  work('PAUSE_PROCESS');
  // Lets the poll finish that the service starts when a job with an active alarm stops.
  await vi.advanceTimersByTimeAsync(0);
  expect(headTemp.getState()).toMatchObject({
    ...{ phase: 'highTempPaused', screen: 'highTemp', alarmCode: 5054, alarmSeq: 1 },
    ...{ continueAllowed: true, targetTempC: 40, doorStatus: { front: null, rear: null, lid: null } },
  });
  // An open lid refuses before the job is started, so this attempt doesn't use up the quota.
  doors.lid = true;
  expect(await headTemp.continueProcess()).toMatchObject({ accepted: false, blockedBy: 'lid' });
  expect(resume).not.toHaveBeenCalled();
  doors.lid = false;
  expect(await headTemp.continueProcess()).toEqual({ accepted: true });
  // Only now, when the job is seen to run, is the one hot continuation counted. The alarm after it
  // finds the quota spent.
  work('START_PROCESS');
  alarm();
  work('PAUSE_PROCESS');
  expect(await headTemp.continueProcess()).toEqual({ accepted: false });
  await expect(ext.continueProcess(TASK)).rejects.toMatchObject({ code: -2103 });
  // Head 1 can't be read, but its last 50 degrees are recent and still count as hot.
  temps[0] = null;
  expect(await headTemp.continueProcess()).toEqual({ accepted: false });
  temps[0] = 44.9;
  expect(await headTemp.continueProcess()).toEqual({ accepted: true });
  expect(resume).toHaveBeenCalledTimes(2);
  temps[0] = 50;
  expect(await headTemp.continueProcess()).toEqual({ accepted: false });
  // The head's sensor is broken for good.
  temps[0] = null;
  expect(await headTemp.continueProcess()).toEqual({ accepted: false });
  // The last 50 degrees are now too old to count, and head 2 is readable at 30, so the heads pass
  // as cooled down.
  await vi.advanceTimersByTimeAsync(COOLING_MAX_DURATION_SEC * 1000);
  expect(await headTemp.continueProcess()).toEqual({ accepted: true });
});

// The pending mark ages only while the phone is awake. If the sleep counted, the mark could expire
// and the running job would leave the quota untouched.
test('a hot print that was continued before a sleep of the phone can’t be continued hot a second time', async () => {
  const { headTemp, work, alarm } = createHotPrinter();
  work('START_PROCESS');
  alarm();
  work('PAUSE_PROCESS');
  expect(await headTemp.continueProcess()).toEqual({ accepted: true });
  sleepPhone(600);
  work('START_PROCESS');
  alarm();
  work('PAUSE_PROCESS');
  expect(await headTemp.continueProcess()).toEqual({ accepted: false });
});

test('the heat alarm of an ended print does not continue the next print, which its user has paused', async () => {
  const { ext, headTemp, temps, resume, work, alarm } = createHotPrinter();
  work('START_PROCESS');
  alarm();
  work('CANCEL_PROCESS');
  // With cool heads, only the mismatch between the alarm's job T1 and the paused T2 is left to
  // refuse.
  temps[0] = 30;
  ext.updateReactiveData('processingTaskDetail', { id: 'T2', currentStatus: 'PAUSE_PROCESS' });
  expect(await headTemp.continueProcess()).toEqual({ accepted: false });
  expect(resume).not.toHaveBeenCalled();
  // The new alarm belongs to T2, so the same call is accepted now.
  alarm();
  expect(await headTemp.continueProcess()).toEqual({ accepted: true });
});

test('a stop of the cooling that got lost is sent again', async () => {
  const { ext, headTemp, doors } = createHotPrinter();
  doors.lid = true;
  expect(await headTemp.startCooling()).toEqual({ ok: true });
  await vi.advanceTimersByTimeAsync(20_000);
  // The first stop never gets an answer, which is how a lost order looks to the app.
  const stop = vi.spyOn(ext.apis!, 'stopHeadCooling').mockReturnValueOnce(new Promise(() => undefined));
  // Not awaited, because the repeat is sent only once the fake time moves on.
  void headTemp.stopCooling();
  await vi.advanceTimersByTimeAsync(4000);
  expect(stop).toHaveBeenCalledTimes(2);
});

test('after a lost link the heat alarm is forgotten, but a hot head still refuses to go on', async () => {
  const { ext, headTemp, work, alarm } = createHotPrinter();
  work('START_PROCESS');
  alarm();
  work('PAUSE_PROCESS');
  await headTemp.continueProcess();
  // This uses up the quota of T1. Its record is in local storage, so losing the link doesn't give
  // the job a second hot continuation.
  work('START_PROCESS');
  work('PAUSE_PROCESS');
  headTemp.onConnectionChanged(false);
  expect(headTemp.getState()).toMatchObject({ phase: 'none' });
  expect(headTemp.getState()).not.toHaveProperty('alarmCode');
  headTemp.onConnectionChanged(true);
  // The check before continuing polls, finds 50 degrees against 45 and raises the alarm state
  // anew, without any alarm from the printer.
  await expect(ext.continueProcess(TASK)).rejects.toMatchObject({ code: -2103 });
  expect(headTemp.getState()).toMatchObject({ phase: 'highTempPaused', continueAllowed: false });
});

test('a head that was cool before does not count as cool when the next answer is lost', async () => {
  const { ext, headTemp, temps } = createHotPrinter();
  temps[0] = 30;
  expect(await headTemp.isOverheatedNow()).toBe(false);
  temps[0] = 50;
  // Only the first question fails. Without the second one the earlier 30 degrees would still count
  // and the answer would be false.
  vi.spyOn(ext.apis!, 'getPrinterHeadInfo').mockRejectedValueOnce(new Error('timeout'));
  expect(await headTemp.isOverheatedNow()).toBe(true);
});

test('heads are cooled only with open doors, and the user is told only of an end that he has not ordered', async () => {
  const { push, headTemp, doors, sent, told } = createHotPrinter();
  const ends = () => told.mock.calls.filter(([type]) => type === 'ext:headTemp:coolingResult');
  expect(await headTemp.startCooling()).toMatchObject({ ok: false, missingParts: [expect.any(String)] });
  doors.lid = true;
  expect(await headTemp.startCooling()).toEqual({ ok: true });
  expect(headTemp.getState()).toMatchObject({ phase: 'cooling', screen: 'cooling' });
  // The stop already ends the app's own cooling, so the result pushed next counts as foreign and
  // isn't shown.
  await headTemp.stopCooling();
  push('HEAD_COOLING_RESULT', { info: { reason: 'manual_stop' } });
  expect(ends()).toHaveLength(0);
  await headTemp.startCooling();
  push('HEAD_COOLING_RESULT', { info: { reason: 'reach_target', temp1: 39, target_temp: 40 } });
  expect(ends()).toEqual([
    [
      'ext:headTemp:coolingResult',
      expect.objectContaining({ reason: 'reach_target', targetTempC: 40, snCode: 'SN1' }),
    ],
  ]);
  // The target is the threshold of 45 less the margin, and the duration is in seconds. The blocked
  // first attempt sent nothing.
  const order = 'cool {"target_temp":40,"max_duration_s":600}';
  expect(sent).toEqual([order, 'stop cooling', order]);
});

// While the job runs, the refusal names no parts, although the lid is closed. After the pause the
// same call names the lid.
test('the user is not asked to open a printer that prints again', async () => {
  const { headTemp, work } = createHotPrinter();
  work('START_PROCESS');
  expect(await headTemp.startCooling()).toEqual({ ok: false });
  work('PAUSE_PROCESS');
  expect(await headTemp.startCooling()).toMatchObject({ missingParts: [expect.any(String)] });
});

test('a cooling whose end is never reported, as after a short power loss, is not shown forever', async () => {
  const { headTemp, doors } = createHotPrinter();
  doors.lid = true;
  expect(await headTemp.startCooling()).toEqual({ ok: true });
  // The limit is 600 seconds plus 10 for the report. At 590 the cooling still shows; at 620 the
  // limit has ended it.
  await vi.advanceTimersByTimeAsync(590_000);
  expect(headTemp.getState().phase).toBe('cooling');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(headTemp.getState().phase).toBe('none');
});

test('a print ends a cooling that the app has lost track of with the link', async () => {
  const { headTemp, doors, sent } = createHotPrinter();
  doors.lid = true;
  await headTemp.startCooling();
  headTemp.onConnectionChanged(false);
  headTemp.onConnectionChanged(true);
  // The first print sends the stop, as the printer may still be cooling. Its answer settles that,
  // so the second print sends nothing.
  for (let print = 0; print < 2; print++) await headTemp.ensureCoolingStopped('beforePrint');
  expect(sent.slice(1)).toEqual(['stop cooling']);
});

test('a print ends a cooling whose start was never answered', async () => {
  const { ext, headTemp, doors, sent } = createHotPrinter();
  doors.lid = true;
  // A new service assumes that the printer may still be cooling. This stop clears that, so the
  // later one can only come from the unanswered start.
  await headTemp.stopCooling();
  vi.spyOn(ext.apis!, 'startHeadCooling').mockRejectedValueOnce(new Error('timeout'));
  expect(await headTemp.startCooling()).toEqual({ ok: false });
  await headTemp.ensureCoolingStopped('beforePrint');
  expect(sent).toEqual(['stop cooling', 'stop cooling']);
});

// A head without a reading is left out, and the threshold itself already counts as overheated.
test.each<[(number | null)[], boolean]>([
  [[44.9, null], false],
  [[45, 40], true],
  [[-999, 30], false],
])('heads of %o degrees count as overheated: %s', async (readings, expected) => {
  const { headTemp, temps } = createHotPrinter();
  temps.splice(0, 2, ...readings);
  expect(await headTemp.isOverheatedNow()).toBe(expected);
});

test('pages share one timer for the temperature, which survives a sleep and ends with the last page', async () => {
  const { ext, headTemp } = createHotPrinter();
  const ask = vi.spyOn(headTemp as never as { pollOnce(): Promise<void> }, 'pollOnce');
  // An empty owner is refused, as no page could be matched to its stop.
  expect(ext.startHeadTempPolling({ owner: '' })).toEqual({ ok: false });
  // Owner 'a' starts twice, and both starts count. The wished 200 ms aren't granted: 4 seconds
  // bring 3 polls, not 20.
  for (const owner of ['a', 'a', 'b']) ext.startHeadTempPolling({ owner, intervalMs: 200 });
  await vi.advanceTimersByTimeAsync(4000);
  expect(ask).toHaveBeenCalledTimes(3);
  // One start of 'a' is still open after this, so the polling goes on until 'a' stops again.
  for (const owner of ['b', 'a']) ext.stopHeadTempPolling({ owner });
  await vi.advanceTimersByTimeAsync(2000);
  expect(ask).toHaveBeenCalledTimes(4);
  sleepPhone(100);
  await vi.advanceTimersByTimeAsync(4000);
  const { length: calls } = ask.mock.calls;
  expect(calls).toBeGreaterThan(5);
  ext.stopHeadTempPolling({ owner: 'a' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(ask).toHaveBeenCalledTimes(calls);
});

test('a cooling that is stopped while the doors are being checked does not begin', async () => {
  const { headTemp, doors, sent } = createHotPrinter();
  doors.lid = true;
  // Not awaited, so that the stop arrives while the question about the doors is still open.
  // startCooling notices it before it sends its order.
  const started = headTemp.startCooling();
  expect(await headTemp.stopCooling()).toEqual({ ok: true });
  expect(await started).toEqual({ ok: false });
  expect(sent).toEqual(['stop cooling']);
});

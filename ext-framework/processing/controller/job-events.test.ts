/*
 * Checks how reports from a fake machine move the processing page through a job, and how the job's
 * clock runs meanwhile. Each test builds its own controller, feeds it states through `report` or
 * `ext.deviceInfo`, and then reads the values that the page shows. In most cases
 * `triggerMonitoring` has to be on first, as the controller drops reports without it. Time passes
 * only through `pass`, so the expected times are exact.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { BaseProcessManager } from '../process-manager/process-manager';
import { createFakeMachine } from './fake-machine';

beforeEach(() => {
  // This also replaces `Date`, from which the controller takes the moment of a lost connection.
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

/** Advances the clock, and lets promises settle. */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

/**
 * With this, `timeUse` holds the remaining time instead of the elapsed time.
 */
const countingDown = { definition: { countTime: true } };

describe('reports of the machine', () => {
  // Each row lists the reported states in order, then just the fields that matter for it. S21 ends
  // as CANCEL_PROCESS because `followJob` treats that raw status as a cancellation. In the last
  // two rows no BEFORE_START has come, so the page has to stay at the upload.
  it.each([
    [['BEFORE_START'], { status: 'BEFORE_START', step: 'PROCESSING', isReady: true, isFollowed: true }],
    [['BEFORE_START', 'START_PROCESS'], { status: 'START_PROCESS', isReady: false, isRunning: true }],
    [['BEFORE_START', 'WAIT_START'], { status: 'START_PROCESS', isRunning: false }],
    [['BEFORE_START', 'START_PROCESS', 'PAUSE_PROCESS'], { status: 'PAUSE_PROCESS', isPaused: true }],
    [['BEFORE_START', 'START_PROCESS', 'FINISH_PROCESS'], { step: 'Finish', isFollowed: false }],
    [['BEFORE_START', 'CANCEL_PROCESS'], { isCanceled: true, isReady: false, isFollowed: false }],
    [['BEFORE_START', 'HEAT_STARTED', 'CANCEL_PROCESS'], { isCanceled: true, isHeating: false }],
    [['BEFORE_START', 'HEAT_STARTED', 'DISCONNECT'], { isHeating: false }],
    [['BEFORE_START', 'S21'], { status: 'CANCEL_PROCESS', isCanceled: true, isFollowed: false }],
    [['BEFORE_START', 'DISCONNECT'], { status: 'DISCONNECT', isReady: false, isFollowed: false }],
    // States of the job before.
    [['FINISH_PROCESS'], { status: 'Sending', step: 'UPLOAD', isFollowed: true }],
    [['CANCEL_PROCESS', 'IDLE'], { status: 'Sending', step: 'UPLOAD', isFollowed: true }],
  ])('that follow an upload set the state of the page: %j', async (states, expected) => {
    const { controller, report } = createFakeMachine();
    // Sets both ignore flags, so that an end left over from the previous job does not end this
    // one. BEFORE_START clears them, which is why the ends in the other rows do count.
    controller.handleSpecialProcessStatus();
    controller.currentProcessStatus.value = 'Sending';
    // BEFORE_START opens the ready popup and moves on to PROCESSING only from this step.
    controller.stepName.value = 'UPLOAD';
    controller.triggerMonitoring = true;
    for (const state of states) report(state);
    expect({
      status: controller.currentProcessStatus.value,
      step: controller.stepName.value,
      isReady: controller.showReadyPop.value,
      isHeating: controller.pressHeatingVisible.value,
      isRunning: controller.isDeviceInProcessing.value,
      isPaused: controller.isProcessingPaused.value,
      isCanceled: controller.isProcessingCanceled.value,
      isFollowed: controller.triggerMonitoring,
    }).toMatchObject(expected);
  });

  it('in the words of the model are translated, and unknown ones change nothing', () => {
    const definition = { process: { processingStateMap: { P_WORKING: 'START_PROCESS' as const } } };
    const { controller, report } = createFakeMachine({ definition });
    // The page does not follow the machine yet, so even a word the model knows leaves the status
    // undefined.
    report('P_WORKING');
    expect(controller.currentProcessStatus.value).toBeUndefined();
    controller.triggerMonitoring = true;
    // The first word already gives START_PROCESS. The same state again is no change, and P_OTHER
    // must not replace it.
    for (const word of ['P_WORKING', 'START_PROCESS', 'P_OTHER']) report(word);
    expect(controller.currentProcessStatus.value).toBe('START_PROCESS');
  });

  it.each([
    ['T1', 'Finish'],
    ['of another phone', 'PROCESSING'],
  ])('that the job %s has finished, heard after a lost link, leave the page of T1 at %s', (taskId, step) => {
    const { ext, controller, report } = createFakeMachine();
    const job = ext.processManager as BaseProcessManager;
    controller.stepName.value = 'PROCESSING';
    controller.triggerMonitoring = true;
    // Has to come before DISCONNECT, because that reaction remembers the task id known at that
    // moment as the lost one.
    job.updateState({ taskId: 'T1' });
    report('START_PROCESS');
    report('DISCONNECT', { connected: false });
    job.updateState({ taskId });
    // The status is still DISCONNECT, so this event makes the page follow again. FINISH_PROCESS
    // then counts for T1, while for the other id `ownEndOf` turns it into IDLE, which ends the
    // monitoring but leaves the step alone.
    ext.emit('connected');
    for (const state of ['START_PROCESS', 'FINISH_PROCESS']) report(state, { connected: true });
    expect([controller.stepName.value, controller.triggerMonitoring]).toEqual([step, false]);
  });

  it('that do not mention the connection leave it as it is known', () => {
    const { ext, controller } = createFakeMachine();
    controller.triggerMonitoring = true;
    // The value has to come from what `ext.job` knows, not from the missing field of this report.
    ext.deviceInfo = { taskId: 'T1' };
    expect(controller.isConnected.value).toBe(true);
    ext.deviceInfo = { connected: false };
    expect(controller.isConnected.value).toBe(false);
  });
});

describe('the time of a job', () => {
  // The job runs 4 s, pauses 4 s and runs 4 s again, so it has worked 8 s: 8000 ms counting up, or
  // 100 − 8 = 92 s left counting down.
  it.each([
    ['up', {}, 8000],
    ['down', countingDown, 92_000],
  ])('counts %s, without its pause', async (_, options, timeUse) => {
    const { controller, report } = createFakeMachine(options);
    controller.updateTotalTime(100);
    controller.triggerMonitoring = true;
    for (const state of ['START_PROCESS', 'PAUSE_PROCESS', 'START_PROCESS']) {
      report(state);
      await pass(4);
    }
    expect(controller.timeUse.value).toBe(timeUse);
    expect(controller.realTimeUse.value).toBe(8);
    report('FINISH_PROCESS');
    // If the end had not stopped the timer, these seconds would show in the next check.
    await pass(4);
    expect(controller.timeUse.value).toBe(timeUse);
  });

  // 30 s already run and 3 s more make 33 s, or 100 − 33 = 67 s left. The row with −1 also has no
  // task list, so its job is found without a record.
  it.each([
    ['up', {}, -1, 33_000],
    ['down', countingDown, 100, 67_000],
  ])('goes on from what a job found again has run: %s', async (_, options, totalTime, timeUse) => {
    const { ext, controller, report, taskManager } = createFakeMachine(options);
    const getTaskById = () => ({ totalTime });
    Object.assign(ext.appContext.utils, { taskListManager: totalTime > 0 ? { getTaskById } : undefined });
    // The page does not follow yet, so this only gives `ext.job` the state that `checkIsRestart`
    // reads afterwards.
    report('START_PROCESS');
    await controller.setStartTime(30, 'T7');
    await pass(3);
    expect(taskManager.checkTaskExist).toHaveBeenCalledWith(ext);
    expect(controller.stepName.value).toBe('PROCESSING');
    expect(controller.timeUse.value).toBe(timeUse);
    // Reaches the page because `checkIsRestart` has turned the monitoring on, with or without a
    // record.
    report('FINISH_PROCESS');
    expect(controller.stepName.value).toBe('Finish');
  });

  it.each([
    ['up', {}, 30_000, 32_000],
    ['down', countingDown, 70_000, 68_000],
  ])('of a job found paused stands still until it goes on: %s', async (_, options, held, later) => {
    const { controller, report } = createFakeMachine(options);
    controller.updateTotalTime(100);
    controller.triggerMonitoring = true;
    report('PAUSE_PROCESS');
    // As the machine is paused, `startTimer` passes the 30 s to `holdTimer` instead of running the
    // timer.
    await controller.setStartTime(30, 'T7');
    await pass(9);
    expect(controller.timeUse.value).toBe(held);
    report('START_PROCESS');
    await pass(2);
    expect(controller.timeUse.value).toBe(later);
  });

  it.each([
    ['at once', ['START_PROCESS', undefined]],
    ['later', [undefined, 'START_PROCESS']],
  ])(
    'includes the machine’s work during a lost connection, whether that is reported at once or later: %s',
    async (_, [first, then]) => {
      const { ext, controller, report } = createFakeMachine();
      controller.triggerMonitoring = true;
      report('START_PROCESS');
      await pass(5);
      report('DISCONNECT', { connected: false });
      await pass(20);
      expect(controller.timeUse.value).toBe(5000);
      // Monitoring has been off since DISCONNECT, so this assignment alone does not move the page.
      // If it carries a state, `onReconnected` applies it on the event below; otherwise the page
      // waits for the next report.
      ext.deviceInfo = { connected: true, ...(first && { currentStatus: 'START_PROCESS' }) };
      ext.emit('connected');
      if (then) report(then);
      await pass(1);
      // 5 s before the loss, 20 s during it and 1 s after it, as the timer resumes from `lostAt`.
      expect(controller.timeUse.value).toBe(26_000);
      report('FINISH_PROCESS');
      expect(controller.stepName.value).toBe('Finish');
    },
  );

  it('goes on below zero, which the page does not show', async () => {
    const { controller, report } = createFakeMachine(countingDown);
    controller.updateTotalTime(2);
    controller.triggerMonitoring = true;
    report('START_PROCESS');
    await pass(5);
    // The timer itself keeps 2 − 5 = −3 s, and only the value for the page stops at zero.
    expect(controller.timer?.timeUse.value).toBe(-3000);
    expect(controller.timeUse.value).toBe(0);
  });
});

it('does not take a task id that leaves the task folder', async () => {
  const { controller, report } = createFakeMachine();
  // `callProcessPage` returns at once unless the machine is at a job. Without this report the id
  // would stay empty for that reason alone.
  report('START_PROCESS');
  controller.callProcessPage('../../photos');
  expect(controller.taskId).toBe('');
});

/*
 * Runs the process managers against a fake machine: a test assigns `deviceInfo` as if the machine
 * had reported, then looks at the manager's state and at the records in an in-memory IndexedDB. A
 * restart of the app is played by making a second machine on the same store, since the store
 * outlives a manager within a test. Writes of records are queued, so a test has to await `written`
 * before it reads the store. The clock stands still unless a test moves it or `vi.waitFor` polls,
 * which makes the expected times exact.
 */
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import { ProcessingTaskStore } from '../../contract/task-store';
import { changeTasks } from '../../contract/task-writes';
import { createFakeExt, fakeLink } from '../../core/fake-ext';
import type { DeliveringExt } from '../delivery/delivering-ext';
import { DeliveryProcessManager } from './delivery-process-manager';
import { MinimizedProcessManager } from './minimized-process-manager';
import { BaseProcessManager } from './process-manager';

const START = new Date('2026-01-01T10:00:00Z').getTime();
/**
 * Read when the module loads, before any test has replaced them, so that `afterEach` can put the
 * original stores back.
 */
const stores = [BaseProcessManager.getTaskStore(), MinimizedProcessManager.getTaskStore()] as const;
let store: ProcessingTaskStore;

beforeEach(() => {
  // `setTimeout` stays real, so that waiting for the store and for promises still ends. The date
  // and the intervals are faked, as the elapsed time depends on them.
  vi.useFakeTimers({ now: START, toFake: ['Date', 'setInterval', 'clearInterval'] });
  // A new factory is an empty database, so no record gets from one test into the next. Both
  // managers must share the store, as each changes records of the other.
  store = new ProcessingTaskStore(new IDBFactory());
  BaseProcessManager.setTaskStore(store);
  MinimizedProcessManager.setTaskStore(store);
});

afterEach(() => {
  // The list of minimized jobs is shared by the page and would otherwise survive into the next
  // test, together with its subscriptions.
  MinimizedProcessManager.destroyAll();
  BaseProcessManager.setTaskStore(stores[0]);
  MinimizedProcessManager.setTaskStore(stores[1]);
  vi.useRealTimers();
});

/**
 * The changes of records run one after the other, so an empty change at the end of the queue
 * resolves when those before it are through.
 */
const written = () => changeTasks(async () => undefined);

/** The extension of one machine, whose API answers with the task that it works on. */
function createMachine({ taskId = 'T1', snCode = 'A1' } = {}) {
  // The defaults describe the same machine with the same task each time. A second call within a
  // test therefore stands for that machine after a new start of the app, and other arguments for a
  // different machine or job.
  const ext = createFakeExt();
  ext.apis = fakeLink({ getConfigs: async () => ({ taskId }) }).apis;
  ext.deviceInfo = { snCode, connected: true };
  ext.minimizedProcessManager = new MinimizedProcessManager(ext);
  const manager = new BaseProcessManager(ext);
  ext.processManager = manager;
  // An assignment to `deviceInfo` adds to what is known, so the serial number from above outlasts
  // the reports. The cast lets a test report words that the type doesn't know, such as
  // `P_UNKNOWN`.
  const report = (word: string, info: object = {}) => {
    ext.deviceInfo = { currentStatus: word as ReportedState, ...info };
  };
  const upload = (id = 'T1') =>
    manager.startUploadingTask({
      taskId: id,
      instanceId: ext.instanceId,
      snCode,
      isConnected: true,
      elapsedTimeMs: 0,
      estimatedTimeSec: 600,
    });
  return { ext, manager, report, upload };
}

describe('reports', () => {
  it.each([
    ['BEFORE_START', { stage: 'BEFORE_START', isProcessing: true, uploadProgress: 1, isLocalTask: true }],
    ['START_PROCESS', { stage: 'START_PROCESS', isProcessing: true, uploadProgress: 100 }],
    ['PRINTING', { stage: 'PRINTING', isProcessing: true, uploadProgress: 100 }],
    ['PAUSE_PROCESS', { stage: 'PAUSE_PROCESS', isProcessing: true }],
    ['MEASURE', { stage: 'MEASURE', isProcessing: false }],
    ['SLEEP', { stage: 'SLEEP', isProcessing: false }],
    ['FINISH_PROCESS', { stage: 'FINISH_PROCESS', isProcessing: false, isLocalTask: false }],
    ['CANCEL_PROCESS', { stage: 'CANCEL_PROCESS', uploadProgress: 0, isLocalTask: true }],
    ['DISCONNECT', { stage: 'DISCONNECT', isConnected: false, isLocalTask: false }],
    ['P_UNKNOWN', { stage: 'IDLE', rawStatus: 'P_UNKNOWN', isConnected: true }],
  ])('%s during an upload', async (status, expected) => {
    const { manager, report, upload } = createMachine();
    // The upload comes first, as several rows differ just in what becomes of it: `FINISH_PROCESS`
    // ends the local task, while `CANCEL_PROCESS` resets the progress to 0 and still counts the
    // task as local.
    await upload();
    report(status);
    expect(manager.getProcessingState()).toMatchObject(expected);
  });

  it('shows the connection of a machine that has nothing else to tell', () => {
    const { ext, manager } = createMachine();
    ext.deviceInfo = { connected: false, currentStatus: 'IDLE' };
    expect(manager.getProcessingState().isConnected).toBe(false);
    // This news has no `currentStatus`. The link must be shown all the same, with the stage left
    // as it was.
    ext.deviceInfo = { connected: true };
    expect(manager.getProcessingState()).toMatchObject({ stage: 'IDLE', isConnected: true });
  });

  it('counts the time of work, not of pauses, and anew for each job', () => {
    const { manager, report } = createMachine();
    const steps: [string, number][] = [
      ['START_PROCESS', 60_000],
      ['PAUSE_PROCESS', 30_000],
      ['START_PROCESS', 5_000],
      ['FINISH_PROCESS', 10_000],
      ['IDLE', 1000],
    ];
    for (const [status, ms] of steps) {
      report(status);
      vi.advanceTimersByTime(ms);
    }
    // 60,000 ms before the pause and 5,000 ms after it make 65,000. The 30,000 ms of the pause and
    // the time after the end don't count, and `IDLE` leaves the sum to be shown until the next
    // job.
    expect(manager.getProcessingState().elapsedTimeMs).toBe(65_000);
    report('BEFORE_START');
    expect(manager.getProcessingState().elapsedTimeMs).toBe(0);
    report('START_PROCESS');
    vi.advanceTimersByTime(2000);
    expect(manager.getProcessingState().elapsedTimeMs).toBe(2000);
  });

  it('are not applied when the model says that they belong to another job', () => {
    const { manager, report } = createMachine();
    // The refused report changes no stage, yet `rawStatus` still tells what the machine has said.
    manager.shouldApplyDeviceStatus = () => false;
    report('START_PROCESS');
    expect(manager.getProcessingState()).toMatchObject({ stage: 'IDLE', rawStatus: 'START_PROCESS' });
  });

  it('are asked for when a machine is back without its state, and again only after a while', async () => {
    const { ext, manager, report } = createMachine();
    // The first question fails and the second brings the state, so the test can tell a repeated
    // question from a single one.
    const read = vi.spyOn(ext, 'initDeviceInfo').mockRejectedValueOnce(new Error('no answer'));
    read.mockImplementationOnce(async () => {
      report('START_PROCESS');
      return {};
    });
    report('DISCONNECT', { connected: false });
    ext.deviceInfo = { connected: true };
    await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
    // Lets the failed question come to its end. Otherwise the next news might be ignored merely
    // because a question is still open, and the test would prove nothing about the pause.
    await written();
    ext.deviceInfo = { name: 'a' };
    expect(read).toHaveBeenCalledTimes(1);
    // Time alone asks nothing here. It takes further news after the pause, which is why `name`
    // changes once more.
    vi.advanceTimersByTime(5000);
    ext.deviceInfo = { name: 'b' };
    await vi.waitFor(() => expect(manager.state.stage).toBe('START_PROCESS'));
  });
});

describe('a job of this app', () => {
  // Leaves a record of 90 seconds of work, written at 90 seconds after `START`. `destroy` plays
  // the closing of the app, and the machine is thought to go on working.
  async function leaveRunningJob() {
    const { manager, report, upload } = createMachine();
    await upload();
    report('START_PROCESS');
    vi.advanceTimersByTime(90_000);
    manager.destroy();
    await written();
  }

  it('is found again after a new start of the app, with the time that it has really run', async () => {
    await leaveRunningJob();
    // The record holds 90,000 ms. From its writing to the resuming, at 607 seconds after `START`,
    // another 517,000 ms pass, which gives 607,000.
    vi.setSystemTime(START + 600_000);
    const { manager, report } = createMachine();
    report('START_PROCESS');
    vi.advanceTimersByTime(7000);
    const found = await manager.resumeLocalTask('A1');
    expect(found).toMatchObject({
      taskId: 'T1',
      isLocalTask: true,
      elapsedTimeMs: 607_000,
      estimatedTimeSec: 600,
    });
    vi.advanceTimersByTime(3000);
    // A second resuming must not add the gap once more: 607,000 and 3,000 are 610,000.
    await manager.resumeLocalTask('A1');
    expect(manager.getProcessingState().elapsedTimeMs).toBe(610_000);
  });

  it('is found too when the machine tells its state only after it has connected', async () => {
    await createMachine().upload();
    const { manager, report } = createMachine();
    // Without a reported state, the record alone doesn't prove that the machine is at work on the
    // job. The report that follows must start the search by itself, as nobody calls
    // `resumeLocalTask` again.
    expect(await manager.resumeLocalTask('A1')).toBeUndefined();
    report('START_PROCESS');
    await vi.waitFor(() =>
      expect(manager.getProcessingState()).toMatchObject({ isLocalTask: true, taskId: 'T1' }),
    );
  });

  it('keeps its time over a lost connection', async () => {
    const { ext, manager, report, upload } = createMachine();
    await upload();
    report('START_PROCESS');
    vi.advanceTimersByTime(20_000);
    report('DISCONNECT', { connected: false });
    vi.advanceTimersByTime(40_000);
    report('START_PROCESS', { connected: true });
    vi.advanceTimersByTime(1000);
    // The machine goes on without the link, so its 40 seconds count as well: 20,000 + 40,000 +
    // 1,000 = 61,000.
    await manager.resumeLocalTask(ext.deviceInfo.snCode!);
    expect(manager.getProcessingState()).toMatchObject({ elapsedTimeMs: 61_000, isLocalTask: true });
  });

  it('that was found again before its machine has told its state is dropped when that is idle', async () => {
    const { ext, manager, report, upload } = createMachine();
    await upload();
    manager.updateUploadProgress(100);
    report('DISCONNECT', { connected: false });
    // The machine answers without a state, so the job is taken up on the strength of its record
    // and the named task. The later `IDLE` has to undo that.
    vi.spyOn(ext, 'initDeviceInfo').mockResolvedValue({});
    expect(await manager.resumeLocalTask('A1')).toMatchObject({ isLocalTask: true });
    report('IDLE', { connected: true });
    expect(manager.state.isLocalTask).toBe(false);
  });

  it('that a printer has gone on with is not mixed up with the one before, which an older answer names', async () => {
    const { ext, manager, report, upload } = createMachine();
    // `T2` gets its record first and `T1` becomes the current job, so both can be found in the
    // store when the machine names one of them.
    await upload('T2');
    await upload();
    manager.updateUploadProgress(100);
    report('DISCONNECT', { connected: false });
    // While the outer search is under way, the machine starts `T2` and an inner search finds it.
    // The outer one, which may still hold the answer `T1`, must return what is true by then and
    // not overwrite it.
    vi.spyOn(ext, 'initDeviceInfo').mockImplementation(async () => {
      ext.apis = fakeLink({ getConfigs: async () => ({ taskId: 'T2' }) }).apis;
      report('START_PROCESS', { connected: true });
      await manager.resumeLocalTask('A1');
      return {};
    });
    expect(await manager.resumeLocalTask('A1')).toMatchObject({ taskId: 'T2', isLocalTask: true });
  });

  it('that is paused goes on from the time of its record', async () => {
    await leaveRunningJob();
    vi.setSystemTime(START + 600_000);
    const { manager, report } = createMachine();
    report('PAUSE_PROCESS');
    // The clock is at 600 seconds, but a paused machine may have stood still all that time. So the
    // gap isn't added and the 90,000 ms of the record remain.
    expect(await manager.resumeLocalTask('A1')).toMatchObject({ elapsedTimeMs: 90_000 });
  });

  // Each row breaks one condition for taking up a job: the serial number, the task that the
  // machine names, or a stage in which it works.
  it.each([
    ['of another machine', { snCode: 'A2' }, 'START_PROCESS'],
    ['the machine works on another one', { taskId: 'T2' }, 'START_PROCESS'],
    ['the machine knows no task', { taskId: '' }, 'START_PROCESS'],
    ['the machine is idle', {}, 'IDLE'],
  ])('is not taken up: %s', async (_, machine, status) => {
    await leaveRunningJob();
    const { ext, manager, report } = createMachine(machine);
    report(status);
    expect(await manager.resumeLocalTask(ext.deviceInfo.snCode!)).toBeUndefined();
    expect(manager.getProcessingState().isLocalTask).toBe(false);
  });

  it('is not brought back by late writes once it is cancelled', async () => {
    const { manager, report, upload } = createMachine();
    await upload();
    manager.updateUploadProgress(1);
    report('START_PROCESS');
    // Both calls of `updateState`, the one just before the cancel and the one after it, could
    // write the record again once it is deleted. An empty store after the whole queue has run
    // shows that neither does.
    manager.updateState({ estimatedTimeSec: 5 });
    report('CANCEL_PROCESS');
    manager.updateState({ estimatedTimeSec: 6 });
    await written();
    expect(await store.getAll()).toEqual([]);
    expect(manager.activeTaskId).toBeUndefined();
  });

  it('is not replaced by the machine’s older task, which was asked for before the upload', async () => {
    const { ext, manager, upload } = createMachine();
    let tell!: (configs: object) => void;
    ext.apis!.getConfigs = (() => new Promise((resolve) => (tell = resolve))) as never;
    const finding = manager.resumeLocalTask('A1');
    // The upload may begin only after the machine has been asked, or the answer `T1` wouldn't be
    // an outdated one.
    await vi.waitFor(() => expect(tell).toBeDefined());
    await upload('T2');
    manager.updateState({ uploadProgress: 100 });
    tell({ taskId: 'T1' });
    expect(await finding).toMatchObject({ taskId: 'T2', isLocalTask: true });
  });

  it('stays the active one, with its record, when the job before it is reported as cancelled', async () => {
    const { manager, report, upload } = createMachine();
    // The machine is at work on an earlier job when `T2` is sent, so the cancel that follows
    // belongs to that job and must not delete the record of `T2`.
    report('START_PROCESS');
    await upload('T2');
    report('CANCEL_PROCESS');
    expect(manager.activeTaskId).toBe('T2');
    await written();
    expect(await store.get('T2')).toBeDefined();
  });
});

// A plain number up to 1 is a fraction, so 1 means 100 percent. With `true` it is a percentage
// already, and 1 stays 1. Larger values are capped at 100, and `NaN` becomes 0.
it.each([
  [[0.5], 50],
  [[1], 100],
  [[1, true], 1],
  [[250], 100],
  [[Number.NaN], 0],
] as [[number, boolean?], number][])('an upload progress of %j is %i percent', (progress, percent) => {
  const { manager } = createMachine();
  // Starts from a value that no row expects, so that a call without any effect fails the test,
  // also in the row that ends at 0.
  manager.updateState({ uploadProgress: 7 });
  manager.updateUploadProgress(...progress);
  expect(manager.state.uploadProgress).toBe(percent);
});

it.each(['pause', 'continue', 'cancel'] as const)('a failed %s fails and is noted', async (command) => {
  const { manager } = createMachine();
  const hook = (
    { pause: 'doPauseProcess', continue: 'doContinueProcess', cancel: 'doCancelProcess' } as const
  )[command];
  const name = command === 'continue' ? 'continueProcess' : (`${command}Processing` as const);
  manager[hook] = () => Promise.reject({ code: -1, message: 'lid is open' });
  // The caller gets the machine's own error, while the state gets a text that names the command.
  // The stage stays as it was, since nothing has happened on the machine.
  await expect(manager[name]()).rejects.toMatchObject({ message: 'lid is open' });
  expect(manager.state).toMatchObject({
    stage: 'IDLE',
    lastError: `[ProcessManager] ${name} failed: lid is open`,
  });
});

it.each([
  ['continueProcess', 'doContinueProcess', 'START_PROCESS'],
  ['startProcess', 'doStartProcess', 'START_PROCESS'],
  ['pauseProcessing', 'doPauseProcess', 'PAUSE_PROCESS'],
  ['cancelProcessing', 'doCancelProcess', 'CANCEL_PROCESS'],
] as const)('a job that obeys %s no longer shows why the last try failed', async (name, hook, stage) => {
  const { manager, report } = createMachine();
  const command = () => (name === 'startProcess' ? manager.start() : manager[name]());
  report('BEFORE_START');
  manager[hook] = () => Promise.reject({ code: -1, message: 'lid is open' });
  await expect(command()).rejects.toBeDefined();
  const told = vi.fn();
  manager.onStateChange((state) => told(state.stage, state.lastError));
  // The report comes from within the command, before that has settled. So the old error must be
  // cleared before the new stage is told, and clearing it after the command would be too late.
  manager[hook] = async () => report(stage);
  await command();
  expect(told).toHaveBeenCalledWith(stage, null);
  // Checks every notification and not just the last one, as a listener would show the old error
  // even if it came with the new stage only for a moment.
  expect(told).not.toHaveBeenCalledWith(stage, expect.any(String));
});

it('an upload is cancelled at once on a machine that is slow to tell its task', async () => {
  const { ext } = createMachine();
  const cancelUpload = vi.fn(async () => undefined);
  // This question stays open for good. If the cancel waited for its answer, the test would run
  // into its time limit.
  ext.apis = fakeLink({ getConfigs: () => new Promise(() => undefined) }).apis;
  Object.assign(ext, { delivery: { cancelUpload, jobs: { mayBeThere: false }, taskAtWork: '' } });
  const manager = new DeliveryProcessManager(ext as unknown as DeliveringExt);
  ext.emit('connected');
  await manager.startUploadingTask({
    ...{ taskId: 'T1', instanceId: ext.instanceId, snCode: 'A1' },
    ...{ isConnected: true, elapsedTimeMs: 0, estimatedTimeSec: 600 },
  });
  await manager.cancelUpload();
  expect(cancelUpload).toHaveBeenCalled();
});

it('a job that is sent during the cancel of the upload before it is still this app’s', async () => {
  const { ext } = createMachine();
  let answer!: () => void;
  // Keeps the cancel open until `answer` is called, so that `T2` can be sent in between.
  const cancelUpload = () => new Promise<void>((resolve) => (answer = resolve));
  Object.assign(ext, { delivery: { cancelUpload, jobs: { mayBeThere: true } } });
  const manager = new DeliveryProcessManager(ext as unknown as DeliveringExt);
  const send = (taskId: string) =>
    manager.startUploadingTask({
      ...{ taskId, instanceId: ext.instanceId, snCode: 'A1' },
      ...{ isConnected: true, elapsedTimeMs: 0, estimatedTimeSec: 600 },
    });
  await send('T1');
  const cancelling = manager.cancelUpload();
  await send('T2');
  answer();
  await cancelling;
  // The end of the first cancel must not reset what belongs to `T2`. An upload that has just begun
  // shows 1 percent, where a reset would show 0.
  expect(manager.state).toMatchObject({ taskId: 'T2', isLocalTask: true, uploadProgress: 1 });
});

it('a job that comes too late, as another phone has started one, is not recorded as begun', async () => {
  const { ext, report } = createMachine();
  // `mayBeThere: false` says that the job can't have reached the machine, so a start reported now
  // can't be that of `T1`.
  Object.assign(ext, { delivery: { jobs: { mayBeThere: false } } });
  const manager = new DeliveryProcessManager(ext as unknown as DeliveringExt);
  await manager.startUploadingTask({
    ...{ taskId: 'T1', instanceId: ext.instanceId, snCode: 'A1' },
    ...{ isConnected: true, elapsedTimeMs: 0, estimatedTimeSec: 600 },
  });
  report('START_PROCESS', { taskId: 'of another phone' });
  await written();
  // The other phone's job must not count as this one, as its end would be reported as that of this job.
  expect(await store.get('T1')).toMatchObject({ stage: 'BEFORE_START' });
});

it('a waiting job that another phone has replaced is no longer told as the one that waits', async () => {
  const { ext, report } = createMachine({ taskId: 'of another phone' });
  const jobs = { mayBeThere: true };
  Object.assign(ext, { delivery: { jobs } });
  const manager = new DeliveryProcessManager(ext as unknown as DeliveringExt);
  await manager.startUploadingTask({
    ...{ taskId: 'T1', instanceId: ext.instanceId, snCode: 'A1' },
    ...{ isConnected: true, elapsedTimeMs: 0, estimatedTimeSec: 600 },
  });
  report('BEFORE_START');
  manager.updateUploadProgress(100);
  // Up to here the waiting job counts as `T1`. From now on it can't be, though the stage stays the
  // same, so the manager must take the name from the machine's answer.
  jobs.mayBeThere = false;
  report('BEFORE_START');
  await vi.waitFor(() => expect(manager.state).toMatchObject({ taskId: 'of another phone' }));
  expect(manager.state).toMatchObject({ stage: 'BEFORE_START', isLocalTask: false });
});

it('another phone’s waiting job has its own name, not that of the last job of this app', async () => {
  const { manager, report, upload } = createMachine();
  await upload();
  for (const state of ['START_PROCESS', 'FINISH_PROCESS']) report(state);
  // The second round changes just the task while the stage remains `BEFORE_START`. The new name
  // has to be taken over nonetheless.
  for (const taskId of ['of another phone', 'in its place']) {
    report('BEFORE_START', { taskId });
    expect(manager.state).toMatchObject({ stage: 'BEFORE_START', taskId, isLocalTask: false });
  }
});

it('a frame of another phone does not pass for the last job, whose end was not seen', async () => {
  const { manager, report, upload } = createMachine();
  await upload();
  // A frame has no task: the machine still names the job before it.
  for (const state of ['START_PROCESS', 'DISCONNECT', 'IDLE', 'BEFORE_START']) report(state);
  // The wrong result would come late, with the answer of `getConfigs`, which still names `T1`. The
  // pause gives it time to show up before the check.
  await sleep(50);
  expect(manager.state).toMatchObject({ stage: 'BEFORE_START', isLocalTask: false });
});

it('after a restart on a phone that can’t read its records, an unconfirmed cancel of an upload fails', async () => {
  const { ext, report } = createMachine();
  // An object without `open` makes each access to the database fail, so the manager can't learn
  // from a record whether the running job is its own.
  BaseProcessManager.setTaskStore(new ProcessingTaskStore({} as IDBFactory));
  // The cancel itself resolves, yet nothing proves that it has reached the job. With the machine
  // at work, such a success must be told as a failure.
  Object.assign(ext, { delivery: { async cancelUpload() {}, jobs: { mayBeThere: false }, taskAtWork: '' } });
  const manager = new DeliveryProcessManager(ext as unknown as DeliveringExt);
  ext.emit('connected');
  report('START_PROCESS');
  await expect(manager.cancelUpload()).rejects.toThrow('not confirmed');
});

/** A machine whose jobs are timed. */
function createTimedJobs() {
  const { ext, report } = createMachine();
  const programs: Record<string, { design?: object } | undefined> = {};
  Object.assign(ext, { delivery: { takeUp() {}, jobs: { mayBeThere: true }, taskAtWork: 'T1' }, programs });
  const manager = new DeliveryProcessManager(ext as unknown as DeliveringExt);
  const prepare = (seconds: number, job: { design?: object } = { design: {} }) => {
    // Puts a new object in place, so the program that was sent before keeps its own design and its
    // estimate can be told apart from this one.
    programs.prepared = job;
    manager.doEstimatedTime = async () => seconds;
  };
  const send = (taskId: string) => {
    programs.sent = { ...programs.prepared! };
    // The order matters: the sent program is set first, then the reset chooses the estimate for
    // the new job, and only after that is it read and passed on with the task.
    manager.resetLifecycleState();
    const { estimatedTimeSec } = manager.state;
    const task = { taskId, instanceId: ext.instanceId, snCode: 'A1', isConnected: true };
    return manager.startUploadingTask({ ...task, elapsedTimeMs: 0, estimatedTimeSec });
  };
  const shown = () => manager.state.estimatedTimeSec;
  return { manager, report, prepare, send, shown };
}

it('a job keeps its estimated time while the next one is prepared, also after a new start of the app', async () => {
  const { manager, report, prepare, send, shown } = createTimedJobs();
  prepare(7200);
  await send('T1');
  report('START_PROCESS');
  await manager.getEstimatedTime();
  prepare(60);
  expect(await manager.getEstimatedTime()).toBe(60);
  // The new estimate of 60 seconds is returned to the caller, but the shown one belongs to the job
  // at work and stays at 7200.
  expect(shown()).toBe(7200);
  manager.destroy();
  await written();

  // A new set without any memory of the first, so the 7200 seconds can come only from the record.
  const later = createTimedJobs();
  later.report('START_PROCESS');
  await later.manager.resumeLocalTask('A1');
  later.prepare(60);
  await later.manager.getEstimatedTime();
  expect(later.shown()).toBe(7200);
  later.report('FINISH_PROCESS');
  await later.send('T2');
  // The estimate of 60 was held back while `T1` was running and applies as soon as the next job is
  // sent.
  expect(later.shown()).toBe(60);

  // A job that was made elsewhere has no design, so its estimate isn't used for the next one.
  later.report('START_PROCESS');
  later.prepare(90, {});
  await later.manager.getEstimatedTime();
  expect(later.shown()).toBe(60);
  later.report('FINISH_PROCESS');
  await later.send('T3');
  expect(later.shown()).toBe(90);
});

it('neither a job that nobody has timed nor that of another phone gets the time of the last one', async () => {
  const { manager, report, prepare, send, shown } = createTimedJobs();
  prepare(90, { design: { madeAt: 1 } });
  await manager.getEstimatedTime();
  await send('T1');
  expect(shown()).toBe(90);
  report('FINISH_PROCESS');
  // A start without an upload before it is a job of somebody else. Its duration is unknown, so
  // null is shown rather than the 90 seconds of `T1`.
  report('START_PROCESS');
  expect(shown()).toBeNull();
  report('FINISH_PROCESS');
  await send('T2');
  // The same design is sent once more, so its estimate of 90 still holds, even after the foreign
  // job in between.
  expect(shown()).toBe(90);
  // The design changes and nobody calls `getEstimatedTime` for it. The 90 seconds belong to the
  // old design, so nothing is shown.
  prepare(7200, { design: { madeAt: 2 } });
  await send('T3');
  expect(shown()).toBeNull();
});

it('a job whose pause began or ended while the app was closed shows the time that its machine reports', async () => {
  // Leaves a record that was written before any start was seen, so it can't tell how much of the
  // next 600 seconds was work.
  await createMachine().upload();
  vi.setSystemTime(START + 600_000);
  const { ext, report } = createMachine();
  const answers = { getConfigs: async () => ({ taskId: 'T1' }), processing: async () => ({ time: 30 }) };
  ext.apis = fakeLink(answers).apis;
  Object.assign(ext, { delivery: { takeUp() {}, jobs: { mayBeThere: true } } });
  report('START_PROCESS');
  const manager = new DeliveryProcessManager(ext as unknown as DeliveringExt);
  // The machine reports 30 seconds, which become 30,000 ms. Counting from the record would give
  // about 600,000.
  expect(await manager.resumeLocalTask('A1')).toMatchObject({ taskId: 'T1', elapsedTimeMs: 30_000 });
});

describe('a minimized job', () => {
  it('follows its machine until it ends', async () => {
    const { ext, report, upload } = createMachine();
    const minimized = ext.minimizedProcessManager as MinimizedProcessManager;
    // Nothing is being processed yet, so there is nothing to minimize. Later the second of two
    // calls returns true as well, without a second entry.
    expect(minimized.minimize()).toBe(false);
    await upload();
    report('START_PROCESS');
    expect([minimized.minimize(), minimized.minimize()]).toEqual([true, true]);
    const lists: unknown[] = [];
    minimized.onMinimizedStateChange((states) => lists.push(states.map(({ stage }) => stage)));
    report('PAUSE_PROCESS');
    report('FINISH_PROCESS');
    // The first list comes with the subscription itself. The end of the job removes the entry at
    // once, so no list with `FINISH_PROCESS` is told in between.
    expect(lists).toEqual([['START_PROCESS'], ['PAUSE_PROCESS'], []]);
    await written();
    expect(await store.get('T1')).toMatchObject({ stage: 'FINISH_PROCESS', isMinimized: false });
  });

  it('leaves the list with the next upload when it was cancelled', async () => {
    const { ext, manager, report, upload } = createMachine();
    await upload();
    report('START_PROCESS');
    ext.minimizedProcessManager!.minimize();
    report('CANCEL_PROCESS');
    // A cancelled job stays in the list, where its user can still see what became of it. The next
    // upload on the same machine takes its place.
    expect(manager.state).toMatchObject({ taskId: 'T1', isMinimized: true });
    await upload('T2');
    await written();
    expect(manager.state).toMatchObject({ taskId: 'T2', isMinimized: false });
    expect(await store.getAllMinimized()).toEqual([]);
  });

  it('leaves the list when its machine has the job of another phone', async () => {
    // The machine names `other` from the beginning, but after an upload the manager goes by its
    // own task. The new connection is what makes it compare the two.
    const { ext, manager, report, upload } = createMachine({ taskId: 'other' });
    await upload();
    report('START_PROCESS');
    ext.minimizedProcessManager!.minimize();
    await written();
    report('DISCONNECT', { connected: false });
    report('START_PROCESS', { connected: true });
    await vi.waitFor(() => expect(manager.state).toMatchObject({ taskId: 'other', isMinimized: false }));
    await written();
    expect(await store.getAllMinimized()).toEqual([]);
  });

  it('of another phone does not become one of this phone when it goes on after a pause', async () => {
    const { ext, manager, report } = createMachine({ taskId: 'other' });
    report('START_PROCESS');
    await manager.resumeLocalTask('A1');
    expect(ext.minimizedProcessManager!.minimize()).toBe(true);
    report('PAUSE_PROCESS');
    report('START_PROCESS');
    await manager.resumeLocalTask('A1');
    // The entry in the list must not be taken for a sign that the job was sent from here, or this
    // phone would treat a foreign job as its own after the pause.
    expect(manager.state).toMatchObject({ taskId: 'other', isMinimized: true, isLocalTask: false });
  });

  it('is known to machines of other models, which are built with a copy of this module', async () => {
    const { ext, report, upload } = createMachine();
    await upload();
    report('START_PROCESS');
    ext.minimizedProcessManager!.minimize();
    // The query makes the loader run the module a second time, with its own class and variables.
    // The path is in a variable because the type checker couldn't resolve it as a literal.
    const copy = './minimized-process-manager?copy';
    const { MinimizedProcessManager: Other }: typeof import('./minimized-process-manager') = await import(
      copy
    );
    expect(Other).not.toBe(MinimizedProcessManager);
    const other = new Other(createMachine().ext);
    expect(other.getAllMinimizedStates()).toMatchObject([{ taskId: 'T1' }]);
    other.restoreAll();
    // The copy empties the list that the first module reads too. This takes a moment, as
    // `restoreAll` waits for the records to be read.
    await vi.waitFor(() => expect(ext.minimizedProcessManager!.isMinimized()).toBe(false));
  });

  it('is listed again after a new start of the app, and followed once its machine is back', async () => {
    const first = createMachine();
    await first.upload();
    first.report('START_PROCESS');
    first.ext.minimizedProcessManager!.minimize();
    vi.advanceTimersByTime(5000);
    await written();
    first.manager.destroy();
    // Drops the shared list but leaves the records, as the end of the app would. The promise of
    // the first reading remains, so the records have to be read by hand below.
    MinimizedProcessManager.destroyAll();

    vi.setSystemTime(START + 60_000);
    const { ext, manager, report } = createMachine();
    expect(await MinimizedProcessManager.restoreFromDB()).toHaveLength(1);
    const entry = () => ext.minimizedProcessManager!.getMinimizedState();
    // The clock is at 60 seconds, but without its machine the entry shows the 5,000 ms of its
    // record.
    expect(entry()).toMatchObject({ taskId: 'T1', stage: 'START_PROCESS', elapsedTimeMs: 5000 });
    report('START_PROCESS');
    ext.emit('connected');
    // 5,000 ms from the record and the 55,000 since then make 60,000. It may be a little more, as
    // `vi.waitFor` moves the fake clock with each try.
    await vi.waitFor(() => expect(entry()!.elapsedTimeMs).toBeGreaterThanOrEqual(60_000));
    report('PAUSE_PROCESS');
    expect(ext.minimizedProcessManager!.restore()).toMatchObject({ stage: 'PAUSE_PROCESS' });
    expect(manager.getProcessingState().isMinimized).toBe(false);
  });
});

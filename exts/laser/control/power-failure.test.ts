/*
 * Checks when the question about an interrupted job appears, closes and returns, and when
 * continuing that job is refused. A fake laser is connected through `interrupt`, whose result lets
 * a test change the machine's answers, report new states and read the open questions. States reach
 * `PowerFailure` through `updateDeviceInfo` and events, while a connection or an elapsed timer
 * makes it ask the machine. What it remembers goes to a map, so handing one map to a second
 * `interrupt` call plays a new start of the app on the same phone.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { TipDialogOptions } from '@/ext-framework/contract/app-context';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();
// An open question asks the machine again after every 5000 ms for as long as it stands, so the
// tests step a fake clock instead of waiting.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A laser whose job was interrupted by a loss of power, and the questions that the page shows. */
async function interrupt(
  currentStatus?: ReportedState,
  stored = new Map<string, unknown>(),
  taskId?: string,
) {
  // The fake calls below read this object at the time of the call, so a test changes the machine's
  // next answer by assigning to a field.
  const machine = { isInterrupted: true as boolean | undefined, isRefusing: false, taskId };
  const shown: TipDialogOptions[] = [];
  const warning = (options: TipDialogOptions) => {
    shown.push(options);
    // Withdrawing a question aborts its signal, which takes it out of the list again. The length
    // of `shown` is therefore the number of questions open now, not of those ever asked.
    options.signal!.addEventListener('abort', () => shown.splice(shown.indexOf(options), 1));
  };
  const setPowerResume = vi.fn(async () => {
    // A refusal throws before the state changes, so the machine still has its interrupted job
    // afterwards.
    if (machine.isRefusing) throw new Error('refused');
    machine.isInterrupted = false;
  });
  const apis = {
    getConfigs: () => ({ taskId: machine.taskId }),
    getPowerResume: () => ({ status: machine.isInterrupted }),
    // Goes through `answer`, so that a direct call closes the question, and a refused one brings
    // it back, just as with the buttons.
    setPowerResume: (): unknown => ext.powerFailure.answer(setPowerResume),
  };
  const ext: SabloMaxExt = createFakeLaser(SabloMaxExt, { apis, appContext: { dialog: { warning } } });
  const storage = {
    get: (key: string) => stored.get(key),
    set: (key: string, value: unknown) => void stored.set(key, value),
  };
  Object.assign(ext, { storage });
  ext.updateDeviceInfo({ name: 'Mine' });
  // Must come before the connection: `read` uses the state to decide whether another job waits,
  // runs or is over.
  ext.updateDeviceInfo({ currentStatus });
  ext.walkBorderParams = { power: 1, speed: 1, mode: 'rect' };
  const toast = vi.spyOn(ext.message, 'error').mockReturnValue(undefined as never);
  // The check runs first and the order follows only if it passes, so a refused check shows as a
  // spy that was not called.
  const goOn = () => ext.powerFailure.goOn((check) => check().then(setPowerResume));
  await ext.onConnected();
  return { ext, machine, shown, setPowerResume, goOn, toast };
}

it('one question stands for a machine, however often it connects, and goes with it', async () => {
  const { ext, shown } = await interrupt();
  expect(shown).toMatchObject([{ title: expect.stringContaining('Mine') }]);
  await ext.onConnected();
  expect(shown).toHaveLength(1);
  ext.onDisconnect();
  expect(shown).toHaveLength(0);
  await ext.onConnected();
  expect(shown).toHaveLength(1);
});

it('it goes when the native screens or another phone have answered', async () => {
  const { ext, machine, shown } = await interrupt();
  await ext.apis!.setPowerResume!({ params: { action: 'cancel' } });
  expect(shown).toHaveLength(0);
  machine.isInterrupted = true;
  await ext.onConnected();
  machine.isInterrupted = false;
  // One round of the repeated query: it gets a status of false and withdraws the question, without
  // any new connection.
  await vi.advanceTimersByTimeAsync(5000);
  expect(shown).toHaveLength(0);
});

it('a refused answer is told, and the question comes back', async () => {
  const { machine, shown, setPowerResume, toast } = await interrupt();
  machine.isRefusing = true;
  shown[0]!.onNegativeClick!('cancel');
  // Lets the pending promises settle: the refusal, the new question and the error message.
  // `shown[0]` is a new object afterwards.
  await vi.advanceTimersByTimeAsync(0);
  expect([toast.mock.calls.length, shown.length]).toEqual([1, 1]);
  // The user has only left the page.
  shown[0]!.onNegativeClick!('close');
  expect([setPowerResume.mock.calls.length, shown.length]).toEqual([1, 0]);
});

it('it goes when the machine works on another job by now, which the interrupted one must not replace', async () => {
  const { ext, shown, setPowerResume, goOn } = await interrupt();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  expect(shown).toHaveLength(0);
  ext.onDisconnect();
  ext.updateDeviceInfo({ currentStatus: 'DISCONNECT' });
  // The connection is checked before anything else, so this code wins although another job had
  // begun.
  await expect(goOn()).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
  ext.connected = true;
  ext.updateDeviceInfo({ currentStatus: 'PAUSE_PROCESS' });
  await ext.onConnected();
  expect(shown).toHaveLength(0);
  await expect(goOn()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(setPowerResume).not.toHaveBeenCalled();
});

it('it goes while another job waits for its button, whose material the interrupted one would burn', async () => {
  const stored = new Map<string, unknown>();
  const { ext, shown, goOn } = await interrupt('IDLE', stored);
  ext.emit('WORK_PREPARED', { info: 'framing' });
  expect(shown).toHaveLength(1);
  // Without the framing mark the job counts as waiting, and that is stored for the next start of
  // the app.
  ext.emit('WORK_PREPARED');
  ext.updateDeviceInfo({ currentStatus: 'BEFORE_START' });
  await ext.onConnected();
  expect(shown).toHaveLength(0);
  await expect(goOn()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // After a new start of the app.
  expect((await interrupt('BEFORE_START', new Map(stored))).shown).toHaveLength(0);
  // Idle means that the waiting job is gone. Both starts get copies of the map, so what they store
  // does not reach the first laser.
  expect((await interrupt('IDLE', new Map(stored))).shown).toHaveLength(1);
  ext.updateDeviceInfo({ currentStatus: 'CANCEL_PROCESS' });
  await vi.advanceTimersByTimeAsync(0);
  expect(shown).toHaveLength(1);
});

it.each(['START_PROCESS', 'PAUSE_PROCESS'] as const)(
  'after a new start of the app it does not come while the machine is at another job (%s)',
  async (currentStatus) => {
    const { shown } = await interrupt(currentStatus);
    expect(shown).toHaveLength(0);
  },
);

it('it does not come again once another job has ended, nor after a new start of the app', async () => {
  const stored = new Map<string, unknown>();
  const { ext, machine, shown, setPowerResume, goOn } = await interrupt('IDLE', stored);
  const end = async () => {
    // This report turns "begun" into "ended". Idle alone would not, as the job might then have
    // been interrupted itself.
    ext.updateDeviceInfo({ currentStatus: 'FINISH_PROCESS' });
    ext.updateDeviceInfo({ currentStatus: 'IDLE' });
    await ext.onConnected();
  };
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  await end();
  expect(shown).toHaveLength(0);
  // The native screens have a question of their own.
  await expect(goOn()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  expect(setPowerResume).not.toHaveBeenCalled();
  // An answer without a state.
  machine.isInterrupted = undefined;
  // Only a status of false resets what is known of the next job, so "ended" survives this answer.
  await ext.onConnected();
  expect((await interrupt('IDLE', stored)).shown).toHaveLength(0);
  machine.isInterrupted = true;
  await ext.onConnected();
  // The next job is interrupted, too.
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  ext.onDisconnect();
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  // No end was reported for this job, so the idle machine's interrupted job may be this one, and
  // "begun" becomes "none".
  await ext.onConnected();
  expect(shown).toHaveLength(1);
});

it('it comes again after a waiting job was withdrawn, though the machine still names that', async () => {
  const { ext, machine, shown } = await interrupt('IDLE', undefined, 'LR320_1_2000');
  machine.taskId = 'LR320_1_3000';
  ext.emit('WORK_PREPARED');
  ext.updateDeviceInfo({ currentStatus: 'BEFORE_START' });
  expect(shown).toHaveLength(0);
  // Also clears the stored name. Otherwise 3000 would be compared with 2000, and the withdrawn job
  // would count as a newer one that has ended.
  ext.updateDeviceInfo({ currentStatus: 'CANCEL_PROCESS' });
  await vi.advanceTimersByTimeAsync(0);
  expect(shown).toHaveLength(1);
});

it('it does not come after a newer job that another phone has sent while this one was away', async () => {
  const stored = new Map<string, unknown>();
  expect((await interrupt('IDLE', stored, 'LR320_1_2000')).shown).toHaveLength(1);
  expect((await interrupt('IDLE', stored, 'LR320_1_2000')).shown).toHaveLength(1);
  // The last part of the name is compared: 3000 is greater than the stored 2000, so the next job
  // counts as ended.
  const { ext, machine, shown, goOn } = await interrupt('IDLE', stored, 'LR320_1_3000');
  expect(shown).toHaveLength(0);
  await expect(goOn()).rejects.toHaveProperty('code');
  // Somebody has answered, and the next job is interrupted.
  machine.isInterrupted = false;
  await ext.onConnected();
  machine.isInterrupted = true;
  await ext.onConnected();
  expect(shown).toHaveLength(1);
});

it('it does not come after another job that has followed a job of this phone while that was away', async () => {
  for (const [since, questions] of [
    ['LR320_1_2000', 1],
    // The machine may still name the job before.
    ['LR320_1_1000', 1],
    ['LR320_1_3000', 0],
  ] as const) {
    const stored = new Map<string, unknown>();
    const { ext, machine } = await interrupt('IDLE', stored);
    machine.isInterrupted = false;
    await ext.onConnected();
    ext.delivery.takeUp('LR320_1_2000');
    ext.realtimeTaskId = 'LR320_1_2000';
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
    // A copy again, since this start stores the machine's task name, and "ended" for 3000. The
    // original must still hold 2000 for the lines below.
    expect((await interrupt('IDLE', new Map(stored), since)).shown, since).toHaveLength(questions);
    ext.updateDeviceInfo({ currentStatus: 'FINISH_PROCESS' });
    // The reported end has cleared the stored name, so there is nothing to compare with, and even
    // 3000 does not count as newer.
    expect((await interrupt('IDLE', stored, since)).shown).toHaveLength(1);
  }
});

it('an answer after a sleep does not burn into another job that this phone has missed', async () => {
  const { machine, shown, setPowerResume, goOn } = await interrupt('IDLE', undefined, 'LR320_1_2000');
  expect(shown).toHaveLength(1);
  // Another phone has made this name, and its clock is slow.
  machine.taskId = 'LR320_2_1000';
  // By time 1000 would be older than 2000, but before going on any different name counts as
  // another job.
  await expect(goOn()).rejects.toHaveProperty('code');
  expect(setPowerResume).not.toHaveBeenCalled();
  expect(shown).toHaveLength(0);
});

it('it comes through the cloud alone, too, which carries no settings', async () => {
  const { ext, shown, setPowerResume, goOn } = await interrupt('IDLE');
  ext.powerFailure.withdraw();
  ext.connector = { isCloudConnected: true, isLocalConnected: false } as never;
  // Would make the whole query fail if it were called; over the cloud alone the task name is not
  // looked up.
  ext.apis!.getConfigs = () => Promise.reject(new Error('cloud only'));
  await ext.onConnected();
  expect(shown).toHaveLength(1);
  await goOn();
  expect(setPowerResume).toHaveBeenCalled();
});

// The flag also sets the expected count: true gives one question, false none.
it.each([
  ['comes', true],
  ['does not come for the marks of an alignment', false],
])('it %s without a new connection when the cloud has kept the link', async (_, secondOffsetFlag) => {
  const { ext, machine, shown } = await interrupt('IDLE');
  const tell = vi.spyOn(ext, 'emitExtMsg');
  await ext.apis!.setPowerResume!({ params: { action: 'cancel' } });
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', secondOffsetFlag });
  machine.isInterrupted = true;
  // Idle straight after work, with no end reported, is what makes the phone ask the machine by
  // itself.
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  await vi.advanceTimersByTimeAsync(0);
  expect(shown).toHaveLength(secondOffsetFlag ? 1 : 0);
  const native = tell.mock.calls.filter(([type]) => type === 'ext:native:toast');
  expect(native).toHaveLength(shown.length);
});

it('it comes for the next interrupted job, although the continued one has ended', async () => {
  const { ext, machine, shown, setPowerResume } = await interrupt('IDLE');
  // Reports the start while the answer is still under way, when it is taken for another job's.
  // Once the answer succeeds, "begun" is reset to "none", so the finish below does not become
  // "ended".
  setPowerResume.mockImplementationOnce(async () => {
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  });
  await ext.apis!.setPowerResume!({ params: { action: 'start' } });
  ext.updateDeviceInfo({ currentStatus: 'FINISH_PROCESS' });
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  machine.isInterrupted = true;
  await ext.onConnected();
  expect(shown).toHaveLength(1);
});

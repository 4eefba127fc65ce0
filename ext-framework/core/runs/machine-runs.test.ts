/*
 * Exercises runs that change settings of a simulated machine, and checks what the machine is left
 * with however such a run ends. A scene from `setUp` joins a plain object as the machine, states
 * that read and write it, and `MachineRuns` on a fake extension. Borrowing writes to the machine
 * and notes the former value in the storage, and ending a run or calling `settle` goes by that
 * note. Fake timers drive the retries, so time stands still unless a test advances it or sets the
 * clock.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createFakeStorage } from '../../contract/fake-storage';
import { createFakeExt } from '../fake-ext';
import { type Borrowed, borrowed } from './borrowed';
import { MachineRuns } from './machine-runs';

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

/** A machine with a light and a mode, and a phone whose notes outlast a restart of the app. */
function setUp() {
  // Created outside `startApp`, so a second start finds the loans of the first. Their key contains
  // the `snCode`, which is the same in both.
  const storage = createFakeStorage();
  const machine = { light: 40, mode: 'idle', refuses: false };
  // The refusal is looked up when the order is carried out, so a test can switch it on and off in
  // the middle of a run. A refused order leaves the machine unchanged.
  const take = (change: object) => async () => {
    if (machine.refuses) throw { code: 503 };
    Object.assign(machine, change);
  };
  const light: Borrowed<number> = borrowed({
    name: 'light',
    former: () => machine.light,
    current: () => machine.light,
    write: (value) => take({ light: value })(),
  });
  // With `longestMs`, the run's own end writes the mode back without asking for the present one.
  // An interrupted run's mode that is older than this is first watched for the same time again.
  const mode: Borrowed<string> = borrowed({
    name: 'mode',
    former: () => 'idle',
    current: () => machine.mode,
    write: (value) => take({ mode: value })(),
    longestMs: 120_000,
  });
  const startApp = () => {
    const ext = createFakeExt({ appContext: { utils: { storage: () => storage, gtmDeviceException() {} } } });
    ext.deviceInfo = { snCode: 'A1' };
    ext.connected = true;
    return { ext, runs: new MachineRuns(ext, { states: [light, mode] }) };
  };
  return { machine, light, mode, startApp, ...startApp() };
}
type Scene = ReturnType<typeof setUp>;

/** A run with both states borrowed. */
async function borrowBoth({ runs, light, mode }: Pick<Scene, 'runs' | 'light' | 'mode'>) {
  // The mode is borrowed first, so at the end the light is restored before it.
  const run = runs.begin('measure');
  await run.borrow(mode, 'measuring');
  await run.borrow(light, 0);
  return run;
}

test.each<[string, (scene: Scene, run: Awaited<ReturnType<typeof borrowBoth>>) => unknown]>([
  ['its end', (_, run) => run.end()],
  [
    'a cancel',
    ({ runs }, run) => {
      runs.cancel(new Error('cancelled'));
      return run.end();
    },
  ],
  [
    'a lost link',
    async ({ ext, runs }, run) => {
      // While disconnected, `takeBack` fails before it writes anything and the loan stays noted.
      // That is why `end` rejects here and `settle` can still restore both states.
      ext.connected = false;
      await run.end().catch(() => undefined);
      ext.connected = true;
      await runs.settle();
    },
  ],
  ['a new start of the app', ({ startApp }) => startApp().runs.settle()],
  [
    'an answer of another kind',
    ({ light }, run) => {
      // The light was set to the number 0, and the machine now answers with the string '0'. Values
      // of different types count as not told, so the light is taken as still lent and 40 is
      // written.
      Object.assign(light, { current: () => '0' });
      return run.end();
    },
  ],
  [
    'a refusal',
    async ({ machine }, run) => {
      // Each state is written twice before its failure counts, and a failure of the light doesn't
      // keep the mode from being tried. `end` then throws the first failure.
      machine.refuses = true;
      await expect(run.end()).rejects.toEqual({ code: 503 });
      machine.refuses = false;
      // The first failure has started a retry after `RETRY_MS`, which is these 5000 ms.
      await vi.advanceTimersByTimeAsync(5000);
    },
  ],
])('a run gives the machine its former settings back after %s', async (_, leave) => {
  const scene = setUp();
  const run = await borrowBoth(scene);
  expect(scene.machine).toMatchObject({ light: 0, mode: 'measuring' });
  await leave(scene, run);
  expect(scene.machine).toMatchObject({ light: 40, mode: 'idle' });
});

test('a dangerous light goes off at the end of its run, though the order that has lit it is still not answered', async () => {
  const { runs, machine, light } = setUp();
  // The light is on at once, but the answer takes 10 s. Until then the queue of this state is
  // blocked, and an ordinary `takeBack` would wait behind it.
  const write = async (value: number) => {
    machine.light = value;
    if (value === 90) await sleep(10_000);
  };
  const run = runs.begin('measure');
  void run.borrow({ ...light, isDangerous: true, write }, 90);
  await vi.advanceTimersByTimeAsync(100);
  expect(machine.light).toBe(90);
  void run.end();
  // Read without advancing the time: `endDanger` must send the old value during the call of `end`
  // itself, past the queue.
  expect(machine.light).toBe(40);
});

test('a light that the machine switches off late does not go out for the next run', async () => {
  const { runs, machine, light } = setUp();
  // The order to switch off takes effect only after 1000 ms. Sent at 50 ms, it darkens the light
  // at 1050 ms and is answered at 1150 ms. The second run's order must wait for that answer: sent
  // at 100 ms, when the first order is answered, it would be undone at 1050 ms.
  const write = async (value: number) => {
    if (value === 40) await sleep(1000);
    machine.light = value;
    await sleep(100);
  };
  const dangerous = { ...light, isDangerous: true, write };
  const run = runs.begin('measure');
  void run.borrow(dangerous, 90);
  await vi.advanceTimersByTimeAsync(50);
  void run.end();
  // Begins while the first run is still ending. It holds the light from this call on, so the
  // queued `takeBack` of the first run leaves the light alone.
  void runs.begin('measure', { second: 'beside' }).borrow(dangerous, 90);
  await vi.advanceTimersByTimeAsync(5000);
  expect(machine.light).toBe(90);
});

test.each([{ isUrgent: true }, { isFixedInJobs: true }])(
  'a run does not change the settings that another phone’s job is burnt with: %o',
  async (traits) => {
    const { ext, runs, machine, light } = setUp();
    const run = runs.begin('measure');
    // The job begins after the run was allowed, so only the check right before the write can
    // notice it. It comes before the loan is noted, so `end` has nothing to restore.
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
    await expect(run.borrow({ ...light, ...traits }, 0)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
    await run.end();
    expect(machine.light).toBe(40);
  },
);

test.each([undefined, null])(
  'a setting that the machine reports as %s is not written back, and no job waits for it',
  async (none) => {
    const { runs, light } = setUp();
    // Refuses an empty value, as a machine might. If the missing old value were written back,
    // `end` would reject and the loan would stay, which would then block `takeBackForJob`.
    const write = vi.fn(async (value?: number | null) => {
      if (value === undefined || value === null) throw { code: 400 };
      await light.write(value);
    });
    const untold: Borrowed<number | undefined | null> = {
      ...light,
      isFixedInJobs: true,
      former: () => none,
      write,
    };
    const run = runs.begin('measure');
    await run.borrow(untold, 0);
    await run.end();
    await runs.takeBackForJob();
    expect(write.mock.calls).toEqual([[0]]);
  },
);

test('a run leaves the machine what it has measured, and what the user has set since', async () => {
  const scene = setUp();
  const run = await borrowBoth(scene);
  // Drops the loan as well as the run's hold, so neither the end nor a later `settle` brings back
  // 40.
  run.keep('light');
  await run.end();
  expect(scene.machine.light).toBe(0);

  const second = await borrowBoth(scene);
  // Set directly in the machine, without telling `runs`. The end finds 90 instead of the 0 that
  // the run has set, and so leaves it.
  scene.machine.light = 90;
  await second.end();
  expect(scene.machine.light).toBe(90);
});

test('a run restores the former setting, though the machine reports its changes late', async () => {
  const { machine, runs, light } = setUp();
  const { write } = light;
  // Lags one change behind: `write` first copies the present light here, then changes it. After
  // the change from 40 to 0 the machine still reports 40, which would look as if the user had
  // reset it.
  let told = machine.light;
  Object.assign(light, {
    isToldLate: true,
    former: () => told,
    current: () => told,
    write(value: number) {
      told = machine.light;
      return write(value);
    },
  });
  // The second run begins while the machine still reports 0 from the first one. `LateNews` knows
  // that 0 was replaced by 40, so 40 is noted as the former value. The two values in one run check
  // that the second change keeps it.
  for (const values of [[0], [10, 20]]) {
    const run = runs.begin('measure');
    for (const value of values) await run.borrow(light, value);
    await run.end();
    expect(machine.light).toBe(40);
  }
  // Another phone changes the light.
  machine.light = told = 70;
  // The last noted change went from 20 to 40. A report of 70 is not the outdated 20, so it is
  // believed even right after that change.
  const run = runs.begin('measure');
  await run.borrow(light, 0);
  await run.end();
  expect(machine.light).toBe(70);
});

test('a run that follows an interrupted one restores the settings from before both', async () => {
  const scene = setUp();
  await borrowBoth(scene);
  // The first run is never ended, as if the app had been closed. The light is still 0 then, so the
  // new run must take 40 from the stored loan instead of asking for the former value.
  const next = { ...scene, ...scene.startApp() };
  const run = await borrowBoth(next);
  await run.end();
  expect(scene.machine).toMatchObject({ light: 40, mode: 'idle' });
});

test.each(['current', 'write'] as const)(
  'the next run keeps the mode that it enters while an interrupted one still gives it back (%s)',
  async (request) => {
    const scene = setUp();
    await borrowBoth(scene);
    const { runs } = scene.startApp();
    const { mode } = scene;
    const write = vi.spyOn(mode, 'write');
    // Starts the next run from within the question or the write of the older one. Its `borrow`
    // waits in the queue, but it holds the mode immediately, and `giveBack` has to notice that
    // after each of the two steps.
    vi.spyOn(mode, request).mockImplementationOnce(async () => {
      void runs.begin('next').borrow(mode, 'measuring');
      if (request === 'write') throw new Error('timeout');
      return 'measuring';
    });
    await runs.settle();
    await vi.advanceTimersByTimeAsync(60_000);
    // If the hold is noticed after the question, 'idle' is never sent. If the first write fails,
    // it has been sent once, and the usual second attempt must not follow.
    expect(write.mock.calls.filter(([to]) => to === 'idle')).toHaveLength(request === 'write' ? 1 : 0);
  },
);

test('an interrupted run restores nothing while a job or a newer run of another phone goes on', async () => {
  const scene = setUp();
  await borrowBoth(scene);
  const { ext, runs } = scene.startApp();
  ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  await runs.settle();
  expect(scene.machine).toMatchObject({ light: 0, mode: 'measuring' });

  ext.deviceInfo = { currentStatus: 'IDLE' };
  // Ten minutes exceed the 120 s of the mode, so it may belong to a newer run of another phone.
  // The light has no such limit and is restored at once.
  vi.setSystemTime(Date.now() + 600_000);
  await runs.settle();
  expect(scene.machine).toMatchObject({ light: 40, mode: 'measuring' });
  // The doubt starts with the `settle` above. Retries follow every 5 s, and the mode must have
  // lasted more than 120 s since then, so it is restored at about 125 s.
  await vi.advanceTimersByTimeAsync(130_000);
  expect(scene.machine.mode).toBe('idle');
});

test('an interrupted run restores nothing when a job begins while the machine is being asked', async () => {
  const scene = setUp();
  await borrowBoth(scene);
  const { ext, runs } = scene.startApp();
  // Not awaited: the first look at the status has already found no job, and the answer about the
  // light is still pending. Only the second look, after that answer, can see the job.
  const settled = runs.settle();
  ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  await settled;
  expect(scene.machine).toMatchObject({ light: 0, mode: 'measuring' });
  ext.deviceInfo = { currentStatus: 'IDLE' };
  // The failure has doubled the pause to 10 s, so a retry falls within this minute.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(scene.machine).toMatchObject({ light: 40, mode: 'idle' });
});

test('a cancelled run changes nothing more, and a second one is refused until the first has ended', async () => {
  const { runs, light, machine } = setUp();
  const run = runs.begin('measure');
  expect(() => runs.begin('measure')).toThrow();
  runs.cancel(new Error('cancelled'));
  await expect(run.borrow(light, 0)).rejects.toThrow('cancelled');
  expect(machine.light).toBe(40);
  // A cancel only aborts the signal. The place is free for another run once this one has ended.
  await run.end();
  await runs.begin('measure').end();
});

test('a run that has ended changes nothing more', async () => {
  const { runs, light, mode, machine } = setUp();
  const run = runs.begin('measure');
  // Not awaited, so the end is called while the change is still in the queue. The restore lines up
  // behind it, and the light goes to 0 and then back to 40.
  const borrowed = run.borrow(light, 0);
  await run.end();
  await borrowed;
  await expect(run.borrow(mode, 'measuring')).rejects.toThrow('over');
  expect(machine).toMatchObject({ light: 40, mode: 'idle' });
});

test('a run restores the former setting, though the machine has refused the second change', async () => {
  const { runs, light, machine } = setUp();
  const run = runs.begin('measure');
  await run.borrow(light, 0);
  machine.refuses = true;
  // The refused loan says 10, but the machine is still at 0. The loan also lists 0 in `before`, so
  // the light is recognised as lent. Otherwise 0 would pass for the user's own choice and stay.
  await expect(run.borrow(light, 10)).rejects.toEqual({ code: 503 });
  machine.refuses = false;
  await run.end();
  expect(machine.light).toBe(40);
});

test('a run counts as over only when all settings are restored, also if it is ended twice', async () => {
  const { runs, light, machine } = setUp();
  const run = runs.begin('measure', { stop: async () => void run.end() });
  await run.borrow(light, 0);
  const { write } = light;
  // Slows down only the restore, as the borrowing is done. `stop` doesn't wait for `end`, so a run
  // that counted as over when `stop` returns would be noticed.
  Object.assign(light, { write: (value: number) => sleep(100).then(() => write(value)) });
  runs.cancel(new Error('the device was left'));
  // Reads the light at the moment the run counts as over. Read after the 1000 ms, it would be 40
  // in any case.
  const over = runs.whenOver().then(() => machine.light);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await over).toBe(40);
});

test('the head makes one set of moves after the other, and none after a cancel', async () => {
  const { runs } = setUp();
  const steps: string[] = [];
  const move = (name: string) =>
    runs.move(async () => {
      for (const step of [1, 2]) {
        steps.push(name + step);
        await sleep(100);
      }
    });
  const moves = Promise.all([move('a'), move('b'), move('c')]);
  await vi.runAllTimersAsync();
  await moves;
  expect(steps).toEqual(['a1', 'a2', 'b1', 'b2', 'c1', 'c2']);

  const last = Promise.allSettled([move('d'), move('e')]);
  // Lets 'd' begin while 'e' still waits. The moves of 'd' don't look at a signal and run to their
  // end, whereas 'e' is rejected without having begun.
  await vi.advanceTimersByTimeAsync(0);
  runs.cancel(new Error('the link is lost'));
  await vi.runAllTimersAsync();
  expect((await last).map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
});

test('the head does not move while a frame is on its way to the machine', async () => {
  const { ext, runs } = setUp();
  // Takes the turn directly, without a run, as something else that makes the machine work.
  const frame = ext.turns.begin('make');
  await expect(runs.move(async () => 'moved')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  frame.end();
  expect(await runs.move(async () => 'moved')).toBe('moved');
});

test.each([
  [{ isUrgent: true }, 2, 1],
  [{ isDangerous: true }, 2, 1],
  // After a gap of 15 s, TCP may wait this long before it sends again. The user may have tried again meanwhile.
  [{ isDangerous: true }, 26, 1],
  [{ isDangerous: true }, 26, 2],
])(
  'after a run the alarm is on again, though the order to switch it off arrives late: %o, %i s, %i runs',
  async (traits, seconds, count) => {
    const { ext } = setUp();
    let isOn = true;
    let isLost = true;
    const alarm: Borrowed<boolean> = borrowed({
      name: 'flameAlarm',
      ...traits,
      former: () => true,
      current: () => isOn,
      // The first order to switch off fails and seems to have had no effect, but switches the
      // alarm off `seconds` later. At the end of the run the alarm is reported as on, so looking
      // once is not enough.
      async write(value) {
        isOn = value;
        if (value || !isLost) return;
        isOn = true;
        setTimeout(() => (isOn = false), seconds * 1000);
        throw new Error('the link is lost');
      },
    });
    const runs = new MachineRuns(ext, { states: [alarm] });
    for (let left = count; left; left--) {
      const run = runs.begin('align');
      await run.borrow(alarm, false).catch(() => undefined);
      await run.end();
      // With two runs, the second one's order is answered at once. Its loan must still remember
      // when the first order got no answer, or the retries would end before that order arrives.
      isLost = false;
    }
    // Retries come every 5 s, so 6 s after the late order one has followed it: off at 26 s, on
    // again at 30 s.
    await vi.advanceTimersByTimeAsync((seconds + 6) * 1000);
    expect(isOn).toBe(true);
  },
);

test('an alarm that a busy machine leaves off after a run, though it has confirmed the order, is switched on', async () => {
  const { ext } = setUp();
  const told = [true];
  const write = vi.fn(async (value: boolean) => void told.push(value));
  const alarm: Borrowed<boolean> = borrowed({
    ...{ name: 'flameAlarm', isUrgent: true, former: () => true, current: () => told.at(-1), write },
  });
  const run = new MachineRuns(ext, { states: [alarm] }).begin('align');
  await run.borrow(alarm, false);
  // The order to switch the alarm on is confirmed without effect. The retry finds it still off and
  // writes true once more. The exact list also shows that no further write follows.
  write.mockImplementationOnce(async () => {});
  await run.end();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).toEqual([true, false, true]);
});

test('a light that may still be on is not switched off for months after the clock was set back', async () => {
  const { light, runs } = setUp();
  const write = vi.fn(async () => {});
  write.mockRejectedValueOnce(new Error('the link is lost'));
  const run = runs.begin('measure');
  // Without `current` nothing can tell whether the light is still on, so each attempt writes the
  // old value. Only the time of the unanswered order can end the retries.
  await run.borrow({ ...light, isUrgent: true, current: undefined, write }, 90).catch(() => undefined);
  // The loan now lies a day in the future. If that counted as a recent order, the retries would go
  // on until the clock had caught up.
  vi.setSystemTime(Date.now() - 86_400_000);
  await run.end();
  await vi.advanceTimersByTimeAsync(120_000);
  const { length } = write.mock.calls;
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(write).toHaveBeenCalledTimes(length);
});

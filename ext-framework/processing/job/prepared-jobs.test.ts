/*
 * Runs the jobs of several machines through one simulated phone and checks which program and frame
 * a machine is sent, or that it is refused. A scenario changes the phone's files, its answers or
 * the order of preparations; then a send starts a task and reads back the files in the folder of
 * the job noted as sent. The machines share the phone's files, so what one leaves in "task/" can
 * reach another, while each PreparedJobs keeps its own state in memory. A restart copies the files
 * and drops that state, so the job must be found again from what is stored.
 */
import { expect, test, vi } from 'vitest';
import type { GenerateResult } from '@/gcode/context';
import { FakePlatform } from '@/gcode/job/fake-platform';
import { endLeftPreparation, prepareExclusively } from '@/gcode/job/preparation-queue';
import { disownProgram } from '@/gcode/job/unowned-program';
import { removePrepared } from '../../contract/prepared-files';
import { createFakeMachine } from '../controller/fake-machine';
import { JobTasks } from './job-tasks';
import { DESIGN, JobFile } from './prepared-job';
import { PreparedJobs } from './prepared-jobs';
import { copyFilesIfPresent } from './task-files';

const { program, frame } = JobFile;
/**
 * The controller is not kept, so nothing can abort this signal and `hold` gets past its check for
 * an ended order.
 */
const { signal } = new AbortController();

/**
 * Two machines with the default id are of one model and differ in `snCode` alone; another id
 * stands for another model. Several cases turn on this, as a program of the native side may still
 * go to a twin after one machine has looked at it.
 */
function createMachine(phone: FakePlatform, snCode: string, id = 'SabloMax') {
  let current = { id: '' };
  const ext = {
    id,
    appDataPath: '/data',
    fileHelper: phone.fs,
    deviceInfo: { snCode, currentStatus: '' },
    processing: { setIsRepeatProcess() {} },
    taskManager: {
      getTask: () => current,
      createTask: () => {
        // Counts up the digits at the end of the last id. The empty id has none and gives 0, so
        // the first task of machine A is SabloMax_A_1 and the next SabloMax_A_2. Later tests name
        // tasks by these ids.
        const count = Number(/\d+$/.exec(current.id) ?? 0);
        current = { id: `SabloMax_${snCode}_${count + 1}` };
        return current;
      },
    },
  };
  const programs = new PreparedJobs(ext as never);
  // The copy shares `deviceInfo` with `ext`, so a status set through `info` reaches both. A field
  // that is added to `ext` later, such as `dataParser`, is not in the copy.
  const tasks = new JobTasks({ ...ext, programs } as never);

  // Stands for a generator that queues itself, as `generate` expects. All files get the first
  // text, which is also the `processMode`, so a test can tell from the design which job it belongs
  // to. `programSize` is the length of that text, which `isReplaced` compares with the size of the
  // file.
  const make = (files: Record<string, string>) =>
    prepareExclusively(async () => {
      const [text] = Object.values(files);
      for (const name of Object.keys(files)) phone.files.set(`task/${name}`, text);
      const dataParser = { processMode: text, elementsData: [], programSize: text?.length };
      return { code: 0, dataParser } as unknown as GenerateResult;
    });
  return {
    programs,
    info: ext.deviceInfo,
    make,
    prepare: (text: string) => programs.generate(false, () => make({ [program]: text, [frame]: text })),
    /** The frame is made after the program. */
    prepareOnPage: (text: string) =>
      programs.prepare(async () => {
        phone.files.set(`task/${program}`, text);
        phone.files.set(`task/${frame}`, text);
        await programs.noteFrame();
      }),
    makeFrame: (text: string) => programs.generate(true, () => make({ [frame]: text })),
    /** Answers the program and the frame of the job that the machine gets. */
    async send(repeated?: string) {
      await tasks.begin({ repeated });
      // Reads the job's own folder, not "task/", where another program may lie by now. A file that
      // was not copied gives undefined; that is how a job without a frame shows in the expected
      // values.
      return [program, frame].map((name) => phone.files.get(programs.sent!.folder + name));
    },
  };
}

/** Two machines on one phone, where others may write programs, too. */
function createMachines(phone = new FakePlatform()) {
  const path = `task/${program}`;
  function write(text: string): void {
    phone.files.set(path, text);
    // Each write gets a later time than the one before, even within the same millisecond, so that
    // writing the same text again still counts as a new program. No frame is written, so a job of
    // the native side is expected with undefined as its frame.
    phone.times.set(path, (phone.times.get(path) ?? Date.now()) + 1);
  }
  const [a, b] = [createMachine(phone, 'A'), createMachine(phone, 'B')];
  return { phone, a, b, other: createMachine(phone, 'C', 'CM420'), write };
}

type Machines = ReturnType<typeof createMachines>;

/** Restarts the app: only the files on the phone are left. */
function restart({ phone }: Machines): Machines {
  // The files go to a new phone, so what happens after the restart does not change the old one. A
  // test can therefore restart the same machines several times from the same state.
  const later = new FakePlatform();
  for (const [path, text] of phone.files) later.files.set(path, text);
  for (const [path, time] of phone.times) later.times.set(path, time);
  return createMachines(later);
}

/**
 * The app ends while it writes a file: that one is incomplete, and later ones are missing. Renaming a file is never
 * incomplete.
 */
function endAt({ files }: FakePlatform, at: number): Promise<false> {
  const set = files.set.bind(files);
  const remove = files.delete.bind(files);
  let left = at;
  return new Promise((resolve) => {
    files.set = (path, text) => {
      // With `at` = 3, two writes succeed, the third keeps four characters ("second job" becomes
      // "seco") and later ones are dropped. The record prepared.json is left as it was instead of
      // being cut, since it is replaced by renaming.
      if (--left > 0) set(path, text);
      else if (left === 0 && path !== 'task/prepared.json') set(path, String(text).slice(0, 4));
      // If there are fewer than `at` writes, the promise stays pending. The caller can race it
      // against the preparation and learn from the winner whether the app was cut off.
      if (left <= 0) resolve(false);
      return files;
    };
    files.delete = (path) => left > 0 && remove(path);
  });
}

/**
 * `toThrow` looks for a part of the message, so this matches the text of `NO_PROGRAM`.
 */
const NOTHING = 'no program to send';

// Each row ends with the program and the frame that machine A must be sent. In the first row,
// `a.prepare` queues its clearing, making and keeping before it first waits, so all three come
// ahead of the steps of B, though both write to the same place.
test.each<[string, (machines: Machines) => unknown, string | undefined, string | undefined]>([
  ['both are made at the same time', ({ a, b }) => Promise.all([a.prepare('A'), b.prepare('B')]), 'A', 'A'],
  [
    'another design was framed since',
    async ({ a }) => {
      await a.prepare('A');
      // A frame alone goes to a folder of its own and into `framed`. The job keeps the frame that
      // was copied with its program, so "A" is expected and not "frame".
      await a.makeFrame('frame');
    },
    'A',
    'A',
  ],
  [
    'a value is changed and changed back',
    async ({ a }) => {
      for (const text of ['A', 'B', 'A']) await a.prepare(text);
    },
    'A',
    'A',
  ],
  [
    'the native side has written one since',
    async ({ a, write }) => {
      await a.prepare('A');
      write('native');
    },
    'native',
    undefined,
  ],
  [
    'the native side has written one of the same length since, and the phone tells no checksums',
    async ({ a, write, phone }) => {
      phone.times.set(`task/${program}`, 1);
      await a.prepare('A');
      write('B');
      // Both texts are one character long and the checksum is refused, so neither size nor
      // checksum can tell "B" from "A". What is left is the time that `write` counts up.
      phone.fs.calculateMd5 = () => Promise.reject('too slow');
    },
    'B',
    undefined,
  ],
  [
    'another machine was sent one of the native side since',
    async ({ a, b, write }) => {
      await a.prepare('A');
      write('native');
      // The send ends in `noteTaken`, which records that this program has found its machine.
      // Without that, A would take the file still lying in "task/" for a newer job of its own.
      await b.send();
    },
    'A',
    'A',
  ],
  [
    'one of the native side was estimated for another model, which refused it',
    async ({ a, other, write }) => {
      await a.prepare('A');
      write('native');
      await other.programs.find();
    },
    'A',
    'A',
  ],
  [
    'one of the native side was estimated for a busy twin',
    async ({ a, b, write }) => {
      await a.prepare('A');
      write('native');
      // B is of the same model as A, so its look at the program does not settle for whom it was
      // written, and A still gets it. In the case above, the look came from another model and A
      // kept its own job.
      await b.programs.find();
    },
    'native',
    undefined,
  ],
  [
    'the native side has written for it what another machine was sent',
    async ({ a, b, write }) => {
      await a.prepare('A');
      write('native');
      await b.send();
      write('native');
    },
    'native',
    undefined,
  ],
  [
    'another machine has its own made after that of the native side was sent',
    async ({ a, b, write }) => {
      write('native');
      await a.send();
      await b.prepare('B');
    },
    'native',
    undefined,
  ],
  [
    'another machine’s has failed since that of the native side was sent',
    async ({ a, b, write }) => {
      write('native');
      await a.send();
      await expect(b.programs.prepare(() => Promise.reject('no more'))).rejects.toThrow('no more');
    },
    'native',
    undefined,
  ],
  [
    'the user comes back to it while that of another machine is being made',
    async ({ a, b, write }) => {
      await a.prepare('A');
      await b.programs.prepare(async () => {
        // The job of A has a design, so it was made here and `noteTurn` does not mark it as
        // outdated. Only a job taken from the native side could have an unseen successor.
        a.programs.noteTurn();
        write('B');
      });
    },
    'A',
    'A',
  ],
  [
    'its checks have refused one of the native side, and another model was sent the next',
    async ({ a, other, write }) => {
      write('native');
      // `hold` copies the program to A's folder and makes it the next job. Calling its result at
      // once ends the hold but leaves that copy, which is why A can still be sent "native" after
      // "next" has replaced it in "task/".
      (await a.programs.hold(signal))();
      write('next');
      await other.send();
    },
    'native',
    undefined,
  ],
])('a machine is sent its own job when %s', async (_, happen, job, framed) => {
  const machines = createMachines();
  await happen(machines);
  expect(await machines.a.send()).toEqual([job, framed]);
});

test.each<[string, (machines: Machines) => unknown]>([
  ['was made for another machine alone', ({ b }) => b.prepare('B')],
  [
    'was made for another machine while the phone told no checksums',
    async ({ b, phone }) => {
      const { calculateMd5 } = phone.fs;
      phone.fs.calculateMd5 = () => Promise.reject('too slow');
      await b.prepare('B');
      // The checksum works again before A sends, so A can learn more about the file than was known
      // when B made it. That difference must not make B's program pass for one of the native side.
      phone.fs.calculateMd5 = calculateMd5;
    },
  ],
  [
    'was made for another machine while the phone answered nothing for its checksum',
    async ({ b, phone }) => {
      const { calculateMd5 } = phone.fs;
      phone.fs.calculateMd5 = async () => null as never;
      await b.prepare('B');
      phone.fs.calculateMd5 = calculateMd5;
    },
  ],
  [
    'was made without a machine',
    ({ write, phone }) => {
      write('unowned');
      return disownProgram(phone.fs, '/data');
    },
  ],
  [
    'the last user has prepared',
    async ({ a }) => {
      await a.prepare('A');
      a.programs.forget();
    },
  ],
  [
    'was written for the last user',
    ({ a, write }) => {
      write('native');
      a.programs.forget();
    },
  ],
  [
    'was replaced by one that has failed half-way',
    async ({ a, b }) => {
      await b.prepare('B');
      await a.prepare('old');
      const failing = a.programs.generate(false, async () => {
        // The old job is given up when the clearing starts, before anything is made. `keep` then
        // removes "half" from "task/", as any machine could otherwise take it for a native
        // program. B's job lies in its own folder and is not touched.
        await a.make({ [program]: 'half' });
        throw new Error('no more');
      });
      await expect(failing).rejects.toThrow('no more');
      expect(await b.send()).toEqual(['B', 'B']);
    },
  ],
  [
    'is older than one of the native side, whose place another machine’s has taken',
    async ({ a, b, write }) => {
      write('old');
      await a.send();
      write('new');
      // `find` sees a native program that is newer than the one A was sent, so it drops "old" at
      // once. When B's preparation then clears "task/", A has nothing left, which is better than
      // burning "old" again.
      await a.programs.find();
      await b.prepare('B');
    },
  ],
  [
    'is older than one of the native side that the phone has lost',
    async ({ a, phone, write }) => {
      write('old');
      await a.send();
      write('new');
      phone.files.delete(`task/${program}`);
    },
  ],
  [
    'is older than one of the native side that a full phone could not take aside',
    async ({ a, b, phone, write }) => {
      await a.prepare('old');
      write('new');
      // `takeNative` gives up the job before it starts to copy. A failed copy therefore leaves no
      // next job, and "old" cannot step in.
      vi.spyOn(phone.fs, 'copy').mockRejectedValueOnce(new Error('full'));
      await expect(a.programs.hold(signal)).rejects.toThrow('full');
      await b.prepare('B');
    },
  ],
  [
    'could not be removed for the next one',
    async ({ a, phone }) => {
      await a.prepare('old');
      phone.fs.emptyAppDirSync = () => Promise.reject('locked');
      await expect(a.prepare('new')).rejects.toThrow('locked');
    },
  ],
  [
    'the phone has not copied',
    async ({ a, phone }) => {
      // The preparation itself does not notice this. `take` does, as it asks whether the program
      // exists in the job's folder before it hands out the job.
      phone.fs.copy = async () => undefined;
      await a.prepare('A');
    },
  ],
])('a job that %s is not sent', async (_, happen) => {
  const machines = createMachines();
  await happen(machines);
  await expect(machines.a.send()).rejects.toThrow(NOTHING);
});

test('after a new start of the app, a job is still sent only to the machine that it was made for', async () => {
  const machines = createMachines();
  await machines.a.prepare('A');
  const { a, b } = restart(machines);
  await expect(b.send()).rejects.toThrow(NOTHING);
  expect(await a.send()).toEqual(['A', 'A']);
  expect(a.programs.design?.processMode).toBe('A');

  machines.write('native');
  await machines.b.send();
  // This restart starts from the first phone, which has not seen the sends after the earlier
  // restart. B's send of "native" is on record there, so A goes back to its own job and does not
  // take that program.
  expect(await restart(machines).a.send()).toEqual(['A', 'A']);
});

test('with the app open in two web views, a machine gets the newest job that was made for it', async () => {
  const { phone, a } = createMachines();
  // Both phones use the same two maps, so each view sees the other's files at once, but each has
  // its own `PreparedJobs`. The first view still has "A" in memory when the other makes "newer".
  const other = createMachines(Object.assign(new FakePlatform(), { files: phone.files, times: phone.times }));
  await a.prepare('A');
  await other.b.prepare('B');
  expect(await a.send()).toEqual(['A', 'A']);
  await other.a.prepare('newer');
  expect(await a.send()).toEqual(['newer', 'newer']);
});

test('a job goes to no other machine when the phone fails to tell for which one it was made', async () => {
  const machines = createMachines();
  await machines.a.prepare('A');
  const { a, b, phone } = restart(machines);
  vi.spyOn(phone.fs, 'exists').mockRejectedValueOnce(new Error('timeout'));
  // A failed question is not the same as the answer that there is no record. Taken for that, it
  // would make A's program in "task/" look like one that B may have.
  await expect(b.send()).rejects.toThrow('timeout');
  await expect(b.send()).rejects.toThrow(NOTHING);
  expect(await a.send()).toEqual(['A', 'A']);
});

test('a machine does not get its last program again when the phone fails to report the new one', async () => {
  const { a, phone, write } = createMachines();
  write('first');
  await a.send();
  write('second');
  vi.spyOn(phone.fs, 'statFile').mockResolvedValueOnce(undefined);
  expect(await a.send()).toEqual(['second', undefined]);
});

test('a job keeps its design, though the phone fails to report the copied program once', async () => {
  const { a, phone } = createMachines();
  const { copy } = phone.fs;
  // The empty answer is set up only when the copying starts, so it meets the next `statFile` after
  // that and not one of the earlier calls.
  vi.spyOn(phone.fs, 'copy').mockImplementationOnce((...files) => {
    vi.spyOn(phone.fs, 'statFile').mockResolvedValueOnce(undefined);
    return copy(...files);
  });
  await a.prepare('A');
  await a.send();
  expect(a.programs.design).toMatchObject({ processMode: 'A' });
});

test('a job is not sent without its design while the phone does not tell whether that is stored', async () => {
  const machines = createMachines();
  await machines.a.prepare('A');
  const { a, phone } = restart(machines);
  const { exists } = phone.fs;
  // Only the question about the design fails, and it fails each time until `exists` is put back.
  // The send must stop then: a job sent as if it had no design would lose the facts that its
  // checks need.
  phone.fs.exists = async (path) =>
    path.endsWith(DESIGN) ? Promise.reject(new Error('timeout')) : exists(path);
  await expect(a.send()).rejects.toThrow('timeout');
  phone.fs.exists = exists;
  await a.send();
  expect(a.programs.design).toMatchObject({ processMode: 'A' });
});

test('after a new start of the app, a job that could not be made is not replaced by the one before it', async () => {
  const machines = createMachines();
  await machines.a.prepare('A');
  const { a, phone } = restart(machines);
  vi.spyOn(phone.fs, 'exists').mockRejectedValueOnce(new Error('timeout'));
  await expect(a.prepare('new')).rejects.toThrow('timeout');
  // The job "A" is still on the phone, but `hasBegunNew` keeps `own` from reading it back. It was
  // set before the phone was asked anything.
  await expect(a.send()).rejects.toThrow(NOTHING);
});

test('a job that a full phone could not make is not replaced by the one before it; other machines keep theirs', async () => {
  const machines = createMachines();
  await machines.a.prepare('A');
  machines.phone.onWrite = () => {
    throw new Error('no space left');
  };
  const fail = ({ programs }: Machines['a']) =>
    expect(programs.prepare(() => Promise.reject(new Error('half a program')))).rejects.toThrow('half');
  await fail(machines.b);
  expect(await restart(machines).a.send()).toEqual(['A', 'A']);
  // If the record cannot be written on the full phone, `clear` falls back to `makeRoom`. The job
  // was given up just before, so its folder is not among those spared, and the restart finds
  // nothing to send.
  await fail(machines.a);
  await expect(restart(machines).a.send()).rejects.toThrow(NOTHING);
});

test.each([
  { by: 'the native screens', prepare: ({ a }: Machines, text: string) => a.prepare(text) },
  { by: 'the page', prepare: ({ a }: Machines, text: string) => a.prepareOnPage(text) },
])(
  'an app that ends in the middle of a preparation by $by leaves a whole job or none',
  async ({ prepare }) => {
    const whole = [undefined, 'first job', 'second job'].map((job) => [job, job]);
    // Moves the end of the app one write further in each round, until the preparation finishes
    // before its files are cut off. So the number of writes need not be known here.
    for (let at = 1, isDone = false; !isDone; at++) {
      const machines = createMachines();
      await machines.a.prepare('first job');
      const ended = endAt(machines.phone, at);
      // A preparation that loses the race goes on running, but `endAt` lets no more of its writes
      // or deletions through. The restarts below thus see the files as they were at the cut.
      isDone = await Promise.race([ended, prepare(machines, 'second job').then(() => true)]);
      await expect(restart(machines).b.send()).rejects.toThrow(NOTHING);
      expect(whole).toContainEqual(
        await restart(machines)
          .a.send()
          .catch(() => [undefined, undefined]),
      );

      const { a, write } = restart(machines);
      write('native');
      expect((await a.send())[0]).toBe('native');
    }
  },
);

test('half a program is sent to no machine after the app has ended, also when the clock was set back', async () => {
  const machines = createMachines();
  let later = machines;
  await machines.a.programs.prepare(async () => {
    machines.write('half');
    // One hour ahead, as if the clock had been set back since. By its time alone the half program
    // would look newer than the note that a preparation was under way.
    machines.phone.times.set(`task/${program}`, Date.now() + 3_600_000);
    later = restart(machines);
  });
  await expect(later.b.send()).rejects.toThrow(NOTHING);
});

test('half a program that the phone was still writing when the page was loaded anew is sent to no machine', async () => {
  const machines = createMachines();
  let later = machines;
  await machines.a.programs.prepare(async () => {
    later = restart(machines);
  });
  await endLeftPreparation(async () => later.phone.files.set(`task/${program}`, 'half'));
  await expect(later.b.send()).rejects.toThrow(NOTHING);
});

test.each(['A', 'native'])(
  'the next user does not send %s, also when no machine was connected since the start',
  async (job) => {
    const machines = createMachines();
    await machines.a.prepare('A');
    if (job === 'native') machines.write(job);
    const { a, phone } = restart(machines);
    await removePrepared(phone.fs, { appDataPath: phone.appDataPath, models: [] });
    await expect(a.send()).rejects.toThrow(NOTHING);
  },
);

test('the last job can be sent again, and no more of them are kept', async () => {
  const { a, phone } = createMachines();
  for (const text of ['1', '2', '3', '4']) {
    await a.prepare(text);
    await a.makeFrame(text);
    await a.send();
  }
  await a.prepare('5');
  expect(await a.send('SabloMax_A_4')).toEqual(['4', '4']);
  expect(await a.send()).toEqual(['5', '5']);
  // Cuts each path at its last slash, so task/SabloMax_A_4/gcode.txt counts as task/SabloMax_A_4
  // and files of the same folder count once.
  const folders = new Set([...phone.files.keys()].map((path) => path.slice(0, path.lastIndexOf('/'))));
  // The last two jobs in each place, and the files in "task/" itself.
  expect(folders.size).toBeLessThanOrEqual(6);
  await expect(a.send('SabloMax_A_1')).rejects.toThrow(NOTHING);
});

test('a repeated job is checked by its own design, and no other is sent when its files are missing', async () => {
  const { a, phone } = createMachines();
  const bringBack = (task: string) =>
    a.programs.bringBack(`task/${task}/`, () =>
      copyFilesIfPresent(phone.fs, [program, frame], `/data/task/${task}/`, '/data/task/'),
    );
  await a.prepare('first job');
  await a.send();
  await a.prepare('second job');
  await bringBack('SabloMax_A_1');
  expect(a.programs.design?.processMode).toBe('first job');
  expect(await a.send()).toEqual(['first job', 'first job']);
  // Task numbers start at 1, so this folder does not exist and nothing is copied. Bringing it back
  // succeeds all the same; the send is what fails, and "first job" is not used in its place.
  await bringBack('SabloMax_A_0');
  await expect(a.send()).rejects.toThrow(NOTHING);
});

test('an earlier job that a full phone could copy only in part is sent to no machine', async () => {
  const { a, b, phone } = createMachines();
  await a.prepare('first job');
  await a.send();
  const brought = a.programs.bringBack('task/SabloMax_A_1/', async () => {
    await phone.fs.copy(`/data/task/SabloMax_A_1/${program}`, `/data/task/${program}`);
    throw new Error('no space left');
  });
  await expect(brought).rejects.toThrow('no space left');
  // B is asked first, as the half copied program in "task/" would pass for a native one that any
  // machine may take.
  for (const machine of [b, a]) await expect(machine.send()).rejects.toThrow(NOTHING);
});

test('a sent job keeps its design while other frames and jobs are made', async () => {
  const { a } = createMachines();
  const mode = () => a.programs.design?.processMode;
  await a.prepare('first job');
  await a.makeFrame('frame');
  expect(mode()).toBe('first job');
  await a.send();
  await a.prepare('second job');
  // While the machine works, `design` answers for the sent job, and when idle for the next one.
  // `info` is the object that `PreparedJobs` reads, so the change takes effect at once.
  a.info.currentStatus = 'BEFORE_START';
  expect(mode()).toBe('first job');
  a.info.currentStatus = 'IDLE';
  expect(mode()).toBe('second job');
});

test('a program of the native screens does not get the design of a job from before the restart', async () => {
  const machines = createMachines();
  await machines.a.prepare('A');
  const { a, write } = restart(machines);
  write('native');
  await a.programs.noteNative();
  // The estimate looks for the program first.
  await a.programs.find();
  expect(a.programs.design).toBeUndefined();
});

test.each(['null', '{"lef'])(
  'with %s as the record of the prepared jobs no machine gets another one’s job, and new jobs can be made',
  async (record) => {
    const machines = createMachines();
    await machines.a.prepare('A');
    machines.phone.files.set('task/prepared.json', record);
    const { b } = restart(machines);
    await expect(b.send()).rejects.toThrow(NOTHING);
    await b.prepare('B');
    expect(await b.send()).toEqual(['B', 'B']);
  },
);

// The job's text is "half", with four characters. The last row has four as well, so the size of
// the file does not show that its content is lost.
test.each([
  [DESIGN, '{"proc'],
  [program, 'ha'],
  [program, '\0\0\0\0'],
])(
  'a job whose %s was cut off when the phone died is not sent, nor another machine’s job in its place',
  async (name, half) => {
    const machines = createMachines();
    await machines.a.prepare('half');
    const { folder } = machines.a.programs.prepared!;
    machines.write('for b');
    await machines.b.send();
    machines.phone.files.set(folder + name, half);
    await expect(restart(machines).a.send()).rejects.toThrow(NOTHING);
    await restart(machines).a.makeFrame('frame');
    const { a, write } = restart(machines);
    write('native');
    expect((await a.send())[0]).toBe('native');
  },
);

test.each(['made', 'native'])(
  'what the phone has kept of a %s program when it died is not sent, nor the job before it',
  async (kind) => {
    const machines = createMachines();
    const { phone, a, write } = machines;
    phone.times.set(`task/${program}`, Date.now());
    await a.prepare('made');
    if (kind === 'native') write(kind);
    await a.programs.find();
    // As long as "made", so in that case the size gives nothing away.
    phone.files.set(`task/${program}`, 'half');
    await expect(restart(machines).a.send()).rejects.toThrow(NOTHING);
  },
);

test('a machine gets the program as it was when ordered, and the next machine the one that was written since', async () => {
  const { a, other, write } = createMachines();
  write('first');
  const release = await a.programs.hold(signal);
  write('second');
  // During a hold, `findNative` answers an empty list, so the search goes on to the copy in the
  // machine's folder and does not meet "second".
  expect(await a.programs.find()).toMatch(/^prepared/);
  expect((await a.send())[0]).toBe('first');
  release();
  expect((await other.send())[0]).toBe('second');
});

test('a program that one machine has refused goes to the next machine, not the older job of that machine', async () => {
  const { a, b, write } = createMachines();
  await b.prepare('older');
  write('native');
  const release = await a.programs.hold(signal);
  release();
  // Only `take` notes a program as taken, and `hold` does not. After a refusal it is therefore
  // still free for the next machine.
  expect((await b.send())[0]).toBe('native');
});

test('a machine that the user turns to while another one’s job is being made does not burn its last job again', async () => {
  const { ext, disk } = createFakeMachine();
  const path = `/app/task/${program}`;
  disk.set(path, 'old');
  await ext.programs.take();
  const { appDataPath, fileHelper, processing } = ext;
  const other = { id: 'LR360', deviceInfo: { snCode: 'B' }, appDataPath, fileHelper, processing };
  await new PreparedJobs(other as never).prepare(async () => {
    await ext.onActive();
    // "new" is overwritten before anyone has seen it, so no file tells that it existed. All that
    // is known is the turn to this machine during the preparation, and that must be enough to
    // refuse "old".
    for (const text of ['new', 'of the other']) disk.set(path, text);
  });
  await expect(ext.programs.take()).rejects.toThrow(NOTHING);
  // The job may still run, and its time may be estimated.
  expect(await ext.programs.find()).toMatch(/^prepared/);
});

test('after a sign-out the last job can’t be repeated, though another machine’s job is still being made', async () => {
  const { ext } = createFakeMachine();
  ext.processing.setIsRepeatProcess(true);
  await prepareExclusively(async () => {
    ext.programs.forget();
    // Checked without waiting, inside a running preparation: the repeat is switched off at once,
    // while the clearing of the files has to wait in the queue.
    expect(ext.againProcess).toBe(false);
  });
});

test('a machine that the user turns to gets the next program written for it, not one from before another job was made', async () => {
  const { a, b, write } = createMachines();
  write('old');
  await a.send();
  const made = prepareExclusively(async () => {
    const preparing = b.prepare('B');
    a.programs.noteTurn();
    write('lost');
    // The promise is wrapped in an object because an async function waits for a promise that it
    // returns. This one would then wait for B's preparation, which is itself queued behind it.
    return { preparing };
  });
  await (await made).preparing;
  await expect(a.send()).rejects.toThrow(NOTHING);
  write('new');
  expect((await a.send())[0]).toBe('new');
});

test.each<[string, string[] | string]>([
  ['ahead of', NOTHING],
  ['behind', ['laser job', 'laser job']],
])(
  'a program for a Gavro that is written right %s the copy of a laser’s new one goes to the Gavro alone',
  async (time, sent) => {
    const machines = createMachines();
    const { phone, a, other, write } = machines;
    const { copy } = phone.fs;
    vi.spyOn(phone.fs, 'copy').mockImplementationOnce(async (...paths) => {
      other.programs.noteTurn();
      // The file copied for A is then "native" with 6 characters, while its design says 9 for
      // "laser job". `keep` therefore refuses the job, and leaves the program in "task/" for the
      // machine it was written for. In the other case the copy has its 9 characters and is kept.
      if (time === 'ahead of') write('native');
      await copy(...paths);
      write('native');
    });
    await a.prepare('laser job').catch(() => undefined);
    for (const gavro of [restart(machines).other, other]) expect((await gavro.send())[0]).toBe('native');
    expect(await a.send().catch((error) => error.message)).toEqual(
      Array.isArray(sent) ? sent : expect.stringContaining(sent),
    );
  },
);

test('a program that is overwritten while it is being copied is not sent', async () => {
  const { a, phone, write } = createMachines();
  write('first');
  const { copy } = phone.fs;
  vi.spyOn(phone.fs, 'copy').mockImplementationOnce(async (...paths) => {
    // The stamp was read before the copying, so it belongs to "first". `takeNative` reads it again
    // afterwards and refuses the copy when the two differ, as it may hold another program than the
    // one ordered.
    write('another');
    return copy(...paths);
  });
  await expect(a.programs.hold(signal)).rejects.toThrow(NOTHING);
});

/*
 * Runs JobTasks with a real PreparedJobs on files in memory and looks at what ends up in the next
 * task's folder. The helper puts a prepared job in `task/` and the last one in `task/T1/`, with
 * different texts, so a copy shows where it came from. The cases cover the files a task gets,
 * programs that are refused, the stored estimate and the removal of old folders.
 */
import { expect, test, vi } from 'vitest';
import { FakePlatform } from '@/gcode/job/fake-platform';
import { JobTasks } from './job-tasks';
import { PreparedJobs } from './prepared-jobs';

/** A device whose last task is "T1". */
function createTasks(isLayered = false) {
  const phone = new FakePlatform();
  for (const name of ['gcode.txt', 'currentTaskPreview.png']) {
    phone.files.set(`task/${name}`, 'prepared').set(`task/T1/${name}`, 'last');
  }
  // Neither lies in `task/`, so the next task can get them from T1 alone: the tail because T1 is
  // the current task, the other when T1 is repeated.
  phone.files.set('task/T1/tail.txt', 'last').set('task/T1/orvel.xf', 'last');
  const zqmHandle = vi.fn(async (): Promise<Record<string, unknown>> => ({ code: 0, time: 90 }));
  const ext = {
    id: 'LR380',
    appDataPath: '/data',
    deviceInfo: { snCode: 'S1' },
    fileHelper: phone.fs,
    isScreenPrintLayerProcess: isLayered,
    segmentedProcess: { beforeGenTaskId: async () => void phone.files.set('task/T2/layer', 'layers') },
    taskManager: {
      getTask: () => ({ id: 'T1' }),
      createTask: () => ({ id: 'T2' }),
    },
    taskDeviceInfo: {},
    zqm: { zqmHandle },
  };
  Object.assign(ext, { programs: new PreparedJobs(ext as never) });
  return { ext, phone, zqmHandle, tasks: new JobTasks(ext as never) };
}

const common = { 'tail.txt': 'last' };

// The layered job has no `gcode.txt`: `begin` leaves out the first name and lets `beforeGenTaskId`
// write the layers.
test.each<[string, { isLayered?: boolean; repeated?: string }, object]>([
  [
    'a prepared job',
    {},
    {
      ...{ 'gcode.txt': 'prepared', 'currentTaskPreview.png': 'prepared', 'design.json': 'null' },
      ...{ 'program.txt': '8 prepared ', ...common },
    },
  ],
  [
    'a repeated job',
    { repeated: 'T1' },
    { 'gcode.txt': 'last', 'currentTaskPreview.png': 'last', 'orvel.xf': 'last', ...common },
  ],
  [
    'a layered job',
    { isLayered: true },
    { layer: 'layers', 'currentTaskPreview.png': 'prepared', ...common },
  ],
])('the next task gets the files of %s', async (_case, { isLayered, ...request }, files) => {
  const { tasks, phone } = createTasks(isLayered);
  expect(await tasks.begin(request)).toBe('T2');
  // A function, so that each poll reads the files afresh and not as they were when `begin`
  // returned.
  const copied = () => [...phone.files].filter(([path]) => path.startsWith('task/T2/'));
  const byName = () =>
    Object.fromEntries(copied().map(([path, text]) => [path.slice('task/T2/'.length), text]));
  // The note of the program is written later.
  await expect.poll(byName).toEqual(files);
});

test.each([false, true])('half a copy, which a full phone answers with %s, is not sent', async (answer) => {
  const { phone, tasks } = createTasks();
  // Both answers leave the same four letters of `prepared`, so the returned boolean cannot tell
  // whether the copy is whole.
  vi.spyOn(phone.fs, 'copy').mockImplementation(async (_, target) => {
    phone.files.set(target.replace('/data/', ''), 'prep');
    return answer as never;
  });
  await expect(tasks.begin({})).rejects.toThrow('not written');
  expect([...phone.files.values()]).not.toContain('prep');
});

// `la` is shorter than the noted `last`, while the four NULs have its length and differ in content
// alone. Neither is empty, so a check for size 0 would let both pass.
test.each(['la', '\0\0\0\0'])(
  'a job of which a phone without power has kept only %j is not run again',
  async (kept) => {
    const { phone, tasks } = createTasks();
    phone.files.set('task/T1/program.txt', '4 last ').set('task/T1/gcode.txt', kept);
    // `recall` ignores a job without a design.
    phone.files.set('task/T1/design.json', '{}');
    // The checks of some machines look for its design first.
    await tasks.recall('T1');
    await expect(tasks.begin({ repeated: 'T1' })).rejects.toThrow('no program');
  },
);

test('a job is sent although the phone does not tell the size of its copy', async () => {
  const { phone, tasks } = createTasks();
  // Null means an unknown size, which must not count as a mismatch.
  const size = async (path: string) => (path.includes('T2') ? null : 4) as number;
  vi.spyOn(phone.fs, 'getFileSize').mockImplementation(size);
  expect(await tasks.begin({})).toBe('T2');
});

test('an empty program is not sent', async () => {
  const { phone, tasks } = createTasks();
  phone.files.set('task/gcode.txt', '');
  await expect(tasks.begin({})).rejects.toThrow('no program');
});

// In the second row the time is stored before success is looked at: `totalTime` becomes 90 while
// the caller gets -1.
test.each([
  [{ code: 0, time: 90 }, 90, 90],
  [{ code: 1, time: 90 }, -1, 90],
  [{ code: 0 }, -1, -1],
])('the estimate %j gives %i seconds', async (result, seconds, totalTime) => {
  const { tasks, ext, zqmHandle } = createTasks();
  zqmHandle.mockResolvedValue(result);
  expect(await tasks.estimateProcessingTime({ id: 6, useNewMotionVersion: true })).toBe(seconds);
  expect(ext.taskDeviceInfo).toEqual({ totalTime });
  expect(zqmHandle).toHaveBeenCalledWith('GCodeTimeEstimateSync', {
    paths: [{ attributeName: 'gcodePath', isAbsolutePath: false, value: 'task/gcode.txt' }],
    settingType: 6,
    motionVersion: 1,
  });
});

test('of 300 jobs only the last ones leave files on the phone', async () => {
  const { ext, phone, tasks } = createTasks();
  let id = 'LR380_S1_0';
  Object.assign(ext.taskManager, {
    getTask: () => ({ id }),
    createTask: () => {
      // `getTask` answers this id at the next call, so each job finds its predecessor as the
      // current task. Folders count as the same device's if the part before the last underscore,
      // `LR380_S1`, is equal.
      id = `LR380_S1_${Number(id.split('_')[2]) + 1}`;
      return { id };
    },
  });
  for (let job = 0; job < 300; job++) {
    phone.files.set('task/gcode.txt', `job ${job}`);
    await tasks.begin({});
  }
  const folders = new Set(
    [...phone.files.keys()].filter((path) => path.includes('S1_')).map((path) => path.split('/')[1]),
  );
  // The last call has 299 as the current task and 300 as the next, keeps both and removes 298.
  expect([...folders].sort()).toEqual(['LR380_S1_299', 'LR380_S1_300']);
});

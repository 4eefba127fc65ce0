import { expect, test, vi } from 'vitest';
import { JobTasks } from './job-tasks';

const task = (id: string) => {
  const gcodeRootPath = id ? `/data/task/${id}/` : '/data/task/';
  return { id, gcodeRootPath, gcodePath: `${gcodeRootPath}gcode.txt` };
};

function createTasks({ isLayered = false, againProcess = false } = {}) {
  const copies: string[] = [];
  const zqmHandle = vi.fn(async (): Promise<Record<string, unknown>> => ({ code: 0, time: 90 }));
  const ext = {
    id: 'LR380',
    againProcess,
    deviceInfo: { snCode: 'S1' },
    isScreenPrintLayerProcess: isLayered,
    segmentedProcess: { beforeGenTaskId: async () => void copies.push('layers') },
    taskManager: { tempTask: task(''), getTask: () => task('old'), createTask: () => task('new') },
    fileHelper: {
      exists: async (path: string) => !path.includes('head'),
      copy: async (source: string, target: string) =>
        void copies.push(`${source} > ${target}`.replaceAll('/data/task/', '')),
    },
    taskDeviceInfo: {},
    zqm: { zqmHandle },
  };
  return { ext, copies, zqmHandle, tasks: new JobTasks(ext as never) };
}

const rest = (from: string) => [
  `${from}border.txt > new/border.txt`,
  `${from}currentTaskPreview.png > new/currentTaskPreview.png`,
  'old/tail.txt > new/tail.txt',
];

test.each([
  ['a prepared job', {}, ['gcode.txt > new/gcode.txt', ...rest('')]],
  ['a repeated job', { againProcess: true }, ['old/gcode.txt > new/gcode.txt', ...rest('old/')]],
  ['a layered job', { isLayered: true }, ['layers', ...rest('')]],
])('the next task gets the files of %s', async (_case, options, copied) => {
  const { tasks, copies } = createTasks(options);
  expect(await tasks.genTaskId()).toBe('new');
  expect(copies).toEqual(copied);
});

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
    paths: [{ attributeName: 'gcodePath', isAbsolutePath: false, value: '/data/task/gcode.txt' }],
    settingType: 6,
    motionVersion: 1,
  });
});

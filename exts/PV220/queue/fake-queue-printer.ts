/*
 * Simulates a printer with its task queue, and the phone's files, storage and services, so that
 * tests can run the real TaskQueue and ProcessManager against it. Calls such as createTask pass
 * through a step, which logs its name, waits while it is held and fails if it is refused, before
 * it changes the shared lists of tasks and history. The app sees these lists again through
 * getDeviceTasks and syncDeviceState. A test moves the printer along with print, add and end.
 * startApp replaces the app's side, while the tasks, files and stored values stay.
 */
import { vi } from 'vitest';
import { AsyncQueue } from '@/common/queue';
import { createFakeExt } from '@/ext-framework/core/fake-ext';
import { useFakeTaskStore } from '@/ext-framework/processing/process-manager/fake-task-store';
import { readTaskList, type UvReportedTask } from '../api/task-answers';
import { claimPreparedJob } from '../process/prepared-for';
import { ProcessManager } from '../process/process-manager';
import { deviceStateHandler } from '../state/device-state';
import { ModeWatch } from '../state/mode-watch';
import { ShownPrint } from '../state/shown-print';
import type { PrintingPrinter } from './printing-parts';
import { TaskQueue } from './task-queue';

const ROOT = '/app/PV220';
/**
 * A status that is missing here, such as TRANSFERRING, is reported as Idle.
 */
const modes: Partial<Record<string, string>> = { PRINTING: 'WorkPlay', PAUSED: 'WorkPause' };

/** One queue for all printers. Each start of the app has a new one. */
let runs = new AsyncQueue();

/** Files by their full paths. */
function fakeFiles(files: Map<string, unknown>) {
  // A folder exists only through the files below it. With /a/b/c stored, /a/b is found, but the
  // slash keeps /a/b from matching /a/bc.
  const below = (path: string) =>
    [...files.keys()].filter((name) => name === path || name.startsWith(`${path}/`));
  const write = async (path: string, data: unknown) => void files.set(path, data);
  const remove = async (path: string) => {
    for (const name of below(path)) files.delete(name);
  };
  return {
    exists: async (path: string) => below(path).length > 0,
    read2JSON: async (path: string) => {
      if (!files.has(path)) throw new Error(`no file ${path}`);
      // The reader gets a copy, so that changing what was read doesn't change the file until it is
      // written.
      return structuredClone(files.get(path));
    },
    read2Blob: async () => new Blob(['job']),
    write,
    writeJSON: write,
    // Gives the names one level below the folder, each once: /r/a/x and /r/a/y both give "a" for
    // /r.
    readdirSync: async (folder: string) => [
      ...new Set(below(folder).map((path) => path.slice(folder.length + 1).split('/')[0]!)),
    ],
    ...{ removeSync: remove, emptyDirSync: remove },
    // Moves a single file. A folder has no key of its own in the map.
    rename: async (from: string, to: string) => {
      files.set(to, files.get(from));
      files.delete(from);
    },
    copy: async (from: string, to: string) => {
      // The list of names is made before the loop, so the copies added here are not copied again.
      for (const name of below(from)) files.set(name.replace(from, to), files.get(name));
    },
  };
}

/** A printer with a queue of tasks, and the phone's part in sending them. Any step can be held up. */
export function createQueuePrinter() {
  const files = new Map<string, unknown>([
    [`${ROOT}/preview/prn_param.json`, { processingMode: 'ROLL_MATERIAL', public: {} }],
  ]);
  // In the order of printing: the first task is the one at work, or the next one.
  const tasks: (UvReportedTask & { name?: string })[] = [];
  const history: UvReportedTask[] = [];
  const steps: string[] = [];
  const held = new Map<string, Promise<void>>();
  const refused = new Set<string>();
  const printer = {
    isReachable: true,
    interrupted: {} as Record<string, unknown>,
    count: 0,
    height: undefined as object | undefined,
  };

  // An unreachable printer fails before the name is logged, so steps lists only calls that have
  // arrived. A refused call is logged too, and uses up its refusal, so the same call passes the
  // next time.
  const step =
    (name: string, run: (request: never) => unknown = () => ({})) =>
    async (request: unknown) => {
      if (!printer.isReachable) throw new Error('not connected');
      steps.push(name);
      await held.get(name);
      if (refused.delete(name)) throw { code: 503, message: 'refused' };
      return run(request as never);
    };
  // Index 0 belongs to a task that is printing, and waiting ones count from 1. T1 printing with T2
  // behind it gives 0 and 1; both waiting gives 1 and 2.
  const arrange = () => {
    for (const [place, task] of tasks.entries())
      task.index = place + (tasks[0]!.status === 'PRINTING' ? 0 : 1);
  };
  // The newest task comes first in the history. An unknown id throws, so a cancel for a task that
  // has already ended fails.
  const end = (id: string, status: string) => {
    const place = tasks.findIndex((task) => task.id === id);
    if (place < 0) throw new Error('no such task');
    history.unshift({ ...tasks.splice(place, 1)[0]!, status });
    arrange();
  };
  // The count also goes on after a restart of the app, so no id is given twice. The status comes
  // after the given fields, which therefore can't change it.
  const add = (name: string, fields: object = {}) => {
    const id = `T${++printer.count}`;
    tasks.push({ ...fields, id, name, status: 'TRANSFERRING' });
    arrange();
    return { id };
  };
  const apis = {
    createTask: step('createTask', ({ data }: { data: { name: string } }) => add(data.name, data)),
    cancelTask: step('cancelTask', ({ data: { id } }: { data: { id: string } }) => end(id, 'CANCELED')),
    // This is no step: reading the queue is not logged, and can't be held or refused by name.
    getDeviceTasks: async () => {
      if (!printer.isReachable) throw new Error('not connected');
      return readTaskList(structuredClone({ print_tasks: tasks, history_tasks: history }));
    },
    getPrinterCaliFile: step('getPrinterCaliFile', () => undefined),
    getWaveFile: step('getWaveFile', () => undefined),
    processingUpload: step('processingUpload'),
    notifyTaskInfo: step('notifyTaskInfo'),
    powerDownInfo: step('powerDownInfo', () => printer.interrupted),
    clearPowerDownInfo: step('clearPowerDownInfo', () => {
      printer.interrupted = {};
    }),
    processingControl: step('processingControl', ({ params }: { params: { action: string } }) => {
      if (params.action === 'PAUSE' && tasks[0]) tasks[0].status = 'PAUSED';
    }),
    // Reports the first task only. An empty queue gives an empty id and Idle.
    syncDeviceState: async () => {
      const [{ id, status } = { id: '', status: '' }] = tasks;
      deviceStateHandler(ext, { mode: modes[status] ?? 'Idle', taskId: id });
    },
  };

  // The globals are shared. If a test makes two printers, the stubs of the second one serve both.
  vi.stubGlobal('localStorage', { getItem: () => null });
  const statuses: string[] = [];
  vi.stubGlobal('QoApi', {
    kwsProcessingService: {
      prepareRipSourceZip: step('prepareRipSourceZip', ({ workDir }: { workDir: string }) => {
        files.set(`${workDir}/input.zip`, '');
        return `${workDir}/input.zip`;
      }),
      updateUploadGcodeStatus: async (status: string) => void statuses.push(status),
    },
  });
  useFakeTaskStore();

  // Lies outside startApp, so what the app has stored outlives its restart.
  const stored = new Map<string, unknown>();
  const storage = {
    get: (name: string, fallback: unknown) => stored.get(name) ?? fallback,
    set: (name: string, value: unknown) => void stored.set(name, value),
  };
  const ext = createFakeExt({
    definition: { id: 'PV220' },
    appContext: { projectName: 'Sign', utils: { storage: () => storage, taskManager: {} } },
    deviceContext: { fileHelper: fakeFiles(files) },
  }) as unknown as PrintingPrinter;
  const slice = vi.fn(async () => ({ code: 0, msg: '' }));
  const processing = {
    ...{ resumePrnParamReady: false, uvElements: [], dtfElements: [] },
    setupProcessingEvent() {},
    // The queue is looked up at each call, so work of a restarted app doesn't wait behind a step
    // that never ends.
    runExclusive: (_: string, run: () => Promise<unknown>) => runs.pushAsync(run),
    resolveIccName: async () => 'roll.icm',
    getSlicePicture: slice,
    updatePrintInfo() {},
    updateEstimatedTime: async () => undefined,
  };
  Object.assign(ext, {
    ...{ apis, processing, basePath: '/app', previewPath: `${ROOT}/preview` },
    // In other modes, no print waits for the one before it.
    currentModeData: { mode: 'ROLL_MATERIAL' },
    shownPrint: new ShownPrint(ext),
    modeWatch: new ModeWatch(),
    dispatchFirmwareUpgradeDeviceState() {},
    deviceControl: {
      stops: 0,
      getLiftHeightData: () => printer.height,
      clearLiftHeightData() {
        printer.height = undefined;
      },
      startHeating: async () => undefined,
    },
    precheck: {},
    services: { headTemp: { onTaskUpdated() {}, ensureCoolingStopped: async () => undefined } },
    isDeviceDisconnected: () => !printer.isReachable,
    isDeviceAvailable: () => true,
    // The check comes first, so a test can hold or refuse it before any task exists.
    startPrintingCheck: async (type: string) => {
      await step('startPrintingCheck')(undefined);
      return ext.taskQueue.createTask(type);
    },
  });
  ext.deviceInfo = { connected: true, snCode: 'SN1' };
  ext.connected = true;
  /** Restarts the app beside the printer. What the app waited for before never comes. */
  const startApp = () => {
    held.clear();
    runs = new AsyncQueue();
    // The last report is forgotten, but the serial number stays, as the printer is still the same.
    Object.assign(ext.deviceInfo, { currentStatus: undefined, taskId: '' });
    Object.assign(ext, { taskQueue: new TaskQueue(ext) });
    ext.processManager = new ProcessManager(ext);
    ext.taskQueue.bindCleanupOnTerminalState();
  };
  startApp();
  claimPreparedJob(ext);

  return {
    ...{ ext, printer, tasks, history, steps, files, statuses, slice, add, end, startApp },
    /** Refuses the step once. */
    refuse: (name: string) => void refused.add(name),
    /** Holds the step until the result is called. */
    hold(name: string): () => void {
      let release = () => {};
      held.set(name, new Promise((resolve) => (release = resolve)));
      return () => {
        // The entry goes before the waiting call is released, so later calls of this step are not
        // held.
        held.delete(name);
        release();
      };
    },
    /** Has the printer begin its first task. */
    print(): void {
      tasks[0]!.status = 'PRINTING';
      arrange();
    },
  };
}

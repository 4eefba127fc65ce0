/*
 * Runs random walks on the simulated film printers. The film object translates between the general
 * printer scene and this kind of printer: which requests it understands, how its task states map
 * to phases, and which extension methods print, clean and feed. The table adds steps for film and
 * sleep to those common to printers, and testWalks runs them for every model. Each walk gets its
 * own scene and databases, while the phone and the design are shared.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, vi } from 'vitest';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { startFastClock } from '@/sim/machines/fast-clock';
import { models, printSettings, startFilmPrinters } from '@/sim/machines/film/test-app';
import { openDesign } from '@/sim/machines/film/test-phone';
import type { StepTable } from '../random-steps';
import { testWalks } from '../test-walks';
import { walk } from '../walk';
import { PrinterScene } from './scene';
import { printerRows } from './steps';
import type { PrinterLine, PrinterTask, PrintPhase } from './walked-printer';

const { phone, machineOf, createApp } = await startFilmPrinters({ job: 60_000 });
const design = await openDesign(phone, printSettings);
// The clock is speeded up before the first walk, as the walks wait for long stretches of simulated
// time.
beforeAll(() => startFastClock(20));
beforeEach(() => {
  // Keeps the app's own output from burying the report of a failed walk.
  for (const name of ['log', 'info', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
});

/**
 * Only unfinished prints have a phase. A state that is absent here, such as that of an ended
 * print, gives undefined, and the filters below use this to leave such tasks out.
 */
const phases: Record<string, PrintPhase> = {
  ...{ WAIT_PRINT: 'ready', WAIT_START: 'ready', TRANSFERRING: 'ready' },
  ...{ PRINTING: 'running', CONTINUE: 'running', CUTTING: 'running', PAUSED: 'paused' },
};

const film: PrinterLine<FilmPrinterExt> = {
  phases,
  list: 'GET /task/list',
  // Prints that have ended may still be listed.
  tasksOf: ({ printTasks }: { printTasks: PrinterTask[] }) =>
    printTasks.filter(({ status }) => phases[status]),
  start: ['GET /task/start'],
  pause: ['POST /processing/pause'],
  cancel: (taskId) => ['POST /processing/stop', { params: { taskId } }],
  // Another phone's print takes two requests: the first creates the task, and the second, which
  // needs the id from that answer, reports the transfer as done.
  async createElsewhere(ask) {
    const params = { name: 'Team shirts', type: 'RIP_PROCESSING', clientId: 'another-phone' };
    const { task } = (await ask('POST /task/create', { params })) as { task: { id: string } };
    await ask('GET /task/transfered', { params: { taskId: task.id } });
  },
  async print(ext) {
    // The design has to be turned into print data before the start, which reads what was generated
    // from the process manager.
    await ext.processManager.generateGcodeFromVyx(design.path, design.id);
    const start = await ext.processManager.startRipProcessForKws();
    // A missing answer and a cancelled start both become errors, so the walk gets a task id only
    // for a print that was really handed over.
    if (!start || start.cancelled) throw new Error(start ? 'cancelled' : 'not sent');
    return start.taskId;
  },
  async clean(ext) {
    // The extension reports a failed cleaning as a value; it is thrown here so that the tap counts
    // as failed, as with print.
    const { success, reason } = await ext.cleanPrintHead({ head: 2 });
    if (!success) throw new Error(reason);
  },
  isMoving: ({ ways }) => ways.phase!() === 'film',
  // Feeding is switched by two separate methods, which the scene sees as one act that is on or
  // off.
  feed: (ext, isOn) => (isOn ? ext.roasterFeedPapel(50) : ext.roasterStopMotion()),
  listed: (ext) =>
    ext.processingTaskBridge
      .getTaskListSnapshot()
      .processing.filter(({ currentStatus }) => phases[currentStatus])
      .map(({ taskId: id, currentStatus }) => ({ id, phase: phases[currentStatus]! })),
  troubles: { FILM_VALUE_LOW: false, asleep: false, keepsEnded: false },
};

const table: StepTable<PrinterScene<FilmPrinterExt>> = {
  rows: {
    ...printerRows,
    'feed film': { weight: 3, run: (scene) => scene.tap('feed film') },
    'stop film': { weight: 3, run: (scene) => scene.tap('stop film') },
    'ended prints stay': { weight: 2, run: (scene) => scene.turn({ keepsEnded: true }) },
    'film runs out': { weight: 2, run: (scene) => scene.turn({ FILM_VALUE_LOW: true }) },
    'falls asleep': {
      weight: 2,
      run: async (scene) => {
        // The printer falls asleep only if no print is running or paused. An empty queue counts as
        // well, since every is true for an empty list.
        if (scene.at.queue().every(({ phase }) => phase === 'ready')) await scene.turn({ asleep: true });
      },
    },
    'new film': { weight: 3, run: (scene) => scene.turn({ FILM_VALUE_LOW: false }) },
  },
  openings: [
    'print',
    'print, start',
    'print, start, print',
    'others print, print',
    'print, print',
    'feed film, print',
  ],
};

testWalks({
  machines: Object.keys(models),
  usual: 'PV210',
  table,
  async run(name, steps) {
    // New databases keep the tasks of one walk from turning up in the next, which would make a
    // failing walk impossible to repeat by itself. They are set before the scene is built, so that
    // the app opens these and not the old ones.
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
    vi.stubGlobal('indexedDB', new IDBFactory());
    const scene = new PrinterScene(machineOf(name), film, (kept) => createApp(name, kept));
    return walk(scene, table, steps);
  },
});

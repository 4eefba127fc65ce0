/*
 * Sends random walks around a simulated UV printer, in three setups: as it is, measuring its plate
 * before a print, and with a roll. The line object translates between the shared scene and this
 * printer: its words for the states of a print, the requests of another phone, and how the app
 * prints and cleans. The table adds the door and the cartridge to the shared steps. Each walk gets
 * new task stores and a new scene, but the printer is the same for all.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, vi } from 'vitest';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { assertInLan } from '@/ext-framework/core/checks/common-check-rules';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { measureBoard } from '@/exts/PV220/checks/height-rules';
import { prePrintingCheck } from '@/exts/PV220/checks/pre-printing-check';
import type { UvPrinterExt } from '@/exts/PV220/device/uv-printer-ext';
import { CleanKind } from '@/exts/PV220/model/hardware';
import { startFastClock } from '@/sim/machines/fast-clock';
import { giveJob } from '@/sim/machines/uv/prepared-print';
import { startTestPrinter } from '@/sim/machines/uv/test-printer';
import type { StepTable } from '../random-steps';
import { testWalks } from '../test-walks';
import { walk } from '../walk';
import { PrinterScene } from './scene';
import { printerRows } from './steps';
import type { PrinterLine, PrintPhase } from './walked-printer';

const { machine, createApp } = await startTestPrinter({ job: 60_000, isFast: false });
beforeAll(() => startFastClock(20));
beforeEach(() => {
  const prepareRipSourceZip = async () => ({ zipPath: '/input.zip' });
  const updateUploadGcodeStatus = async () => undefined;
  vi.stubGlobal('QoApi', { kwsProcessingService: { prepareRipSourceZip, updateUploadGcodeStatus } });
});

/**
 * Both WAIT_PRINT and TRANSFERRING count as ready, as neither print has begun. A status without an
 * entry here would give a print an undefined phase, so a new one has to be added.
 */
const phases: Record<string, PrintPhase> = {
  ...{ WAIT_PRINT: 'ready', TRANSFERRING: 'ready', PRINTING: 'running', PAUSED: 'paused' },
};

const uv: PrinterLine<UvPrinterExt> = {
  phases,
  startsByItself: true,
  isMoving: ({ ways }) => ['motion', 'scan'].includes(ways.phase!()),
  list: 'GET /project/task/list',
  tasksOf: ({ print_tasks }) => print_tasks,
  start: ['POST /project/device/control', { params: { action: 'RESUME' } }],
  pause: ['POST /project/device/control', { params: { action: 'PAUSE' } }],
  cancel: (id) => ['POST /project/task/cancel', { data: { id } }],
  createElsewhere() {
    // The switch goes off first, so that turning it on is a change each time, even if it is still
    // on from the print before.
    for (const otherPhonePrints of [false, true]) machine.setSwitches({ otherPhonePrints } as object);
  },
  async print(ext) {
    // The checks of real prints are left out here.
    assertInLan(ext);
    const { code, msg, taskId } = await ext.processManager.startTask();
    // A refusal comes as an answer, not as an error, so it is thrown here for the tap to end as
    // failed. A code of 0 without a task id counts as a failure, too.
    if (code !== 0 || !taskId) throw new Error(msg);
    return taskId;
  },
  async clean(ext) {
    const result = await ext.cleanPrintHead({ action: CleanKind.STANDARD, head: 1 });
    if (!result.success) throw new Error(result.reason);
  },
  // Keeps the order of the app's queue, because the scene compares this list as text with the own
  // prints in the printer's queue.
  listed: ({ taskQueue, processManager }) =>
    taskQueue.deviceProTasks
      .filter(({ id }) => processManager.isOwnTask(id))
      .map(({ id, status }) => ({ id, phase: phases[String(status)]! })),
  troubles: { cyanMissing: false, frontDoorOpen: false },
};

const table: StepTable<PrinterScene<UvPrinterExt>> = {
  rows: {
    ...printerRows,
    'open door': { weight: 2, run: (scene) => scene.turn({ frontDoorOpen: true }) },
    'cartridge out': { weight: 2, run: (scene) => scene.turn({ cyanMissing: true }) },
    'cartridge in': { weight: 3, run: (scene) => scene.turn({ cyanMissing: false }) },
    'close door': { weight: 3, run: (scene) => scene.turn({ frontDoorOpen: false }) },
  },
  openings: ['print', 'print, pause', 'print, print', 'others print, print', 'print, print ends, print'],
};

/** Makes the printer measure what lies on its plate before each print. */
function measureFirst(ext: UvPrinterExt): void {
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: 1 };
  const startPrintingCheck = async () => {
    // Any answer but true ends the check before a task is created, so the printer gets no print
    // without a measured height.
    if ((await measureBoard(ext)) !== true) throw { key: 'detectBigBoardHeight', message: 'no height' };
    return ext.taskQueue.createTask('RIP_DEVICE');
  };
  Object.assign(ext, { startPrintingCheck });
}

/** Prints on a roll, where prints can wait for each other. */
function queueOnRoll(ext: UvPrinterExt): void {
  ext.currentModeData = { mode: 'ROLL_MATERIAL' };
  // Creating the task is handed over as a callback, so it is up to the check whether the print
  // gets that far.
  const startPrintingCheck = () => prePrintingCheck(ext, () => ext.taskQueue.createTask('RIP_DEVICE'));
  Object.assign(ext, { startPrintingCheck });
}

const MEASURING = 'PV220 with a plate';
const QUEUEING = 'PV220 with a roll';

testWalks({
  machines: ['PV220', MEASURING, QUEUEING],
  usual: 'PV220',
  table,
  async run(name, steps) {
    // The task store and the global database both start empty, so that no walk finds tasks of the
    // one before.
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
    vi.stubGlobal('indexedDB', new IDBFactory());
    // Runs again for each app that the scene creates, so an app opened later in the walk gets the
    // same job and setup, along with what the last one has stored. The plain PV220 matches neither
    // name and keeps its own check.
    const scene = new PrinterScene(machine, uv, (kept) => {
      const ext = createApp(kept);
      giveJob(ext);
      if (name === MEASURING) measureFirst(ext);
      if (name === QUEUEING) queueOnRoll(ext);
      return ext;
    });
    return walk(scene, table, steps);
  },
});

import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, vi } from 'vitest';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { UvPrinterExt } from '@/exts/PV220/device/uv-printer-ext';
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

const phases: Record<string, PrintPhase> = {
  ...{ WAIT_PRINT: 'ready', TRANSFERRING: 'ready', PRINTING: 'running', PAUSED: 'paused' },
};

const uv: PrinterLine<UvPrinterExt> = {
  phases,
  startsByItself: true,
  list: 'GET /project/task/list',
  tasksOf: ({ print_tasks }) => print_tasks,
  start: ['POST /project/device/control', { params: { action: 'RESUME' } }],
  pause: ['POST /project/device/control', { params: { action: 'PAUSE' } }],
  cancel: (id) => ['POST /project/task/cancel', { data: { id } }],
  createElsewhere(_, { setSwitches }) {
    setSwitches.call(machine, { otherPhonePrints: false } as object);
    setSwitches.call(machine, { otherPhonePrints: true } as object);
  },
  async print(ext) {
    const { code, msg, taskId } = await ext.processManager.startTask();
    if (code !== 0 || !taskId) throw new Error(msg);
    return taskId;
  },
  async clean(ext) {
    const { success, reason } = await ext.cleanPrintHead({ action: 'normal', head: 1 } as never);
    if (!success) throw new Error(reason);
  },
  listed: ({ taskQueue, processManager }) =>
    taskQueue.deviceProTasks
      .filter(({ id }) => processManager.isOwnTask(id))
      .map(({ id, status }) => ({ id, phase: phases[String(status)]! })),
  troubles: { cyanMissing: false, frontDoorOpen: false },
};

const table: StepTable<PrinterScene<UvPrinterExt>> = {
  rows: {
    ...(printerRows as unknown as StepTable<PrinterScene<UvPrinterExt>>['rows']),
    'open door': { weight: 2, run: (scene) => scene.turn({ frontDoorOpen: true }) },
    'close door': { weight: 3, run: (scene) => scene.turn({ frontDoorOpen: false }) },
  },
  openings: ['print', 'print, pause', 'print, print', 'others print, print', 'print, print ends, print'],
};

testWalks({
  machines: ['PV220'],
  usual: 'PV220',
  table,
  async run(_, steps) {
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
    vi.stubGlobal('indexedDB', new IDBFactory());
    const kept = new Map<string, unknown>();
    const scene = new PrinterScene(machine, uv, () => {
      const ext = createApp(kept);
      giveJob(ext);
      return ext;
    });
    return walk(scene, table, steps);
  },
});

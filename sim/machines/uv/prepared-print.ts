import { IDBFactory } from 'fake-indexeddb';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, vi } from 'vitest';
import type { UvPrinterExt } from '@/exts/PV220/device/uv-printer-ext';
import { after, type startTestPrinter } from './test-printer';

interface Task {
  id: string;
  status: string;
}

const ARCHIVE = '/input.zip';

/** Gives the extension a print that has been made and checked. */
export function giveJob(ext: UvPrinterExt): void {
  const job = zipSync({ 'prn_param.json': strToU8('{}') });
  Object.assign(ext.fileHelper, {
    read2JSON: async () => ({ public: { optionalIccFileName: 'roll.icm' } }),
    read2Blob: async () => new Blob([job]),
    readdirSync: async () => [],
    copy: async () => true,
    removeSync: async () => true,
    emptyDirSync: async () => true,
  });
  ext.updateReactiveData('printInfo', { estimateTime: 600 });
  // Only in this mode can a print wait after another one.
  ext.currentModeData.mode ??= 'ROLL_MATERIAL';
  Object.assign(ext, { startPrintingCheck: () => ext.taskQueue.createTask('RIP_DEVICE') });
}

/** For tests of prints: phones for which a job is prepared and checked, and the printer's queue, which each test leaves empty. */
export function preparePrints({ machine, connect }: Awaited<ReturnType<typeof startTestPrinter>>) {
  const calls = machine.ways.calls!.new!;
  const tasks = async () => {
    const list = await calls['GET /project/task/list']!(machine, {} as never);
    // The printer's own list changes with each cancel.
    return [...(list as { print_tasks: Task[] }).print_tasks];
  };
  beforeEach(() => {
    vi.stubGlobal('indexedDB', new IDBFactory());
    const prepareRipSourceZip = async () => ({ zipPath: ARCHIVE });
    const updateUploadGcodeStatus = async () => undefined;
    vi.stubGlobal('QoApi', { kwsProcessingService: { prepareRipSourceZip, updateUploadGcodeStatus } });
  });
  async function emptyQueue() {
    for (const { id } of await tasks()) {
      await calls['POST /project/task/cancel']!(machine, { data: { id }, params: {} } as never);
    }
  }
  afterEach(emptyQueue);

  async function connectPrepared() {
    const { ext, pullCable, join, next, stored } = await connect();
    giveJob(ext);
    const reconnect = async () => {
      pullCable();
      await after(3000);
      await join();
    };
    return {
      ext,
      pullCable,
      join,
      next,
      stored,
      reconnect,
      state: () => ext.processManager.getProcessingState(),
    };
  }

  const states = async () => (await tasks()).map(({ status }) => status);
  return { connectPrepared, states, emptyQueue };
}

import { zipSync } from 'fflate';
import { sleep } from '@/common/timing';
import type { Ext } from '@/exts/PV220';
import type { StartAck } from '@/exts/PV220/calibration/resumable-calibration';
import { prePrintingCheck } from '@/exts/PV220/checks/pre-printing-check';
import { HEAT_STOP_TARGET } from '@/exts/PV220/model/limits';
import { nozzleAssetFolder } from '@/exts/PV220/model/nozzle-assets';
import { giveJob, preparePrints } from '@/sim/machines/uv/prepared-print';
import { startTestPrinter } from '@/sim/machines/uv/test-printer';
import type { Work } from './line';
import { testStops } from './test-stops';

export type UvWork = Work<Ext>;
export type UvStops = UvWork['stops'];

const pattern = zipSync({});
/** What the printer does with its heads after it has answered each of these orders. */
const headOrders: Record<string, (data: { target_temp1?: number }) => string | undefined> = {
  'thermal/start': ({ target_temp1 = 0 }) => (target_temp1 > HEAT_STOP_TARGET ? 'warms' : undefined),
  'print-head/cooling/start': () => 'cools',
  'print-head/cooling/stop': () => undefined,
};

/** Waits for a condition, on the machine's clock. */
export async function until(isSo: () => boolean): Promise<void> {
  for (let left = 100; !isSo(); left--) {
    if (!left) throw new Error(`never: ${isSo}`);
    await sleep(100);
  }
}

/** Fails if the answer reports a failure, as that of some stops does. */
export async function assertDone(
  answer: Promise<{ success?: boolean; ok?: boolean; reason?: string }>,
): Promise<void> {
  const { success, ok, reason } = await answer;
  if (!(success ?? ok)) throw new Error(reason ?? 'refused');
}

export const leave = (ext: Ext) => ext.endFrameAndRuns();
/** The stops for everything that moves. */
export const head: UvStops = { 'stop the head': (ext) => assertDone(ext.deviceCtrlStopMove()), leave };

/** For runs whose start is answered at once: waits until they have ended. */
export const toItsEnd = (start: (ext: Ext) => Promise<StartAck>) => async (ext: Ext) => {
  await start(ext);
  while (ext.runs.isUnderWay()) await sleep(200);
};

/** Tests the stops of some works of the UV printer, which is prepared for all of them. */
export async function testUvStops(
  name: string,
  describe: (printer: Awaited<ReturnType<typeof startTestPrinter>>) => Record<string, UvWork>,
): Promise<void> {
  // A cleaning that has begun can't be stopped, and is over soon; a print lasts.
  const printer = await startTestPrinter({ job: 20_000, headMove: 2000 });
  const { machine, turn } = printer;
  const { emptyQueue } = preparePrints(printer);
  const calls = machine.ways.calls!.new!;
  let withHeads: string | undefined;
  for (const [name, read] of Object.entries(headOrders)) {
    const path = `POST /project/device/${name}`;
    const { [path]: carryOut } = calls;
    calls[path] = (...request) => {
      withHeads = read(request[1].data);
      return carryOut!(...request);
    };
  }

  testStops<Ext>(name, {
    async connect(pass) {
      withHeads = undefined;
      const switches = { plate: 1, frontDoorOpen: true, rearDoorOpen: true, headTemp: 32 };
      const { ext, close } = await printer.connect(switches, undefined, pass);
      await until(() => ext.deviceInfo.currentDeviceMode === 'Idle');
      giveJob(ext);
      const { read2Buffer } = ext.fileHelper;
      const isPattern = (path: string) => path.includes(nozzleAssetFolder(ext));
      Object.assign(ext.fileHelper, {
        read2Buffer: (path: string) => (isPattern(path) ? pattern.buffer : read2Buffer(path)),
      });
      ext.currentModeData = { mode: 'UV_PRINT', meshSize: 1 };
      const startPrintingCheck = (type: string) =>
        prePrintingCheck(ext, () => ext.taskQueue.createTask(type));
      Object.assign(ext, { startPrintingCheck });
      return {
        ext,
        machine,
        async close() {
          await close();
          await emptyQueue();
          await calls['POST /project/calibration/cancel']!(machine, {} as never);
          await calls['POST /project/device/print-head/cooling/stop']!(machine, { data: {} } as never);
          // The next connection sets the heads' temperature again, which only has an effect if it changes.
          turn({ headTemp: 0 });
          await until(() => machine.ways.phase!() === 'idle');
        },
      };
    },
    works: describe(printer),
    activityOf(_, stop) {
      if (withHeads) return `it ${withHeads} its heads`;
      const phase = machine.ways.phase!();
      return ['idle', 'sleep'].includes(phase) || (stop === 'pause' && phase === 'workpause')
        ? undefined
        : `it is at "${phase}"`;
    },
  });
}

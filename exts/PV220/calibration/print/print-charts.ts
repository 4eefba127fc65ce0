/*
 * Supplies the ordered steps that print the charts for matching two heads: home the axes, clean,
 * measure the height, print. `printSteps` only builds the list; nothing moves until a runner calls
 * each `run` with its abort signal. A step reports trouble by throwing a `PrintCaliError`, whose
 * code tells which part of the work has failed.
 */
import type { CleanOrder } from '../../care/guided-printer';
import { CleanKind, HeadSelector } from '../../model/hardware';
import { printZAxisLiftHeight, scanZAxisLiftHeight } from '../../motion/lift-height';
import { failAs } from '../failures';
import { type HomingPrinter, homeAllAxes } from '../head-moves';
import { printCalibrationImage } from '../print-calibration-image';
import type { CalibrationStep } from '../run-steps';
import { PrintCaliError, PrintCaliErrorCode, printFailure } from './print-errors';

export type PrintCaliPrinter = HomingPrinter & {
  cleanPrintHead(order: CleanOrder): Promise<{ success: boolean; reason?: string }>;
};

export type PrintPhase = 'homing' | 'cleaning' | 'measuring' | 'printing';

/** One chart for each direction in which the second head may be off. */
const charts = ['dual-head-x-axis', 'dual-head-y-axis'] as const;

async function clean(ext: PrintCaliPrinter, signal: AbortSignal): Promise<void> {
  const order = { action: CleanKind.STANDARD, head: HeadSelector.ALL, internal: true, signal };
  const { success, reason } = await ext.cleanPrintHead(order);
  if (success) return;
  // A reason given by the cleaning becomes the error code itself. The general code stands in when
  // the reason is missing or empty.
  throw new PrintCaliError(reason || PrintCaliErrorCode.HEAD_CLEAN_FAILED, `clean failed: ${reason}`);
}

async function printCharts(ext: PrintCaliPrinter, signal: AbortSignal): Promise<void> {
  const tooLow = printFailure(PrintCaliErrorCode.Z_COMPENSATION_FAILED);
  // `printCalibrationImage` expects the head at its height already, so this move has to come
  // before the first chart.
  await failAs(tooLow, () => printZAxisLiftHeight(ext, { signal }));
  const failureOf = printFailure(PrintCaliErrorCode.PRINT_FAILED);
  // One chart after the other, and a failure with the first keeps the second from being started.
  for (const chart of charts) await printCalibrationImage(ext, chart, { signal, failureOf });
}

/** Both heads print scales, on which the user reads by how much one is off. */
export const printSteps = (ext: PrintCaliPrinter): CalibrationStep<PrintPhase>[] => [
  {
    name: 'homing',
    isHoming: true,
    run: (signal) =>
      homeAllAxes(ext, signal, (reason) => {
        return new PrintCaliError(PrintCaliErrorCode.AXIS_RESET_FAILED, `homeAllAxes: ${reason}`);
      }),
  },
  { name: 'cleaning', run: (signal) => clean(ext, signal) },
  {
    name: 'measuring',
    async run(signal) {
      const { z_coord } = await scanZAxisLiftHeight(ext, { signal });
      // Refuses NaN, infinities and a missing value, while a height of 0 passes. The height isn't
      // handed on from here.
      if (!Number.isFinite(z_coord))
        throw new PrintCaliError(PrintCaliErrorCode.Z_HEIGHT_FAILED, 'z-measure');
    },
  },
  { name: 'printing', run: (signal) => printCharts(ext, signal) },
];

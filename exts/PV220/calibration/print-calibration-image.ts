import { drawChart } from '../charts/charts';
import { isGratingless } from '../model/nozzle-assets';
import type { UvPrinter } from '../uv-printer';
import { uploadPrxFileAndStartPrint } from './calibration-print';
import { type CalibrationFailure, failAs } from './failures';

export interface ChartPrint {
  signal: AbortSignal;
  /** How many times the chart is printed on top of itself. */
  printNum?: number;
  failureOf(detail: string): CalibrationFailure;
}

/** The head must already be at its height above the plate. */
export async function printCalibrationImage(
  ext: UvPrinter,
  chart: string,
  { signal, printNum, failureOf }: ChartPrint,
): Promise<void> {
  const print = await failAs(failureOf, async () => drawChart(chart, { isGratingless: isGratingless(ext) }));
  const result = await uploadPrxFileAndStartPrint(ext, print, { signal, printNum });
  signal.throwIfAborted();
  if (!result.success) throw failureOf(`${chart}: ${result.code} ${result.detail}`);
}

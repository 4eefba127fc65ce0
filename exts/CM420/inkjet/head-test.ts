import { sleep } from '@/common/timing';
import { whileMeasuring } from '../calibration/measuring';
import { runPrinterTestPreChecks } from '../checks';
import type { Cm420Ext } from '../device/cm420-ext';
import type { Measurement } from '../device/motion';
import type { InkLowItem } from './printer-info';

/** The middle of the bed, in mm. */
const PLACE = { x: 203, y: 154 };
const PAUSE_MS = 500;

interface HeadTestResult extends Measurement {
  /** Ink is low, and the user has to agree first: then the test is called again with `acknowledgeInkLow`. */
  inkLowConfirm?: { items: InkLowItem[] };
}

/** Lowers the head to the material and lets it spray. The user can cancel it from the first check on. */
export async function testInkjetHead(
  ext: Cm420Ext,
  options: { acknowledgeInkLow?: boolean } = {},
): Promise<HeadTestResult> {
  const assertWanted = ext.operation.watchChecks();
  const items = await ext.runs.aheadOfMove(() => runPrinterTestPreChecks(ext, options));
  if (items.length) return { code: 0, distance: 0, inkLowConfirm: { items } };
  return ext.operation.run((signal) => spray(ext, signal), assertWanted);
}

function spray(ext: Cm420Ext, signal: AbortSignal): Promise<Measurement> {
  return whileMeasuring(ext, async () => {
    signal.throwIfAborted();
    await ext.motion.gotoPosition({ ...PLACE, z: 0 }, { signal });
    signal.throwIfAborted();
    const { code, distance } = await ext.motion.doMeasureDistance(signal);
    if (code !== 0) throw new Error(`[cm420] prePrintHeadTest 测距失败 code=${code}`);
    signal.throwIfAborted();
    await ext.motion.gotoPosition({ ...PLACE, z: distance }, { signal });
    await sleep(PAUSE_MS);
    signal.throwIfAborted();
    await ext.apis!.cleanPrinterHead!();
    await sleep(PAUSE_MS);
    return { code, distance };
  });
}

/*
 * Builds the scan settings of a mode by laying the numbers from the printer's entry over the given
 * defaults, field by field. If the request fails or there is no entry, the caller gets its own
 * defaults object back, not a copy.
 */
import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import type { CalibratedPrinter } from './calib-data-manager';
import { toNumber } from './common-calibration';

/** How the first calibration scans the plate. Lengths in mm. */
export interface ComScanConfig {
  scanPara: { dpi: number; length: number; speed: number };
  scanPosition: { x: number; y: number; z?: number };
  zAxisSpeed: number;
}

/**
 * Makes a missing part of the entry an empty one, so that merge keeps the defaults for it.
 */
const recordOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {});

/** Takes the printer's own numbers where there are any. */
function merge<T extends object>(defaults: T, own: PlainRecord): T {
  // Only names that the defaults have are taken over. With a default speed of 50, "60" gives 60,
  // while "fast" or no value keeps 50.
  const entries = Object.entries(defaults).map(([name, known]) => [name, toNumber(own[name]) ?? known]);
  return Object.fromEntries(entries) as T;
}

export async function resolveComScanConfig(
  ext: CalibratedPrinter,
  mode: string,
  defaults: ComScanConfig,
): Promise<ComScanConfig> {
  const entry = await ext.calibDataManager.getComScanConfig(mode).catch((error) => {
    const text = '[pv220][init-calibration] resolveComScanConfig failed, fallback defaults';
    ext.logWarn(text, mode, failureText(error));
    return null;
  });
  if (!isRecord(entry)) {
    ext.logInfo('[pv220][init-calibration] scan config source: built-in defaults', mode, defaults);
    return defaults;
  }
  const movePos = recordOf(entry.movePos);
  // The defaults may lack z, and merge would then ignore the printer's z. That is why z is listed
  // below as undefined first.
  const { scanPara, scanPosition, zAxisSpeed } = defaults;
  const config: ComScanConfig = {
    scanPara: merge(scanPara, recordOf(entry.scanPara)),
    scanPosition: merge({ z: undefined, ...scanPosition }, recordOf(movePos.scanPosition)),
    ...merge({ zAxisSpeed }, movePos),
  };
  if (config.scanPosition.z === undefined) delete config.scanPosition.z;
  ext.logInfo('[pv220][init-calibration] scan config source: device comCalibData', mode, config);
  return config;
}

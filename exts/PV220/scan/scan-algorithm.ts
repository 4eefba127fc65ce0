import { failureText } from '@/common/failure-text';
import { withTimeout } from '@/common/timing';
import { printKitOf } from '../../printer-core/phone';
import { isGratingless } from '../model/nozzle-assets';
import { CIS_PIXEL_SCALE, CIS_SUCCESS } from '../model/open-constants';
import type { UvPrinter } from '../uv-printer';
import { CIS_PARAMETER_FILE } from './config-manager';
import { MessageKeyError } from './message-key-error';

/** What the kit has found. Each mode has its own fields. */
export type AlgorithmPayload = { resultCode?: number; [field: string]: unknown };

interface KitAnswer {
  code?: number;
  message?: string;
  data?: { result?: string };
}

export const SCAN_TAG = '[pv220][cis-scan][CisScanManager]';
const FAILED_KEY = 'device.pv220.get_final_scan_image_failed';
/** How long the native screens wait for the picture of a plate. After that, a lost answer must not keep the printer busy. */
const READING_MS = 600_000;

const scanFailure = (text: string): Error =>
  new MessageKeyError(`${SCAN_TAG} algo ${text}`, { key: FAILED_KEY });

/** Has the phone's kit evaluate the pictures in the folder for scans, as the parameter file there says. */
export async function runScanAlgorithm(
  ext: UvPrinter,
  failureOf: (text: string) => Error = scanFailure,
): Promise<AlgorithmPayload> {
  const work = { dir: `${ext.cisScanResPath.replace(/\/$/, '')}/`, cisParaConfig: CIS_PARAMETER_FILE };
  ext.logInfo(`${SCAN_TAG} algo params`, work);
  const read = () => printKitOf(ext).dtfCisGetResultSync?.(work);
  const answer = (await withTimeout(read, READING_MS, failureOf('no answer'))) as KitAnswer | undefined;
  ext.logInfo(`${SCAN_TAG} algo result`, answer);
  const { code, message = '', data } = answer ?? {};
  if (code !== CIS_SUCCESS) throw failureOf(`code=${code} message=${message}`);
  const payload = readPayload(ext, data?.result);
  if (payload?.resultCode !== CIS_SUCCESS) {
    throw failureOf(`resultCode=${payload?.resultCode} payload=${JSON.stringify(payload)}`);
  }
  ext.logInfo(`${SCAN_TAG} algo payload parsed`, payload);
  return payload;
}

function readPayload(ext: UvPrinter, rawResult?: string): AlgorithmPayload | undefined {
  if (!rawResult) return undefined;
  try {
    return JSON.parse(rawResult) ?? undefined;
  } catch (error) {
    ext.logError(`${SCAN_TAG} algo result JSON.parse failed`, { rawResult, err: failureText(error) });
    return undefined;
  }
}

/** What the kit has to know about how the printer finds its places. */
export const rasterParameters = (ext: UvPrinter) => ({
  rasterMode: !isGratingless(ext),
  pixelScale: CIS_PIXEL_SCALE,
});

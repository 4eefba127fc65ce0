/*
 * Holds what levelling and the print plane search have in common: the check for the small plate,
 * and one scan of it with the settings for that phase. The caller passes its own error codes and
 * tag, so a failure here reads as one of its phase.
 */
import { getCurrentPallet } from '../../checks/plates';
import { DeviceResultCode, PalletKind } from '../../model/hardware';
import type { ComScanConfig } from '../../scan/com-scan-config';
import { InitCaliError, type InitCaliErrorCode } from './init-errors';
import type { InitPrinter } from './init-printer';

/** What names a phase that scans the small plate, in the log and in its failures. */
export interface PlatePhase {
  /** For log and failures. */
  tag: string;
  scanFailed: InitCaliErrorCode;
}

export async function assertSmallPlate(ext: InitPrinter, tag: string, code: InitCaliErrorCode) {
  if ((await getCurrentPallet(ext)) === PalletKind.SMALL) return;
  throw new InitCaliError(code, `${tag} small board not detected`);
}

export async function scanPlate(
  ext: InitPrinter,
  signal: AbortSignal,
  scan: { config: ComScanConfig; iteration: number; skipXAxisReset?: boolean } & PlatePhase,
): Promise<void> {
  const { config, iteration, skipXAxisReset, tag, scanFailed } = scan;
  const { dpi, length: x, speed } = config.scanPara;
  const { sta } = await ext.deviceControl.scanXPlane(
    { dpi, x, speed },
    { skipLiftHeightCheck: true, skipAvailabilityCheck: true, skipXAxisReset, signal },
  );
  // Checked ahead of the result, as a cancelled scan may also answer without success and would
  // then look like a fault.
  signal.throwIfAborted();
  if (sta === DeviceResultCode.SUCCESS) return;
  throw new InitCaliError(scanFailed, `${tag} scan failed at iteration ${iteration}`);
}

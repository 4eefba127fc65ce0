/*
 * Runs a nozzle inspection from its checks to the last printed pattern. inspectNozzles first lets
 * checkAll refuse, then enters calibration mode, unless the caller already holds a session, and
 * has printPatterns position the head and send the files one by one. One abort signal goes through
 * all the steps. Refusals carry the text for the user, while cancellations are passed on unchanged
 * so that callers can tell them apart.
 */
import { pause } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { withCalibrationMode } from '../calibration/calibration-mode';
import { uploadPrxFileAndStartPrint } from '../calibration/calibration-print';
import { headsOf } from '../care/guide-heads';
import { wakeForMove } from '../checks/sleeping';
import { isLidOpen } from '../checks/supplies';
import { HeadSelector } from '../model/hardware';
import { nozzleAssetFolder, nozzleAssetZipName } from '../model/nozzle-assets';
import { PATTERN_PAUSE_MS } from '../model/open-constants';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { isCancellation } from '../motion/cancellation';
import { clearLiftHeightData, printZAxisLiftHeight, scanZAxisLiftHeight } from '../motion/lift-height';
import { checkBusy, checkHead, checkPlate, supplyChecks } from './inspection-checks';
import { CLOSE_LID, heightRefusal, InspectionRefusal } from './inspection-refusal';
import { readNozzleFile } from './nozzle-files';
import type { InspectedPrinter, NozzleInspectionOptions } from './nozzle-inspection';

const TAG = '[pv220][nozzle]';

/** Checks that move the head come last. */
async function checkAll(
  ext: InspectedPrinter,
  options: NozzleInspectionOptions,
  signal: AbortSignal,
): Promise<void> {
  if (await isLidOpen(ext)) throw new InspectionRefusal(CLOSE_LID);
  signal.throwIfAborted();
  const sleeping = await wakeForMove(ext, { shouldAbort: () => signal.aborted });
  // Tested before the result is used, so that a wake given up because of a cancellation isn't
  // reported as a sleeping device.
  signal.throwIfAborted();
  if (sleeping) raiseCommonError(CommonError.DEVICE_SLEEPING);
  const { externalCalibrationSession: isPrepared } = options;
  // A prepared session runs just checkHead and checkPlate. Otherwise there are eight checks: busy,
  // head, five for supplies, and the plate.
  const checks = [
    ...(isPrepared ? [] : [checkBusy]),
    checkHead,
    ...(isPrepared ? [] : supplyChecks),
    checkPlate,
  ];
  // One after another, so the first refusal ends the run and the later checks, with their moves,
  // don't start.
  for (const check of checks) {
    await check(ext, options);
    signal.throwIfAborted();
  }
}

const patternsOf = ({ deviceInfo }: InspectedPrinter, { head, plate }: NozzleInspectionOptions): string[] => {
  const { sku } = deviceInfo;
  // For all heads there is one file per head that the sku has; a single chosen head gives one
  // file.
  const heads = head === HeadSelector.ALL ? headsOf(sku) : [head];
  return heads.map((each) => nozzleAssetZipName(sku, each, plate));
};

/** Brings the head to where it can print on what lies on the plate. */
async function approach(
  ext: InspectedPrinter,
  { skipHeightMeasure }: NozzleInspectionOptions,
  signal: AbortSignal,
): Promise<void> {
  try {
    // Skipping the measurement leaves out both moves and the scan, but the lift to the print
    // height below still happens. Each move is awaited, so y starts only after the z move is done.
    if (!skipHeightMeasure) {
      await absoluteMoveAndWait(ext, { z: 0 }, signal);
      await absoluteMoveAndWait(ext, { y: 0, f: 6000 }, signal);
      await scanZAxisLiftHeight(ext, { signal });
    }
    await printZAxisLiftHeight(ext, { signal });
  } catch (error) {
    // heightRefusal would turn a cancellation into a general failure, as it isn't a ScanError.
    if (isCancellation(error)) throw error;
    ext.logError(`${TAG} pre-print motion/measure failed`, error);
    throw heightRefusal(error);
  }
}

async function printPatterns(
  ext: InspectedPrinter,
  options: NozzleInspectionOptions,
  signal: AbortSignal,
): Promise<void> {
  await approach(ext, options, signal);
  const { head, plate, printNum, overrideFiles = [], skipFinalZReset } = options;
  // An empty list of overrides counts as none, so the patterns for the chosen heads and plate are
  // used.
  const files = overrideFiles.length ? overrideFiles : patternsOf(ext, options);
  ext.logInfo(`${TAG} print files resolved`, files.length, files);
  for (const [at, file] of files.entries()) {
    const isLast = at === files.length - 1;
    // The pause falls between files only: three files have two pauses. It doesn't know the signal,
    // so a cancellation during it is noticed on the next line.
    if (at) await pause(PATTERN_PAUSE_MS);
    signal.throwIfAborted();
    ext.logInfo(`${TAG} print file`, { index: at + 1, total: files.length, file, isLast });
    const pattern = await readNozzleFile(ext, file).catch((error) => {
      ext.logError(`${TAG} print loop failed`, error);
      throw new InspectionRefusal();
    });
    // With two files this is false, then true; with skipFinalZReset it is false for both.
    const isZAxisZero = isLast && !skipFinalZReset;
    const result = await uploadPrxFileAndStartPrint(ext, pattern, { printNum, signal, isZAxisZero });
    // The first file that fails ends the loop, so the remaining patterns aren't printed.
    if (result.success) continue;
    ext.logError(`${TAG} uploadPrxFileAndStartPrint failed`, file, result);
    throw new InspectionRefusal();
  }
  ext.logInfo(`${TAG} executeNozzleInspection done`, { head, plate, printed: files.length });
}

/** Fails with the reason why there is no complete pattern. */
export async function inspectNozzles(
  ext: InspectedPrinter,
  options: NozzleInspectionOptions,
  signal: AbortSignal,
): Promise<void> {
  await checkAll(ext, options, signal);
  const { head, plate, printNum, externalCalibrationSession } = options;
  const { sku } = ext.deviceInfo;
  const folder = nozzleAssetFolder(ext);
  ext.logInfo(`${TAG} executeNozzleInspection start`, { head, plate, sku, printNum, folder });
  // Tells a failure to enter the mode from one while printing. Once printing has begun, the error
  // is passed on as it is, so a height refusal keeps its own text instead of the general one.
  let isBegun = false;
  const print = () => {
    isBegun = true;
    return printPatterns(ext, options, signal);
  };
  // The caller's session keeps its mode and its measured height, because the cleanup below is not
  // reached.
  if (externalCalibrationSession) return print();
  try {
    await withCalibrationMode(ext, signal, print);
  } catch (error) {
    if (isBegun || isCancellation(error)) throw error;
    ext.logError(`${TAG} enterCalibrationMode failed`, error);
    throw new InspectionRefusal();
  } finally {
    // The height was measured at a single place of an empty plate, so it doesn't count for prints.
    clearLiftHeightData(ext);
  }
}

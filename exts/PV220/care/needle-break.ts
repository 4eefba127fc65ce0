import { sleep } from '@/common/timing';
import { withCalibrationMode } from '../calibration/calibration-mode';
import type { Check } from '../calibration/checks';
import { CalibrationFailure } from '../calibration/failures';
import { untilHome } from '../calibration/head-moves';
import { needleBreakChart } from '../charts/charts';
import { areDoorsOpen, readPeripherals } from '../checks/peripherals';
import { findWasteFault, getInkNotInPlaceMessage, isLidOpen, readMaintenanceTanks } from '../checks/supplies';
import { CLOSE_LID } from '../inspection/inspection-refusal';
import { CleanKind, PalletKind, UvSku } from '../model/hardware';
import { Z_ZERO } from '../model/limits';
import { absoluteMoveAndWait, setInkStackHeadCover } from '../motion/absolute-move';
import { DeviceOperationCancelledError, unlessAborted } from '../motion/cancellation';
import { type GuideHead, numberOf, selectorOf } from './guide-heads';
import { cleanForGuide, type GuideTask } from './guided-printer';
import { moisturizingFault } from './moisturizing-liquid';

const Y_SPEED = 6000;
const AFTER_SEALING_MS = 1000;

/** The pattern is printed on the large plate, which reaches out of both doors. */
const hasLargePlate: Check = async (ext) => {
  const peripherals = await readPeripherals(ext);
  if (!peripherals) return 'device.pv220.device_peripheral_error';
  const { pallet } = peripherals;
  if (!pallet) return 'device.pv220.pallet_not_installed';
  if (pallet !== PalletKind.BIG) return 'device.pv220.guide.needle_break_install_small_plate';
  return areDoorsOpen(peripherals) ? undefined : 'device.pv220.please_open_doors_before_nozzle';
};

/** What is checked before the pattern is printed for these heads. */
export const needleBreakChecks = (heads: readonly GuideHead[]): readonly Check[] => [
  async (ext) => ((await isLidOpen(ext)) ? CLOSE_LID : undefined),
  findWasteFault,
  async (ext) => moisturizingFault((await readMaintenanceTanks(ext)).moisturizing, heads.map(numberOf)),
  (ext) => getInkNotInPlaceMessage(ext, { head: selectorOf(heads) }),
  hasLargePlate,
];

const chartOf = (head: GuideHead, sku: unknown, attempt: number): string => {
  const second = sku === UvSku.DOUBLE_UV_DTG ? 'dtg' : 'uv2';
  return needleBreakChart(head === 'head1' ? 'uv1' : second, attempt);
};

export interface NeedleBreakTask extends GuideTask<'cleaning' | 'printing'> {
  heads: readonly GuideHead[];
  /** Counts from 1. Each attempt has a place of its own on the plate. */
  attempt: number;
}

/** Fills the heads and prints the pattern in which a blocked nozzle leaves a gap. */
export async function printNeedleBreak(task: NeedleBreakTask): Promise<void> {
  const { ext, signal, onPhase, heads, attempt } = task;
  const head = selectorOf(heads);
  onPhase('cleaning');
  await withCalibrationMode(ext, signal, async () => {
    // The last pattern, or a scan that was stopped, may have left the plate up at the heads.
    await absoluteMoveAndWait(ext, { z: Z_ZERO }, signal);
    await absoluteMoveAndWait(ext, { y: 0, f: Y_SPEED }, signal);
    // The task may have been cancelled while the mechanics came to rest.
    signal.throwIfAborted();
    await setInkStackHeadCover(ext);
    await unlessAborted(sleep(AFTER_SEALING_MS), signal);
    await cleanForGuide(task, { action: CleanKind.INITIAL_INK, head, skipZReset: true });

    const overrideFiles = heads.map((each) => chartOf(each, ext.deviceInfo.sku, attempt));
    ext.logInfo('[pv220][ink-guide] needle-break print', { heads, head, position: attempt, overrideFiles });
    onPhase('printing');
    // The inspection measures the plate each time: the user may have left something there when he looked at the last
    // pattern.
    const { success, cancelled, reason } = await ext.services.nozzle.run({
      head,
      plate: 'big',
      overrideFiles,
      externalCalibrationSession: true,
      skipFinalZReset: true,
    });
    if (cancelled) throw new DeviceOperationCancelledError('needle-break');
    if (!success) throw new CalibrationFailure(reason || 'UNKNOWN', 'the pattern was not printed');
  });
  await untilHome(ext, signal);
}

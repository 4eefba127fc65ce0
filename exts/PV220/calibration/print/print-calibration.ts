import { StoredRecords } from '../../../printer-core/stored-records';
import { MAX_READING } from '../../model/calibration-constants';
import { HeadSelector, PalletKind, UvSku } from '../../model/hardware';
import { nextOnboardingStep } from '../../model/onboarding-steps';
import { isCancellation } from '../../motion/cancellation';
import { CancelledByPrinter } from '../calibration-mode';
import {
  type Check,
  hasOpenDoors,
  hasPlate,
  isAtRest,
  isConnected,
  isFree,
  isHeadAwake,
  isInLan,
  isLidClosed,
  refusalToStart,
} from '../checks';
import { parkHeadIfPossible, untilHome } from '../head-moves';
import type { StartAck } from '../resumable-calibration';
import { cancelRun, type RunOptions, runToEnd } from '../run-alone';
import { runSteps } from '../run-steps';
import {
  applyReadings,
  giveBackCalibration,
  PRINT_CALI_TAG,
  type Readings,
  type Tries,
} from './apply-readings';
import { type PrintCaliPrinter, printSteps } from './print-charts';
import { PrintCaliErrorCode, toPrintCode } from './print-errors';

type Operation = 'start' | 'apply';

const TRIES = 'tries';

const hasTwoUvHeads: Check = ({ deviceInfo }) =>
  deviceInfo.sku === UvSku.DOUBLE_UV ? undefined : 'METHOD_NOT_AVAILABLE';

/** Checks that need no answer from the printer come first. */
const checks: readonly Check[] = [
  isConnected,
  isInLan,
  isFree,
  hasTwoUvHeads,
  isLidClosed,
  hasOpenDoors,
  hasPlate('device.pv220.pallet_not_installed', PalletKind.BIG),
  isHeadAwake(HeadSelector.ALL),
];

const isReading = (value: number) => Number.isInteger(value) && Math.abs(value) <= MAX_READING;

/** Brings the prints of two heads together: they print charts, on which the user reads by how much one head is off. */
export class PrintCaliService {
  private readonly kept: StoredRecords<Tries & { id: string }>;

  constructor(private readonly ext: PrintCaliPrinter) {
    this.kept = new StoredRecords(ext, 'printCaliTries');
  }

  /**
   * Also the tries of a page that the phone has ended: the user still has the charts, and enters the same readings again.
   */
  private get tries(): Tries {
    const [known] = this.kept.all;
    const tries: Tries = { base: known?.base, sent: [...(known?.sent ?? [])], hasSent: Boolean(known) };
    tries.keep = () => this.kept.put({ id: TRIES, base: tries.base, sent: tries.sent });
    return tries;
  }

  getContext(): { sku?: UvSku; printCaliComplete: boolean; eligible: boolean } {
    const { deviceInfo } = this.ext;
    const { sku, printCaliComplete = false } = deviceInfo;
    const eligible = sku === UvSku.DOUBLE_UV && !nextOnboardingStep(deviceInfo);
    return { sku, printCaliComplete, eligible };
  }

  isRunning(): boolean {
    return this.ext.runs.isUnderWay(PRINT_CALI_TAG);
  }

  /** Answers why the charts can't be printed now. If they can, `begin` prints them. */
  async runGates(begin?: () => void): Promise<string | null> {
    const refusal = await refusalToStart(this.ext, PRINT_CALI_TAG, checks, begin);
    return refusal ? toPrintCode(refusal) : null;
  }

  async start(): Promise<StartAck> {
    const { ext } = this;
    const print = async (signal: AbortSignal) => {
      await this.endTries();
      await runSteps(ext, signal, printSteps(ext), (phase) => this.emitPhase(phase));
      await untilHome(ext, signal);
    };
    const code = await this.runGates(() => this.launch('start', print, { hasNoScans: true }));
    if (!code) return { accepted: true };
    ext.logInfo(PRINT_CALI_TAG, 'start gate rejected', code);
    return { accepted: false, code };
  }

  /**
   * The next charts are printed with the calibration that the printer has. An interrupted try may have cost the printer its
   * own, so it gets that back.
   */
  private async endTries(): Promise<void> {
    const [last] = this.kept.all;
    if (!last) return;
    if (last.base) {
      await giveBackCalibration(this.ext, last.base);
      this.kept.remove(TRIES);
      return;
    }
    // The printer had no calibration, and the phone's copy may be one of the tries.
    this.kept.put({ ...last, sent: [] });
  }

  /** The readings count steps of the charts' scales. */
  async apply(x: number, y: number): Promise<StartAck> {
    const { ext } = this;
    if (!isReading(x) || !isReading(y)) {
      return { accepted: false, code: PrintCaliErrorCode.VALUE_OUT_OF_RANGE };
    }
    const apply = (signal: AbortSignal) => this.applyAndPark(signal, { x, y });
    // The user may still have the chart in his hands.
    const begin = () => this.launch('apply', apply, { mayOpenLid: true });
    const refusal = await refusalToStart(ext, PRINT_CALI_TAG, [isConnected], begin);
    return refusal ? { accepted: false, code: toPrintCode(refusal) } : { accepted: true };
  }

  private async applyAndPark(signal: AbortSignal, readings: Readings): Promise<void> {
    const { ext } = this;
    await applyReadings(ext, signal, readings, this.tries);
    this.emitPhase('resetting');
    const failure = `${PRINT_CALI_TAG} post-apply head reset failed`;
    try {
      // Moves the head only if no other phone is using it.
      if (await isAtRest(ext)) await parkHeadIfPossible(ext, signal, failure);
    } catch (error) {
      // The printer already has the readings. A user who was told of a lost link would enter them again.
      if (isCancellation(error)) throw error;
      ext.logError(failure, error);
    }
    this.kept.remove(TRIES);
    ext.logInfo(PRINT_CALI_TAG, 'apply done', readings);
  }

  private launch(op: Operation, work: (signal: AbortSignal) => Promise<void>, options?: RunOptions): void {
    const { ext } = this;
    void runToEnd(ext, PRINT_CALI_TAG, work, { ...options, codeOf: () => PrintCaliErrorCode.UNKNOWN }).then(
      (end) => ext.emitExtMsg('ext:printCali:result', { op, ...end }),
    );
  }

  private emitPhase(phase: string): void {
    this.ext.emitExtMsg('ext:printCali:state', { phase });
  }

  cancel(): void {
    if (cancelRun(this.ext, PRINT_CALI_TAG)) this.ext.logInfo(PRINT_CALI_TAG, 'cancelled by user');
  }

  /** To be called when the printer has stopped by itself. */
  invalidate(): void {
    if (cancelRun(this.ext, PRINT_CALI_TAG, new CancelledByPrinter()))
      this.ext.logInfo(PRINT_CALI_TAG, 'invalidated');
  }
}

import { assertHandsMayReachIn, type Check, isFree, isInLan, refusalToStart } from '../calibration/checks';
import { moveHeadAside } from '../calibration/head-moves';
import type { StartAck } from '../calibration/resumable-calibration';
import { cancelRun, runToEnd } from '../calibration/run-alone';
import { wakeForRun } from '../calibration/run-steps';
import { requireSettings } from '../device/readings';
import { type GuideHead, guideHeadsOf } from './guide-heads';
import type { GuidedPrinter } from './guided-printer';
import { detectSupplies } from './ink-guide-detection';
import { InkGuideProgressStore, InkGuideStep } from './ink-guide-progress';
import { needleBreakChecks, printNeedleBreak } from './needle-break';
import { circulateWhiteInk } from './white-ink';

type Operation = 'whiteInkCycle' | 'needleBreak';
/** What the user has seen in the pattern, by head. */
export type NeedleBreakChoices = Partial<Record<GuideHead, 'ok' | 'bad'>>;

const TAG = '[pv220][ink-guide]';
const MOTION_FAILED = 'device.pv220.remove_print_head_failed';
const NEEDLE_BREAK_MAX_RETRIES = 2;

/** For failures that have no code. */
const failureKeys: Readonly<Record<Operation, string>> = {
  whiteInkCycle: 'device.pv220.guide.white_ink_cycle_failed',
  needleBreak: MOTION_FAILED,
};

const startChecks: readonly Check[] = [isInLan, isFree];

/** Leads the user from the unpacked printer to its first ink, together with the native screens. */
export class InkGuideService {
  readonly store: InkGuideProgressStore;
  private retryCount = 0;
  /** The heads of the present try. Empty before the first one, which is for all heads. */
  private currentHeads: GuideHead[] = [];

  constructor(private readonly ext: GuidedPrinter) {
    this.store = new InkGuideProgressStore(ext);
  }

  /** Fails when the printer doesn't tell its step, as it may have got its first ink long ago. */
  async restore(): Promise<InkGuideStep> {
    await requireSettings(this.ext, { anew: true, needed: 'guideStep' });
    const { step } = this.store;
    if (step !== InkGuideStep.Complete) await assertHandsMayReachIn(this.ext);
    return step;
  }
  advanceTo(step: InkGuideStep): Promise<void> {
    return this.store.advanceTo(step);
  }

  async runDetection() {
    const detection = await detectSupplies(this.ext);
    this.ext.logInfo(`${TAG} detection`, detection);
    return detection;
  }

  /** Ends when the head is out of the way of the user's hands. */
  async parkPrintHead(): Promise<{ success: boolean; reason?: string }> {
    const { ext } = this;
    const refusal = await refusalToStart(ext, TAG, [isFree]);
    if (refusal) return { success: false, reason: refusal };
    const end = await moveHeadAside(ext, TAG, MOTION_FAILED);
    return end.success ? end : { success: false, reason: end.code };
  }

  /** Messages tell how a started task goes on and ends. */
  private async start(
    op: Operation,
    checks: readonly Check[],
    work: (signal: AbortSignal, onPhase: (phase: string) => void) => Promise<void>,
  ): Promise<StartAck> {
    const { ext } = this;
    const onPhase = (phase: string) => ext.emitExtMsg('ext:inkGuide:state', { op, phase });
    const run = async (signal: AbortSignal) => {
      await wakeForRun(ext, signal);
      await work(signal, onPhase);
    };
    const begin = async () => {
      const end = await runToEnd(ext, TAG, run, { codeOf: () => failureKeys[op], hasNoScans: true });
      // At the next print, something else may lie on the plate.
      ext.height.forget();
      ext.emitExtMsg('ext:inkGuide:result', { op, ...end });
    };
    const code = await refusalToStart(ext, TAG, [...startChecks, ...checks], () => void begin());
    if (!code) return { accepted: true };
    ext.logInfo(`${TAG} ${op} refused`, code);
    return { accepted: false, code };
  }

  async startWhiteInkCycle(skip: boolean): Promise<StartAck> {
    const { ext, store } = this;
    if (skip) return this.skipWhiteInkCycle();
    return this.start('whiteInkCycle', [], async (signal, onPhase) => {
      await circulateWhiteInk({ ext, signal, onPhase });
      await store.advanceTo(InkGuideStep.ManualInk);
      ext.logInfo(`${TAG} white ink cycle done`);
    });
  }

  /** Also accepts when the printer can't be reached, as the guide goes on without it. */
  private async skipWhiteInkCycle(): Promise<StartAck> {
    const { ext, store } = this;
    const logFailure = (error: unknown) => ext.logError(`${TAG} white ink cycle skip`, error);
    // The lid is checked last, as it may be opened while `isFree` waits.
    if (!(await isFree(ext)) && !ext.deviceInfo.lid) {
      void ext.apis?.inkStackHeadCover({ data: { action: 'seal' } }).catch(logFailure);
    }
    await store.advanceTo(InkGuideStep.ManualInk).catch(logFailure);
    ext.logInfo(`${TAG} white ink cycle skipped`);
    return { accepted: true };
  }

  // The pattern that the user judges by eye. Another try is only for the heads in which he has found a fault.

  getRetryCount(): number {
    return this.retryCount;
  }

  getCurrentHeads(): GuideHead[] {
    return this.currentHeads.length ? [...this.currentHeads] : guideHeadsOf(this.ext.deviceInfo.sku);
  }

  startNeedleBreak(): Promise<StartAck> {
    const { ext, retryCount } = this;
    const heads = retryCount ? this.getCurrentHeads() : guideHeadsOf(ext.deviceInfo.sku);
    this.currentHeads = heads;
    return this.start('needleBreak', needleBreakChecks(heads), (signal, onPhase) =>
      printNeedleBreak({ ext, signal, onPhase, heads, attempt: retryCount + 1 }),
    );
  }

  async confirmNeedleBreak(choices: NeedleBreakChoices): Promise<'done' | 'retry' | 'exhausted'> {
    const bad = this.getCurrentHeads().filter((head) => choices[head] === 'bad');
    if (!bad.length) {
      await this.store.markComplete();
      this.resetNeedleBreak();
      return 'done';
    }
    if (this.retryCount >= NEEDLE_BREAK_MAX_RETRIES) return 'exhausted';
    this.retryCount++;
    this.currentHeads = bad;
    return 'retry';
  }

  resetNeedleBreak(): void {
    this.retryCount = 0;
    this.currentHeads = [];
  }

  /** To be called when the user leaves the guide, the link is lost, or the printer has stopped by itself. */
  invalidate(): void {
    const { ext } = this;
    cancelRun(ext, TAG);
    ext.services.nozzle.abortByFirmware();
    ext.height.forget();
    ext.logInfo(`${TAG} invalidated (token bumped)`);
  }
}

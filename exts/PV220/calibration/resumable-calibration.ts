import { watch } from 'vue';
import { motionSpeedLimits, Z_ZERO } from '../model/limits';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { type Check, DEVICE_BUSY, hasAlgorithm, isFree, isInLan, isPrinting, refusalToStart } from './checks';
import { CalibrationFailure } from './failures';
import { type HomingPrinter, homeAllAxes } from './head-moves';
import { cancelRun, isLanLost, runToEnd } from './run-alone';
import { areAxesMoved, type CalibrationStep, runSteps } from './run-steps';

/** Whether a calibration has begun. Its end is reported later. */
export interface StartAck {
  accepted: boolean;
  /** Why it hasn't begun. */
  code?: string;
}

export type CalibrationEnd<Name extends string> =
  { success: true } | { success: false; code: string; failedStep: Name };

/** What differs from one calibration to another. */
export interface CalibrationPlan<Name extends string> {
  /** For the log. */
  tag: string;
  /** In their order. */
  steps: readonly Name[];
  run(step: Name, signal: AbortSignal): Promise<unknown>;
  /**
   * What has to be ready in the printer. Also checked before a retry, as the user may have taken the plate out to clean it.
   */
  needs?: readonly Check[];
  /** Runs before the printer enters its calibration mode. */
  prepare?(): Promise<void>;
  /** Runs as the last step in that mode. */
  conclude?(signal: AbortSignal): Promise<void>;
  /** Runs after all steps, when the mode has ended. */
  finish?(): Promise<void>;
  /** The code of a failure to bring the axes home. */
  homingCode: string;
  /** The code of a failure that has none. */
  codeOf(error: unknown): string;
  onStep(name: Name): void;
  onEnd(end: CalibrationEnd<Name>): void;
}

const ALREADY_RUNNING = 'ALREADY_RUNNING';

/** A calibration of several steps that runs in the background. It can be resumed at any of them. */
export class ResumableCalibration<Name extends string> {
  /** Once the axes have been home, a retry needn't bring them home again. */
  private isHomed = false;

  constructor(
    private readonly ext: HomingPrinter,
    private readonly plan: CalibrationPlan<Name>,
  ) {
    // The printer may have been without power, and then doesn't know where its head is.
    watch(
      () => isLanLost(ext),
      () => {
        this.isHomed = false;
      },
      { flush: 'sync' },
    );
  }

  private readonly checks: readonly Check[] = [
    isInLan,
    (ext) => (isPrinting(ext) ? DEVICE_BUSY : undefined),
    () => (this.isRunning ? ALREADY_RUNNING : undefined),
    isFree,
    hasAlgorithm,
  ];

  get isRunning(): boolean {
    return this.ext.runs.isUnderWay(this.plan.tag);
  }

  /** Answers whether there was anything to cancel. */
  cancel(reason?: Error): boolean {
    return cancelRun(this.ext, this.plan.tag, reason);
  }

  /** Begins with the first step, or with one that has failed. The checks in `own` come first. */
  async launch(from?: Name, own: readonly Check[] = []): Promise<StartAck> {
    const { ext, plan } = this;
    const checks = [...own, ...this.checks, ...(plan.needs ?? [])];
    const code = await refusalToStart(ext, plan.tag, checks, () => void this.run({ from }).then(plan.onEnd));
    return code ? { accepted: false, code } : { accepted: true };
  }

  async run({ from, until }: { from?: Name; until?: Name }): Promise<CalibrationEnd<Name>> {
    const { ext, plan } = this;
    let current = from ?? plan.steps[0]!;
    const end = until ? plan.steps.indexOf(until) + 1 : undefined;
    const steps: CalibrationStep<Name>[] = plan.steps
      .slice(plan.steps.indexOf(current), end)
      .map((name) => ({ name, run: (signal) => plan.run(name, signal) }));
    const work = async (signal: AbortSignal) => {
      await plan.prepare?.();
      signal.throwIfAborted();
      const first = from && this.isHomed && !areAxesMoved(ext) ? this.lift : this.home;
      const last = until ? [] : [{ run: async (signal: AbortSignal) => plan.conclude?.(signal) }];
      await runSteps<Name>(ext, signal, [first, ...steps, ...last], (name) => {
        current = name;
        plan.onStep(name);
      });
      if (!until) await plan.finish?.();
    };
    const outcome = await runToEnd(ext, plan.tag, work, { codeOf: plan.codeOf });
    return outcome.success ? outcome : { ...outcome, failedStep: current };
  }

  private readonly home: CalibrationStep<Name> = {
    isHoming: true,
    run: async (signal) => {
      this.isHomed = false;
      await homeAllAxes(this.ext, signal, (reason) => {
        return new CalibrationFailure(this.plan.homingCode, `homeAllAxes: ${reason}`);
      });
      this.isHomed = true;
    },
  };

  /** The failed step may have left the plate at any height. */
  private readonly lift: CalibrationStep<Name> = {
    run: (signal) =>
      absoluteMoveAndWait(this.ext, { z: Z_ZERO, f: motionSpeedLimits.LIMIT_SPEED_1200 }, signal),
  };
}

import { watch } from 'vue';
import { failureText } from '@/common/failure-text';
import { readPeripherals } from '../gates/peripherals';
import { DeviceOperationCancelledError, isCancellation } from '../motion/cancellation';
import type { UvPrinter } from '../uv-printer';
import { CANCELLED, CalibrationFailure, LID_KEY, LINK_LOST_KEY } from './failures';

/** How a run has ended. */
export type RunEnd = { success: true } | { success: false; code: string };
type Work<T> = (signal: AbortSignal) => Promise<T>;

/** By printer; an inspection may be a part of another service's run. */
const underWay = new WeakMap<object, Set<SoleRun>>();

const runsOf = (ext: object): Set<SoleRun> => {
  const known = underWay.get(ext) ?? new Set();
  underWay.set(ext, known);
  return known;
};

export const isRunUnderWay = (ext: object): boolean => runsOf(ext).size > 0;

/** Whatever the printer is at, for whichever service. */
export function cancelRuns(ext: object, reason: Error): void {
  for (const run of runsOf(ext)) run.cancel(reason);
}

export interface RunOptions {
  /** Nothing moves that a hand could reach. */
  mayOpenLid?: boolean;
}

/** What ends a run whatever it is at. */
function findDanger({ deviceInfo }: UvPrinter, { mayOpenLid }: RunOptions): CalibrationFailure | undefined {
  const { connected, localConnected, lid } = deviceInfo;
  if (connected === false || localConnected === false) {
    return new CalibrationFailure(LINK_LOST_KEY, 'the link to the printer is lost');
  }
  return lid === true && !mayOpenLid ? new CalibrationFailure(LID_KEY, 'the lid is open') : undefined;
}

/** What the app knows of the lid may be from before the link was lost the last time. */
async function updateLid(ext: UvPrinter): Promise<void> {
  const { lid } = (await readPeripherals(ext)) ?? {};
  if (typeof lid === 'boolean') ext.updateDeviceInfo({ lid });
}

/**
 * The long tasks of one service, one at a time. Each ends at once when it is cancelled, the link is lost or the lid
 * opened, and fails with that reason. It counts as running until its last order has come to its end, so that no second
 * one moves the head.
 */
export class SoleRun {
  private controller?: AbortController;

  constructor(
    private readonly ext: UvPrinter,
    /** For the log. */
    private readonly tag: string,
  ) {}

  get isRunning(): boolean {
    return this.controller !== undefined;
  }

  /** Nobody may ask while another one is under way. */
  async run<T>(work: Work<T>, options: RunOptions = {}): Promise<T> {
    if (this.controller) throw new CalibrationFailure('ALREADY_RUNNING', 'another run is under way');
    const controller = new AbortController();
    const { signal } = controller;
    this.controller = controller;
    runsOf(this.ext).add(this);
    let stopWatching: (() => void) | undefined;
    try {
      await updateLid(this.ext);
      stopWatching = watch(
        () => findDanger(this.ext, options),
        (danger) => danger && controller.abort(danger),
        { immediate: true, flush: 'sync' },
      );
      signal.throwIfAborted();
      return await work(signal);
    } catch (error) {
      throw signal.aborted ? signal.reason : error;
    } finally {
      stopWatching?.();
      this.controller = undefined;
      runsOf(this.ext).delete(this);
    }
  }

  /** The same for who doesn't wait for it. `codeOf` is asked about failures that bear no code of their own. */
  async runToEnd(
    work: Work<void>,
    codeOf: (error: unknown) => string,
    options?: RunOptions,
  ): Promise<RunEnd> {
    try {
      await this.run(work, options);
      return { success: true };
    } catch (error) {
      const code = isCancellation(error)
        ? CANCELLED
        : error instanceof CalibrationFailure
          ? error.code
          : codeOf(error);
      this.ext.logError(this.tag, 'ended', { code, reason: failureText(error) });
      return { success: false, code };
    }
  }

  /** Answers whether there was anything to cancel. */
  cancel(reason: Error = new DeviceOperationCancelledError('calibration')): boolean {
    if (!this.controller || this.controller.signal.aborted) return false;
    this.controller.abort(reason);
    return true;
  }
}

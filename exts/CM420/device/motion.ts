import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { isAtWork } from '@/ext-framework/core/job/processing-state';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilNextOrder } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad, settleCopies } from '@/ext-framework/processing/delivery/roads';
import { maxZDistance } from '../calibration/head-calibration';
import { processableArea } from '../camera/geometry';
import { headOf } from '../heads';
import { type AwaitedTopic, socketEventTimeouts } from '../reports/topics';
import type { PartExt } from './cm420-ext';
import { throwIfCanceled, watchLid } from './user-operation';

/** A place on the bed, in mm. */
export interface Point {
  x: number;
  y: number;
}
export interface Position extends Point {
  z: number;
}

/** A code other than 0 says why the machine could not measure. */
export interface Measurement {
  code: number;
  distance: number;
}

interface MoveOptions {
  /** In mm/min. */
  speed?: number;
  signal?: AbortSignal;
}

export type HomingAxis = 'ALL' | 'Z';
export type VibrationType = 'vertical' | 'crosswise';

/** How far the head gets beyond its working area, in mm. */
const MARGIN = 5;
/** The bed may be measured slightly lower than expected, in mm. */
const DEEPER = 1;

export function isInReach(ext: Parameters<typeof headOf>[0], { x, y, z }: Position): boolean {
  const { width, height } = processableArea(headOf(ext));
  const isBetween = (place: number, end: number) => place >= -MARGIN && place <= end + MARGIN;
  return isBetween(x, width) && isBetween(y, height) && z >= 0 && z <= maxZDistance(ext) + DEEPER;
}

/** For callers that may name any place: one that the head can't reach would drive it against its stop. */
export function assertInReach(ext: Parameters<typeof headOf>[0], place: Position): void {
  if (!isInReach(ext, place)) throw new Error(`the head can't get to ${place.x}, ${place.y}, ${place.z}`);
}

const SPEED = 18_000;
const RETRY_MS = [400, 700, 1000];
/** The machine's code while it has not finished its last command. */
const NOT_YET = 500;
/** By then, the tip of a cancelled or failed measurement is up again, even if that is not reported. */
const TIP_MS = 5000;

function codeOf(failure: unknown): unknown {
  const { code, data } = (failure ?? {}) as { code?: unknown; data?: unknown };
  return typeof code === 'number' ? code : isRecord(data) ? data.code : undefined;
}

/**
 * Sends a command and waits for the report of its end. A failed command ends the wait, so that it doesn't take the report of
 * the next attempt.
 */
export async function commandUntilReport(
  send: () => Promise<unknown>,
  wait: (signal: AbortSignal) => Promise<unknown>,
  signal?: AbortSignal,
): Promise<unknown> {
  const attempt = new AbortController();
  const cancel = () => attempt.abort();
  if (signal?.aborted) cancel();
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    const [data] = await Promise.all([wait(attempt.signal), send()]);
    return data;
  } finally {
    signal?.removeEventListener('abort', cancel);
    cancel();
  }
}

const infoOf = (report: unknown) => (isRecord(report) && isRecord(report.info) ? report.info : {});

/** The machine also reports a failed end: with a code other than 0. */
function assertSucceeded(report: unknown): unknown {
  const { code } = infoOf(report);
  if (typeof code === 'number' && code !== 0) throw new Error(`the machine has failed with code ${code}`);
  return report;
}

/** Repeats a move until the machine accepts it, and settles when the head has arrived. */
export async function gotoWithRetry({
  sendGoto,
  waitFinish,
  sleep: pause,
}: {
  sendGoto(): Promise<unknown>;
  waitFinish(signal: AbortSignal): Promise<unknown>;
  sleep(ms: number): Promise<unknown>;
}): Promise<unknown> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await commandUntilReport(sendGoto, waitFinish);
    } catch (error) {
      const delay = RETRY_MS[attempt];
      if (delay === undefined || codeOf(error) !== NOT_YET) throw error;
      await pause(delay);
    }
  }
}

/**
 * Moves the head, and waits until the machine reports each end. Callers use `ext.runs.move`, so that moves don't overlap.
 */
export class Motion {
  private readonly vibrations = new StoppableOrders(
    new LateWork(() => (isAtWork(this.ext) ? false : undefined), { countOrders: () => this.ext.turns.count }),
  );
  /** For each ordered vibration, the wait for its report. */
  private readonly vibrationWaits = new Set<AbortController>();
  /**
   * Settles when the tip of a cancelled or failed measurement is up again. An earlier move would drag it over the material,
   * and the next measurement would take the old one's report for its own.
   */
  private tipRaised?: Promise<unknown>;

  constructor(
    private readonly ext: PartExt<
      'config' | 'connected' | 'connector' | 'emit' | 'once' | 'operation' | 'reports' | 'runs' | 'turns'
    >,
  ) {}

  private reportOf(key: AwaitedTopic): (signal: AbortSignal) => Promise<unknown> {
    return (signal) => this.ext.reports.waitForSocketEvent(key, socketEventTimeouts[key], signal);
  }

  private async untilTipRaised(signal?: AbortSignal): Promise<void> {
    const assertNoHand = watchLid(this.ext);
    await this.tipRaised;
    throwIfCanceled(signal);
    assertNoHand();
  }

  async gotoPosition(coor: Position, { speed = SPEED, signal }: MoveOptions = {}): Promise<unknown> {
    await this.untilTipRaised(signal);
    const report = await gotoWithRetry({
      sendGoto: async () => {
        // The user may end the move between two attempts.
        throwIfCanceled(signal);
        return this.ext.apis!.goto!({ data: { coor, speed } });
      },
      waitFinish: this.reportOf('GOTO_FINISH'),
      sleep,
    });
    return assertSucceeded(report);
  }

  async homeLaserHead(axis: HomingAxis = 'ALL', signal?: AbortSignal): Promise<unknown> {
    await this.untilTipRaised(signal);
    const home = () => this.ext.apis!.resetLaserHead!({ params: { axis } });
    return assertSucceeded(await commandUntilReport(home, this.reportOf('RESET_FINISH')));
  }

  getLaserPosition(): Promise<unknown> {
    return this.ext.apis!.getLaserPosition!();
  }

  /** The machine measures no distance without its measuring mode. */
  async startMeasureDistance(): Promise<void> {
    await settleCopies(this.ext);
    await this.ext.apis!.openMeasureDistanceMode!({ data: { enable: true } });
  }
  async stopMeasureDistance(): Promise<void> {
    await askByEveryRoad(this.ext, 'closeMeasureDistanceMode', { data: { enable: false } });
  }
  async doMeasureDistance(signal = this.ext.operation.signal): Promise<Measurement> {
    const send = () => this.ext.apis!.doMeasureDistance!({ data: {} });
    const report = await commandUntilReport(send, this.reportOf('MEASURE_DONE'), signal).catch((error) => {
      if (!isNotTaken(error)) {
        this.tipRaised = this.ext.reports.waitForSocketEvent('MEASURE_DONE', TIP_MS).catch(() => undefined);
      }
      throw error;
    });
    const { code, distance } = infoOf(report);
    return {
      code: typeof code === 'number' ? code : -1,
      distance: typeof distance === 'number' ? distance : 0,
    };
  }

  /** The calibration takes minutes. It is stopped when the user leaves the machine. */
  async startCalibrationVibration(type: VibrationType): Promise<unknown> {
    const before = [...this.vibrationWaits];
    const wait = new AbortController();
    const stop = () => this.stopCalibrationVibration(type).finally(() => wait.abort());
    const run = this.ext.runs.begin('vibration', { second: 'beside', stop });
    this.vibrationWaits.add(wait);
    const data = { action: 'start', type };
    const start = async () => {
      await this.vibrations.send(async () => {
        await settleCopies(this.ext);
        return this.ext.apis!.startCalibrationVibration!({ data });
      });
      // The report of an earlier calibration may have got lost: its wait would take the report of this one.
      for (const last of before) last.abort();
    };
    try {
      return assertSucceeded(await commandUntilReport(start, this.reportOf('VIBRATION_RESULT'), wait.signal));
    } catch (error) {
      // Without an answer the machine may still have begun, and would go on for minutes after the failure was shown.
      if (!wait.signal.aborted && !isNotTaken(error)) {
        await stop().catch((reason) => this.ext.logError('vibration not stopped', failureText(reason)));
      }
      throw error;
    } finally {
      this.vibrationWaits.delete(wait);
      await run.end();
    }
  }
  /**
   * A stopped calibration may send no report, so its wait is ended here. The next one may have begun before the stop is
   * answered.
   */
  async stopCalibrationVibration(type: VibrationType): Promise<void> {
    const stopped = [...this.vibrationWaits];
    const isSame = () => [...this.vibrationWaits].every((wait) => stopped.includes(wait));
    const data = { action: 'stop', type };
    const tell = () => askByEveryRoad(this.ext, 'stopCalibrationVibration', { data });
    await this.vibrations.cancel(() => tellUntilNextOrder(this.ext, tell, isSame));
    for (const wait of stopped) wait.abort();
  }
  async startGyroCalibration(): Promise<void> {
    await this.ext.apis!.startGyroCalibration!({});
  }
}

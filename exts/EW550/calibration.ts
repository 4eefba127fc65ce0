import { type ShallowRef, shallowRef } from 'vue';
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import { borrowed } from '@/ext-framework/core/runs/borrowed';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { offerToEnd } from '@/ext-framework/core/runs/offer-to-end';
import { StepRest } from '@/ext-framework/core/runs/step-rest';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilNextOrder } from '@/ext-framework/core/runs/tell-until-answered';
import type { Ew550Ext } from './ew550-ext';
import type { Ew550WorkStatus } from './work-status';

export type VacuumCalibrationMode = 'manual' | 'auto' | 'auto+manual';

/** A step of the calibration, as the machine reports it. */
export interface VacuumCalibrationStep {
  state?: 'IDLE' | 'HOMING' | 'SETTING' | 'SETTING_DONE' | 'CONFIRMED';
  /** In mm. */
  distance?: number;
  /** The setting of the distance has failed. */
  error?: boolean;
  mode?: VacuumCalibrationMode;
  [field: string]: unknown;
}

export type VacuumCalibrationFailReason =
  'setting_done_error' | 'workStatus_idle' | 'workStatus_sleep' | 'workStatus_error';

/** `data` is 0 on success. */
export type VacuumCalibrationResult =
  | { data: 0; distance: number; reason: null }
  | { data: 1; distance: number; reason: VacuumCalibrationFailReason };

export type VacuumCalibrationRequest =
  | { action: 'start'; mode: VacuumCalibrationMode }
  | { action: 'manual_set'; distance: number }
  | { action: 'cancel' | 'confirm' | 'auto_set' };

const MOST_MM = 10;

/** If the machine changes from the calibration to one of these states, it has not finished it. */
const failureByStatus: Partial<Record<string, VacuumCalibrationFailReason>> = {
  P_IDLE: 'workStatus_idle',
  P_ERROR: 'workStatus_error',
  P_SLEEP: 'workStatus_sleep',
};

const CALIBRATION = 'calibration';
const REST_MS = 1500;
/** Measuring by hand takes a while. */
const LONGEST_MS = 600_000;

export const calibratingPress = (ext: Ew550Ext) =>
  borrowed<boolean>({
    name: CALIBRATION,
    longestMs: LONGEST_MS,
    former: () => false,
    current: () => ext.deviceInfo.status && ext.deviceInfo.status.workStatus === 'P_TESTING',
    // Nothing is sent to switch it on: the order that follows begins the calibration.
    write: async (isOn) => isOn || ext.calibration.stop(),
  });

/** Another phone may have begun the calibration and then left, so the user may end it. */
export function offerToEndCalibration(ext: Ew550Ext): void {
  const isCalibrating = () => ext.deviceInfo.status?.workStatus === 'P_TESTING';
  if (isCalibrating()) offerToEnd(ext, () => ext.cancelVacuumCalibration(), isCalibrating);
}

/**
 * Calibrates the distance with which the vacuum former works. The machine finds it by itself. Each calibration ends with
 * exactly one result, whatever happens meanwhile.
 */
export class VacuumCalibration {
  /** The last reported step; null from a start until the machine reports one. */
  readonly info: ShallowRef<VacuumCalibrationStep | null> = shallowRef(null);
  /** A calibration that was begun at the machine counts as "none" until it ends. */
  private session: 'none' | 'open' | 'ended' = 'none';
  private lastWorkStatus?: Ew550WorkStatus;
  private lastTold?: Ew550WorkStatus;
  private readonly rest = new StepRest(REST_MS);
  /** The press is about to end the calibration. Another step would make it go on, and nobody would end it then. */
  private isConfirmed = false;
  /**
   * The calibration was cancelled: another step would make it go on, too. And its end must not pass for that of the next
   * one.
   */
  private wasCancelled = false;
  /** Present while this app calibrates, as the press refuses everything else then. */
  private run?: MachineRun;
  private readonly late = new LateWork(() => this.isUnderWay, {
    countOrders: () => this.ext.turns.count,
    hasSteps: true,
    rest: {
      isMissing: () => this.ext.connected && this.isUnderWay,
      warn: () => warnNotStopped(this.ext),
    },
  });
  private readonly orders = new StoppableOrders(this.late);

  constructor(private readonly ext: Ew550Ext) {}

  async start(mode: VacuumCalibrationMode): Promise<void> {
    this.ext.logInfo('vacuum-calibration start', mode);
    this.checkCalibrationStart();
    this.takeRest();
    this.info.value = null;
    this.session = 'open';
    await this.hold(() => this.send({ action: 'start', mode }));
  }

  /** Ends the rest at once, as the press doesn't go on after it. */
  private takeRest(): void {
    if (!this.rest.isOpen) return;
    this.rest.end();
    this.followWorkStatus('P_IDLE');
  }

  /** Begins a calibration, which ends when the user leaves the press. */
  private async hold(begin: () => Promise<void>): Promise<void> {
    const isCancelled = this.orders.watchCancel();
    this.isConfirmed = false;
    this.wasCancelled = false;
    const isTakenOver = this.run !== undefined;
    this.run ??= this.ext.runs.begin('calibration', { second: 'beside', stop: () => this.leave() });
    try {
      await this.run.borrow(calibratingPress(this.ext), true);
      if (isCancelled()) throw new Error('the calibration was cancelled');
      await begin();
    } catch (error) {
      const isRefused = isNotTaken(error);
      // A press that refuses may be calibrating for another phone, which must not be ended. If this app was to take over its
      // own calibration, it keeps that.
      if (!isRefused || !isTakenOver) this.release(isRefused);
      throw error;
    }
  }

  private async leave(): Promise<void> {
    const { run } = this;
    this.run = undefined;
    await run?.giveBack(CALIBRATION);
  }

  /** Ends the calibration at the press, unless it has already ended there. */
  private release(isOver = false): void {
    const { run, ext } = this;
    this.run = undefined;
    if (isOver) run?.keep(CALIBRATION);
    run?.end().catch((error) => ext.logWarn('vacuum-calibration not ended', failureText(error)));
  }

  /** A calibration that only waits for its confirmation may be taken over. */
  private checkCalibrationStart(): void {
    const { ext, info } = this;
    const { workStatus } = ext.deviceInfo.status ?? {};
    const state = info.value?.state;
    if (ext.isFreeIn(workStatus)) return;
    if (workStatus === 'P_TESTING' && state === 'SETTING_DONE' && !this.wasCancelled) {
      ext.logInfo('vacuum-calibration takes over one that waits for its confirmation');
      return;
    }
    ext.logWarn('vacuum-calibration refused', { workStatus, state });
    offerToEndCalibration(ext);
    raiseCommonError(CommonError.BUSY);
  }

  async setDistance(distance: number): Promise<void> {
    if (!Number.isFinite(distance) || distance < 0 || distance > MOST_MM) {
      this.ext.logWarn('vacuum-calibration distance out of range', distance);
      throw new Error(`[EW550 vacuum-calibration] distance out of range [0, ${MOST_MM}]: ${distance}`);
    }
    await this.send({ action: 'manual_set', distance });
  }

  async confirm(): Promise<void> {
    // The calibration may have been ended from another phone, or before the app was started anew, and somebody reach into
    // the press.
    const isEnded = this.session === 'ended' || !this.run;
    if (isEnded && !this.isUnderWay) raiseCommonError(CommonError.BUSY);
    const sent = this.send({ action: 'confirm' });
    this.isConfirmed = true;
    await sent.catch((error) => {
      this.isConfirmed = false;
      throw error;
    });
  }

  async cancel(): Promise<void> {
    this.wasCancelled = this.isUnderWay;
    try {
      await this.orders.cancel(() => this.tellEnd());
    } catch (error) {
      this.wasCancelled = false;
      throw error;
    }
  }

  /** Ends the calibration when the user leaves the press, or has left it. */
  stop(): Promise<void> {
    return this.orders.stop(() => this.tellEnd());
  }

  private get isUnderWay(): boolean {
    return this.ext.deviceInfo.status?.workStatus === 'P_TESTING';
  }

  private tellEnd(): Promise<void> {
    const tell = () => this.tell({ action: 'cancel' });
    return tellUntilNextOrder(this.ext, tell, () => this.isUnderWay);
  }

  /**
   * Each step makes the press move, and a cancel may overtake it. By now the user may have ended the calibration at the
   * press, and be pressing.
   */
  async send(data: VacuumCalibrationRequest): Promise<void> {
    const order = () => this.orders.send(() => this.tell(data));
    if (this.isUnderWay) {
      const isEnding = this.wasCancelled || (this.isConfirmed && data.action !== 'confirm');
      if (isEnding) raiseCommonError(CommonError.BUSY);
      return order();
    }
    this.ext.checkIdle();
    // A step also begins a calibration if none is running.
    return this.run ? order() : this.hold(order);
  }

  private async tell(data: VacuumCalibrationRequest): Promise<void> {
    await this.ext.apis!.vacuumDistanceCalibration!({ data });
  }

  handleVacuumCalibrationNotify(report: { info?: unknown } | undefined): void {
    const { ext, info } = this;
    ext.logInfo('vacuum-calibration report', report);
    const step = report?.info as VacuumCalibrationStep | undefined;
    if (!isRecord(step)) {
      ext.logWarn('vacuum-calibration report without a step');
      return;
    }
    const last = info.value;
    const isRepeated =
      last && (['state', 'distance', 'error', 'mode'] as const).every((field) => last[field] === step[field]);
    if (isRepeated) return;

    info.value = step;
    this.isConfirmed = step.state === 'CONFIRMED';
    ext.emitExtMsg('ext:vacuumCalib:stateChanged', step);
    // The report of the start got lost, so the state is asked for: otherwise the end would go unnoticed.
    if (!this.isUnderWay) void ext.statusNews.renew();
    if (this.session === 'ended') return;
    const { state, distance = 0 } = step;
    if (state === 'CONFIRMED') this.end({ data: 0, distance, reason: null });
    if (state === 'SETTING_DONE' && step.error) this.fail('setting_done_error');
  }

  /** To be called after every status report. Between two steps the press may be idle for a moment. */
  maybeCloseVacuumCalibrationSession(workStatus?: Ew550WorkStatus): void {
    const { lastTold } = this;
    this.lastTold = workStatus;
    if (this.rest.isOpen && workStatus === 'P_IDLE') return;
    // A state other than calibrating and idle means that the calibration has ended.
    if (workStatus !== 'P_TESTING') this.takeRest();
    this.rest.end();
    const isResting = workStatus === 'P_IDLE' && lastTold === 'P_TESTING';
    if (isResting && this.session === 'open' && !this.wasCancelled)
      this.rest.begin(() => this.followWorkStatus('P_IDLE'));
    else this.followWorkStatus(workStatus);
  }

  private followWorkStatus(workStatus?: Ew550WorkStatus): void {
    const wasTesting = this.lastWorkStatus === 'P_TESTING';
    if (workStatus !== 'P_TESTING') this.wasCancelled = false;
    // After a power loss the press boots first: only the state after that tells that the calibration is over.
    if (!wasTesting || workStatus !== 'P_BOOT') this.lastWorkStatus = workStatus;
    if (wasTesting && workStatus !== 'P_TESTING') this.release(true);
    if (this.session !== 'open' || !wasTesting) return;
    const reason = failureByStatus[workStatus ?? ''];
    if (reason) this.fail(reason);
    else this.ext.logWarn('vacuum-calibration stays open', workStatus);
  }

  closeVacuumCalibrationOnDisconnect(): void {
    this.rest.end();
    this.lastWorkStatus = undefined;
    if (this.session === 'open') this.fail('workStatus_error');
  }

  private fail(reason: VacuumCalibrationFailReason): void {
    this.end({ data: 1, distance: this.info.value?.distance ?? 0, reason });
  }

  private end(result: VacuumCalibrationResult): void {
    this.ext.logInfo('vacuum-calibration result', result);
    this.session = 'ended';
    this.late.noteEnd();
    this.ext.emitExtMsg('ext:vacuumCalib:result', result);
  }
}

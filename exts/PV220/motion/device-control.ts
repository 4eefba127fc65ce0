import { watch } from 'vue';
import { noticeSleep } from '@/common/sleep-watch';
import { pause } from '@/common/timing';
import { sayNotStopped } from '../calibration/calibration-mode';
import { isAtPrint } from '../checks/busy';
import { waitForMode } from '../checks/settle';
import { WarmHeads } from '../heat/warm-heads';
import { UvDeviceState } from '../model/device-states';
import { motionWaits } from '../model/limits';
import { AXIS_MOVE_SPEED, DEFAULT_STEP_DISTANCE } from '../model/open-constants';
import type { PushTopic } from '../model/push-topics';
import type { MotionResult } from '../uv-printer';
import { isThere } from './absolute-move';
import { currentAxisLimits, type Limits } from './axis-limits';
import { haltHead } from './halt-head';
import { type Axis, MotionError } from './motion-error';
import { reportedFault, untilReported } from './reported';
import { ScanControl } from './scan-control';

/** Why a move was not even tried. The printer's own refusals have other numbers. */
export const MotionErrorCode = { AT_BOUNDARY: 1001, AT_RESET_POSITION: 1002 } as const;

const atBoundary: MotionResult = { success: false, errCode: MotionErrorCode.AT_BOUNDARY };

/** 1 is towards the end of the axis, -1 towards its beginning. */
export type Direction = 1 | -1;
export type Position = Record<Axis, number>;

const HOMING_MS = 180_000;
const AFTER_HOMING_MS = 2000;
const MOVE_FAILED = 'device.pv220.move_printhead_failed';

/** Moves the print head, step by step, and has it scan and warm up. */
export class DeviceControl extends ScanControl {
  /** Counts the stops: a move that was requested before a stop must not begin after it. */
  stops = 0;
  /** The number of moves that go on until the user lifts his finger. */
  private held = 0;
  /** The number of moves by hand whose end the printer has not reported. */
  private underWay = 0;
  readonly warmHeads = new WarmHeads(this.ext, this.log);

  /** Settles when the printer has reported the end of the move, and fails with what it reports. */
  async awaitMotionComplete(
    call: () => Promise<unknown>,
    topic: PushTopic = 'MOVEMENT_CONTROL_RESULT',
    ms: number = motionWaits.DEFAULT_WAIT_TIMEOUT,
    signal?: AbortSignal,
  ): Promise<void> {
    this.underWay++;
    // A run is stopped by its signal.
    const endWatch = signal ? undefined : this.stopWhenOpened();
    const push = await untilReported(this.ext, { topic, ms, signal }, call).finally(() => {
      this.underWay--;
      endWatch?.();
    });
    const fault = reportedFault(push);
    if (fault) throw new MotionError('MOVE_RESULT_FAILED', null, `${topic}: ${fault}`);
  }

  /** Stops the head when the lid is opened: somebody is about to reach in. */
  private stopWhenOpened(): () => void {
    const isOpen = () => this.ext.deviceInfo.lid === true;
    return watch(isOpen, (isSo) => isSo && void this.stopOrWarn(), { flush: 'sync' });
  }

  relativeMoveZ(deltaMm: number, signal?: AbortSignal): Promise<void> {
    return this.wrapMotionOperation('relativeMoveZ', () => this.moveBy('z', deltaMm, signal));
  }

  private moveBy(axis: Axis, distance: number, signal?: AbortSignal): Promise<void> {
    const data = { coor: { [axis]: distance }, speed: AXIS_MOVE_SPEED[axis] };
    const order = () => this.ext.apis!.motionRelativeMove({ data });
    return this.awaitMotionComplete(order, undefined, undefined, signal);
  }

  async stepMove(axis: Axis, dir: Direction, distance = DEFAULT_STEP_DISTANCE): Promise<MotionResult> {
    const { stops } = this;
    try {
      // A negative distance would go the other way, where there may be no room.
      if (!(distance >= 0)) throw new MotionError('MOVE_NO_RESULT', axis, `no distance: ${distance}`);
      const room = await this.findRoom(axis, dir, this.getAxisLimits(axis));
      if (room <= 0) return atBoundary;
      this.assertNotStopped(stops);
      // The printer knows the ends of its axes, but not what lies or is mounted in it.
      await this.moveBy(axis, dir * Math.min(distance, room));
      return { success: true };
    } catch (error) {
      return this.normalizeMotionError(error, MOVE_FAILED);
    }
  }

  /** Moves until `stopMotion` is called, or to the end of the axis. */
  async startMoveToBoundary(axis: Axis, dir: Direction): Promise<MotionResult> {
    const { stops } = this;
    try {
      const limits = this.getAxisLimits(axis);
      const refusal = await this.precheckBoundary(axis, dir, limits);
      if (refusal) return refusal;
      // The user has lifted his finger before the move could begin.
      if (this.isStopped(stops)) return { success: true };
      this.assertStillClosed();
      const coor = { [axis]: dir === 1 ? limits.max : limits.min };
      const data = { coor, speed: AXIS_MOVE_SPEED[axis] };
      let ordered: Promise<unknown> | undefined;
      const order = () => {
        ordered = this.ext.apis!.motionAbsoluteMove({ data });
        return ordered;
      };
      this.held++;
      this.awaitMotionComplete(order)
        .catch((error) => this.log.info('startMoveToBoundary ended', error))
        .finally(() => this.held--);
      // Some printers answer only at the end of the way, but the finger that stops them is lifted before.
      const begun = waitForMode(
        this.ext,
        (mode) => mode === UvDeviceState.MOTION,
        motionWaits.DEFAULT_WAIT_TIMEOUT,
      );
      await Promise.race([ordered, begun.then((isMoving) => isMoving || ordered)]);
      return { success: true };
    } catch (error) {
      return this.normalizeMotionError(error, MOVE_FAILED);
    }
  }

  /**
   * Whether the head was stopped since the move was requested. A sleep of the phone also counts, which the last answer may
   * have ended.
   */
  private isStopped(stops: number): boolean {
    noticeSleep();
    return stops !== this.stops;
  }

  private assertNotStopped(stops: number): void {
    if (this.isStopped(stops)) throw new MotionError('MOVE_NO_RESULT', null, 'stopped ahead of its start');
    this.assertStillClosed();
  }

  /** The lid was checked before the head was asked for its place, which takes long over a slow link. */
  private assertStillClosed(): void {
    if (this.ext.deviceInfo.lid === true) throw new MotionError('MOVE_NO_RESULT', null, 'the lid was opened');
  }

  async precheckBoundary(axis: Axis, dir: Direction, limits: Limits): Promise<MotionResult | undefined> {
    return (await this.findRoom(axis, dir, limits)) <= 0 ? atBoundary : undefined;
  }

  /** How far the head can go that way, in mm. Infinity when the printer doesn't tell where it stands. */
  private async findRoom(axis: Axis, dir: Direction, { min, max }: Limits): Promise<number> {
    // Asked twice: after a single lost answer, a garment's plate could be lifted against the head.
    const position = (await this.getAxisPosition()) ?? (await this.getAxisPosition());
    const at = position?.[axis] ?? Number.NaN;
    const room = dir === 1 ? max - at : at - min;
    return Number.isNaN(room) ? Number.POSITIVE_INFINITY : Math.round(room * 100) / 100;
  }

  async stopMotion(): Promise<MotionResult> {
    this.stops++;
    // The user also lifts his finger after a move that was refused because of a print. That print must go on.
    if (this.underWay === 0 && isAtPrint(this.ext)) return { success: true };
    try {
      await haltHead(this.ext, 'stopMotion');
      return { success: true };
    } catch (error) {
      return this.normalizeMotionError(error, 'device.pv220.motion_not_stopped');
    }
  }

  /** For stops without a button that could show their failure. */
  private async stopOrWarn(): Promise<void> {
    const { success } = await this.stopMotion();
    if (!success) sayNotStopped(this.ext, 'device.pv220.motion_not_stopped');
  }

  /** The user leaves the printer, so nobody lifts the finger any more that would stop the head. */
  letGo(): Promise<void> | undefined {
    return this.held > 0 ? this.stopOrWarn() : undefined;
  }

  async homeAxis(axis: Axis, signal?: AbortSignal): Promise<MotionResult> {
    const { stops } = this;
    try {
      if (await isThere(this.ext, axis, 0)) {
        return { success: false, errCode: MotionErrorCode.AT_RESET_POSITION };
      }
      this.assertNotStopped(stops);
      await this.home(axis.toUpperCase(), signal);
      return { success: true };
    } catch (error) {
      return this.normalizeMotionError(
        error,
        axis === 'z' ? 'device.pv220.z_axis_reset_failed' : MOVE_FAILED,
      );
    }
  }

  /** An abort stops the head, unless the caller does that. */
  async homeAllAxes(signal?: AbortSignal, { isStopped = true } = {}): Promise<MotionResult> {
    try {
      await this.home('ALL', signal);
      await pause(AFTER_HOMING_MS);
      return { success: true };
    } catch (error) {
      if (signal?.aborted && isStopped) await this.stopMotion();
      return this.normalizeMotionError(error, 'device.pv220.all_axis_reset_failed');
    }
  }

  private home(axis: string, signal?: AbortSignal): Promise<void> {
    const send = () => this.ext.apis!.printHeadPositionCtrl({ params: { axis } });
    return this.awaitMotionComplete(send, 'MECHANICAL_ZERO_RESULT', HOMING_MS, signal);
  }

  async getAxisPosition(): Promise<Position | null> {
    try {
      const answer = await this.ext.apis!.getAxisPosition<Partial<Position> | undefined>();
      if (!answer || !Object.keys(answer).length) return null;
      const { x = 0, y = 0, z = 0 } = answer;
      // Null means that the printer doesn't know the place.
      const toNumber = (place: unknown) => Number(place ?? Number.NaN);
      return { x: toNumber(x), y: toNumber(y), z: toNumber(z) };
    } catch (error) {
      this.log.error('getAxisPosition failed', error);
      return null;
    }
  }

  getAxisLimits(axis: Axis): Limits {
    return currentAxisLimits(axis, this.ext.deviceInfo);
  }

  normalizeMotionError(error: unknown, messageKey = ''): MotionResult {
    this.log.error('motion failed', messageKey, error);
    const reason = messageKey && (this.ext.formatMsg(messageKey) || messageKey);
    const { code } = (error ?? {}) as { code?: unknown };
    return { success: false, reason, ...(typeof code === 'number' && { errCode: code }) };
  }

  startHeating(headType?: number, targetOverride?: number): Promise<void> {
    return this.warmHeads.heat(headType, targetOverride);
  }
  stopHeating(): Promise<void> {
    return this.warmHeads.cool();
  }
}

import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { TimeoutError, withTimeout } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotTaken, isRefusal } from '@/ext-framework/core/errors/order-failures';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import { doUntilEvents } from '@/ext-framework/core/reports/event-waiter';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { type MachineRun, MOVE } from '@/ext-framework/core/runs/machine-run';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad, settleCopies } from '@/ext-framework/processing/delivery/roads';
import { AXIS_END } from '@/gcode/series/lr/z-move';
import type { LaserWith } from '../device/laser-with';
import { fieldsOf, numberOf } from '../reports/report-fields';
import { seriesErrors } from '../series/errors';
import { type BorrowableLaser, type LaserStates, laserStates } from './borrowed-states';
import type { NoteFailedFocus } from './job-height';

/** How far from its target the head may stand, in mm. */
const TOLERANCE = 0.1;
/** How far beyond the ends of its axis a head may seem to stand, in mm. */
const BEYOND = 1;
const MOVE_MS = 60_000;
const VERIFY_MS = 8000;
/** Orders that don't move the head are answered at once. For a move, old firmware may take any time. */
const ANSWER_MS = 10_000;

/** After a stop or a lost link, the machine no longer reports the end of its move. */
const lostLink = { name: 'disconnect', isRejectEvent: true } as const;
export const stopped = { name: 'FOCUS_STOPED', isRejectEvent: true } as const;

interface Move {
  /** Fails when the move is given up, which ends the wait for it. */
  abandoned: Promise<never>;
  /** Throws once the head was stopped, or the user has left the machine. */
  assertWanted(): void;
  run: MachineRun;
  /** Sends the order that starts the move. */
  send(order: DeviceRequest): Promise<unknown>;
}

type ControlledLaser = BorrowableLaser &
  LaserWith<'errorStatus' | 'jobHeight' | 'md' | 'powerFailure' | 'res' | 'subType'>;

/** The height of the laser head. A move ends when the machine reports it, and until then another one is refused. */
export class ZAxis {
  protected readonly logger: Logger;
  protected readonly states: LaserStates;
  /** The orders that move the head, so that a stop also reaches a move that begins late. */
  readonly moves = new StoppableOrders(
    new LateWork(
      // The machine only reports the end of a move. During a job the head moves for that.
      () => (this.ext.isInProcessing ? false : undefined),
      { countOrders: () => this.ext.turns.count },
    ),
  );
  private abandon?: () => void;
  /** The last stop of the present move. */
  private halting?: Promise<void>;

  constructor(protected readonly ext: ControlledLaser) {
    this.logger = ext.createLogger('[控制]');
    this.states = laserStates(ext);
  }

  get isMoving(): boolean {
    return this.abandon !== undefined;
  }

  /** During a job, or after a sleep of the phone, the head may no longer be moving on this phone's order. */
  get mayMoveForOthers(): boolean {
    return this.ext.isInProcessing || this.ext.turns.hasSlept;
  }

  /** In mm from the zero of the axis. */
  async getZ(): Promise<number> {
    const { ext } = this;
    const z = await this.readZ();
    if (!ext.useNewProtocol || (Number.isFinite(z) && z !== 0)) return z || 0;
    const { thickness = 0 } = ext.deviceInfo;
    return thickness > 0 ? thickness + ext.config.PLANE_LOW_LIMIT : z || 0;
  }

  /** NaN for a height that no head can have: it would lead the next focus into the material. */
  private async readZ(): Promise<number> {
    const { useNewProtocol, apis } = this.ext;
    const ask = useNewProtocol ? apis!.focusParameter! : apis!.focusControl!;
    const answer = await ask<{ value?: unknown } | undefined>({
      data: { action: 'coord' },
      timeout: ANSWER_MS,
    });
    const z = Number(answer?.value);
    return z > -BEYOND && z < AXIS_END + BEYOND ? z : Number.NaN;
  }

  /** Undefined when the machine doesn't answer in time. Never fails. */
  async queryZForVerify(): Promise<number | undefined> {
    const timedOut = {};
    try {
      const z = await withTimeout(this.readZ(), VERIFY_MS, timedOut);
      return Number.isFinite(z) && z !== 0 ? z : undefined;
    } catch (error) {
      if (error === timedOut) this.logger.error('resetZ: 兜底读取 Z 超时', { timeout: VERIFY_MS });
      else this.logger.error('resetZ: 兜底读取 Z 失败', failureRecord(error));
      return undefined;
    }
  }

  /** Moves the focus to the surface of a material of that thickness. With `within`, that run has already set the mode. */
  async controlZ(thickness: number, timeout = MOVE_MS, within?: MachineRun): Promise<void> {
    const z = this.targetFor(thickness);
    await this.exclusively(within, z, async ({ abandoned, assertWanted, run, send }) => {
      if (!within) await run.borrow(this.states.focusMode, 'P_AUTOFOCUS');
      // While the mode was being set, the user may have stopped the move or left the machine.
      run.signal.throwIfAborted();
      assertWanted();
      const order = { action: 'goTo', z, stopFirst: 1 };
      const arrived = { name: 'FOCUS_FINISHED', timeout } as const;
      const go = () => send({ data: order, timeout });
      await Promise.race([doUntilEvents(this.ext, go, [arrived, stopped, lostLink]), abandoned]);
    });
  }

  /** Homes the axis, then leaves the focus `offset` mm above the bed. */
  async resetZ(offset = 0, timeout = MOVE_MS, within?: MachineRun): Promise<void> {
    const target = this.targetFor(offset);
    await this.exclusively(within, target, async ({ abandoned, send }) => {
      const z = await Promise.race([this.home(target, timeout, send), abandoned]);
      if (Math.abs(z - target) > TOLERANCE) {
        throw new Error(`resetZ failed, targetZ: ${target}, currentZ: ${z}`);
      }
    });
  }

  /** Answers the height at which the head stands. */
  private async home(target: number, timeout: number, send: Move['send']): Promise<number> {
    const reachedZ = (info: unknown) => fieldsOf(info).z;
    let isTaken = false;
    const arrived = {
      name: 'LASER_HEAD_MODE_CHANGE',
      timeout,
      condition({ info }: { info?: unknown }) {
        const isReached = typeof reachedZ(info) === 'number';
        isTaken ||= isReached;
        return isReached;
      },
    } as const;
    const order = { action: 'goTo', autoHome: 1, stopFirst: 1, Z: target };
    try {
      const go = async () => {
        await send({ data: order, timeout });
        isTaken = true;
      };
      const { info } = await doUntilEvents(this.ext, go, [arrived, lostLink]);
      return Number(reachedZ(info));
    } catch (error) {
      // The order was not taken, so the right height proves nothing: the head may have stood there before, without having
      // found its zero.
      if (!isTaken) throw error;
      // The report may have got lost, so the machine is asked for its height.
      const actualZ = this.ext.connected ? await this.queryZForVerify() : undefined;
      if (actualZ === undefined || Math.abs(actualZ - target) > TOLERANCE) throw error;
      this.logger.info('resetZ: 完成事件未收到，但实读 Z 已到位', { targetZ: target, actualZ });
      return actualZ;
    }
  }

  /** Stops the head. Whoever waits for its move is told. */
  async stopZ(): Promise<void> {
    const { ext } = this;
    // Told first: while the stop is on its way, a running focus could send the head on.
    if (ext.deviceInfo.autoFocusLoading) ext.emit('FOCUS_STOPED', { info: 'Button' });
    const before = this.halting;
    const halting = this.haltHead().catch((error) => {
      // A cancel sends several stops. A machine that carries out the first one may refuse the others.
      if (!before || !isRefusal(error)) throw error;
      return before;
    });
    if (this.isMoving) this.halting = halting;
    await halting;
    this.abandon?.();
  }

  private async haltHead(): Promise<void> {
    const { ext } = this;
    const request = { data: { action: 'stop' }, timeout: ANSWER_MS };
    const { count } = ext.turns;
    // A repeated stop must not end what was ordered since.
    const isWanted = () => ext.turns.count === count && !ext.isInProcessing;
    // Settles with the answer to the stop. Old firmware answers the move only when that has ended.
    await new Promise((resolve, reject) => {
      const tell = () => {
        const told = tellUntilAnswered(() => askByEveryRoad(ext, 'focusControl', request), isWanted);
        told.then(resolve, reject);
        return told;
      };
      this.moves.cancel(tell).catch(reject);
    });
  }

  /** Stops the head, as nobody waits for it any more. When the link is lost, the move ends by itself. */
  async leaveHead(run?: MachineRun): Promise<void> {
    // A move that still waits for its turn must not stop the one before it.
    if (!this.ext.connected || run?.turn?.isWaiting) return;
    await this.stopZ().catch((error) => {
      this.logger.error('stopZ', error);
      if (this.isMoving) warnNotStopped(this.ext);
    });
  }

  /**
   * To be called before the waits ahead of a move. The result throws once the head was stopped, or the user has left the
   * machine.
   */
  protected watchStop(): () => void {
    const isStopped = this.moves.watchCancel();
    const isLeft = this.ext.runs.watchCancel(MOVE);
    return () => {
      if (isStopped() || isLeft()) raiseCommonError(seriesErrors.FOCUS_INTERRUPT);
    };
  }

  async changeMode(mode: string): Promise<void> {
    const { ext } = this;
    const request = { data: { state: mode } };
    // In any other mode the machine refuses all work, so this order must also get through when the LAN is silent.
    if (mode === 'P_IDLE') await askByEveryRoad(ext, 'modeSwitch', request);
    else await ext.apis!.modeSwitch!(request);
    // A job or frame that has begun meanwhile keeps its state.
    if (!ext.isInProcessing) ext.updateDeviceInfo({ currentStatus: ext.config.workModes?.[mode] });
  }

  /** Turns mm above the bed into mm from the zero of the axis. Fails beyond the ends of the axis. */
  targetFor(height: number): number {
    // Other pages may pass a text. An empty field must not count as 0: the head would go down to the bed, into the material.
    const z = this.ext.config.PLANE_LOW_LIMIT + (numberOf(height) ?? Number.NaN);
    if (!(z >= 0 && z <= AXIS_END)) throw new Error('AUTO_FOCUS_FAIL');
    return z;
  }

  /**
   * Waits until the head may move. If the lid was opened to move the material, a frame is only held, and the machine moves
   * nothing else until that frame is ended.
   */
  async whenMovable(run: MachineRun): Promise<void> {
    await run.turn!.comes(run.signal);
    await settleCopies(this.ext, { isPatient: true });
    if (this.ext.delivery.frames.isHeld) await this.ext.frame.abandon();
  }

  /** Runs a single move. Jobs and frames begin only after it. */
  private async exclusively(
    within: MachineRun | undefined,
    target: number,
    move: (parts: Move) => Promise<void>,
  ): Promise<void> {
    if (this.isMoving) raiseCommonError(seriesErrors.FOCUSING);
    const run = this.ext.runs.begin(MOVE, { second: 'beside', waits: true, within });
    // If the move is part of another run, that one stops the head.
    if (!within) run.signal.addEventListener('abort', () => this.leaveHead(run), { once: true });
    const { code, msg: message } = seriesErrors.FOCUS_INTERRUPT;
    const abandoned = new Promise<never>((_, reject) => {
      this.abandon = () => reject({ code, message });
    });
    abandoned.catch(() => undefined);
    this.ext.on('disconnect', this.abandon!);
    const assertWanted = this.watchStop();
    let failure: 'refused' | 'unanswered' | undefined;
    let noteFailed: NoteFailedFocus | undefined;
    const send = (order: DeviceRequest) => {
      noteFailed = this.ext.jobHeight.watchFocus(target);
      return this.moves
        .send(() => this.ext.apis!.focusControl!(order))
        .catch((error) => {
          failure = isNotTaken(error) ? 'refused' : 'unanswered';
          throw error;
        });
    };
    try {
      // After a stopped focus the phone's kit may still be moving the head.
      await Promise.race([this.whenMovable(run), abandoned]);
      assertWanted();
      await move({ abandoned, assertWanted, run, send });
    } catch (error) {
      noteFailed?.({ isRefused: failure === 'refused' });
      // Without an answer or a report, the head may be moving all the same. A cancel would no longer reach the failed move,
      // and the user may be told to remove what is in its way.
      const isUnreported = error instanceof TimeoutError && !this.mayMoveForOthers;
      // An auto focus that this move belongs to must not count as stopped by the user.
      if ((failure === 'unanswered' || isUnreported) && this.ext.connected) {
        await this.haltHead().catch((reason) => this.logger.error('stopZ', reason));
      }
      throw error;
    } finally {
      await run.end().catch((error) => this.logger.error('P_IDLE', error));
      this.ext.off('disconnect', this.abandon!);
      this.abandon = this.halting = undefined;
    }
  }
}

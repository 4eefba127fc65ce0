import { failureText } from '@/common/failure-text';
import { waitEvent } from '@/ext-framework/core/reports/event-waiter';
import { type MachineRun, MOVE } from '@/ext-framework/core/runs/machine-run';
import { whileConnected } from '@/ext-framework/processing/controller/machine-requests';
import type { PartExt } from '../device/fennow-max-ext';
import { headOffsets } from '../heads/head-table';

/** mm/min */
const MOVE_SPEED = 8400;
/** When to ask the machine whether it is still homing, in ms. */
const ASK_HOMING_MS = [20_000, 35_000, 50_000];
/** How far beside the bed the head may stand: there its laser or its probe is over the edge. */
const BESIDE = Math.abs(headOffsets.laser_to_redCross.x);

/** In mm. */
export interface Position {
  x?: number;
  y?: number;
  z?: number;
  waitTime?: number;
  /** The head may move while the lid is open. */
  canOpenGap?: boolean;
}

/** Moves the head, and homes it when its place is not known. */
export class HeadMoves {
  /** Stands for the last homing that was ordered. Answers to earlier questions say nothing about it. */
  private homing = {};

  constructor(private readonly ext: PartExt<'config' | 'connected' | 'off' | 'on' | 'once' | 'runs'>) {}

  private async move(action: string, { canOpenGap = false, ...place }: Position): Promise<unknown> {
    return this.ext.apis!.moveHead!({ data: { action, f: MOVE_SPEED, ...place }, params: { canOpenGap } });
  }

  async goTo(position: Position): Promise<unknown> {
    if (!this.isInReach(position)) {
      const { x = 0, y = 0, z = 0 } = position;
      throw new Error(`the head can't get to ${x}, ${y}, ${z}`);
    }
    return this.move('go_to', position);
  }

  /** Whether the head can get there: a place beyond its reach would drive it against its stop. */
  isInReach({ x = 0, y = 0, z = 0 }: Position): boolean {
    const { width, height } = this.ext.config.processingArea.base;
    const isBetween = (place: number, length: number) => place >= -BESIDE && place <= length + BESIDE;
    return isBetween(x, width) && isBetween(y, height) && Number.isFinite(z);
  }

  async moveGoTo(position: Position): Promise<void> {
    try {
      await this.goTo({ waitTime: 2000, ...position });
    } catch (error) {
      this.ext.logError('moveGoTo', failureText(error));
      throw new Error('');
    }
  }

  async moveRelative(delta: Position): Promise<void> {
    await this.move('relative_motion', { waitTime: 300, ...delta });
  }

  // Homing.

  async homingStatus(): Promise<boolean> {
    try {
      return await this.ext.apis!.isHomingZ!<boolean>();
    } catch (error) {
      this.ext.logError('homingStatus', failureText(error));
      return true;
    }
  }

  /** Whether the machine has to be homed before it moves. Also true if it doesn't answer. */
  async checkResetInterrupt(): Promise<boolean> {
    if (!this.ext.connected) return false;
    let resetInterrupt = true;
    try {
      const told = await this.ext.apis!.isResetInterrupt!<unknown>();
      resetInterrupt = told === null || Boolean(told);
    } catch (error) {
      this.ext.logError('checkResetInterrupt', failureText(error));
    }
    this.ext.updateDeviceInfo({ resetInterrupt });
    return resetInterrupt;
  }

  /** Settles once the homing has begun. */
  async home(within?: MachineRun): Promise<void> {
    const run = this.ext.runs.begin(MOVE, { second: 'beside', within });
    this.homing = {};
    this.ext.updateDeviceInfo({ loadingResetHomeButton: true });
    void this.whenHomed().then(() => run.end());
    try {
      // Old firmware may take very long to answer.
      await whileConnected(this.ext, 'disconnect', () => this.ext.apis!.resetOrigin!());
    } catch (error) {
      this.ext.logError('resetHome', failureText(error));
      this.ext.updateDeviceInfo({ loadingResetHomeButton: false });
      throw error;
    }
  }

  /**
   * Settles when the machine reports the end or the interruption of its homing. It is also asked, as otherwise a lost report
   * would keep moves and jobs waiting.
   */
  private async whenHomed(): Promise<void> {
    const { ext, homing } = this;
    const condition = () => !ext.deviceInfo.loadingResetHomeButton;
    const question = { at: ASK_HOMING_MS, ask: () => this.checkHoming(homing).then(() => undefined) };
    await waitEvent(ext, 'UPDATE_DEVICE_INFO', { condition, question }).promise.catch(() => undefined);
  }

  /** After a short power loss, the machine doesn't report the end of its homing. */
  async checkHoming(homing = this.homing): Promise<void> {
    const { ext } = this;
    const isMeant = () => ext.deviceInfo.loadingResetHomeButton && homing === this.homing;
    if (isMeant() && !(await this.homingStatus()) && isMeant()) {
      ext.updateDeviceInfo({ loadingResetHomeButton: false });
    }
  }

  resetOriginHomeStatus(): void {
    this.ext.updateDeviceInfo({ loadingResetHomeButton: false, resetInterrupt: false });
  }
}

import { watchForSleep } from '@/common/sleep-watch';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilNextOrder } from '@/ext-framework/core/runs/tell-until-answered';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { FilmPrinter } from '../film-printer';
import { attempt } from './attempt';
import { isResting } from './availability';
import { DRIVE, isAtPrint, lateMotion, wouldHoldPrint } from './drive';

/** Where the carriage's way ends, in the printer's own units. */
const LAST_POSITION = 600;

/** Moves the heads of a film printer. They move until they are stopped. */
export class PrinterMotion {
  private readonly moves: StoppableOrders;
  private run?: MachineRun;
  private isMoving = false;
  /** The printer has not taken the last move. */
  private wasRefused = false;

  constructor(private readonly ext: FilmPrinter) {
    this.moves = new StoppableOrders(lateMotion(ext, 'BUSY_HEAD_SHIFT', 'BUSY_HEAD_GO_HOME'));
  }

  /** When the user leaves the printer, nobody lets go of the button that would stop the head. */
  private stopWhenLeft(): MachineRun {
    this.run ??= this.ext.runs.begin(DRIVE, { second: 'beside', stop: () => this.motionStop() });
    return this.run;
  }
  private async end(run?: MachineRun): Promise<void> {
    if (run === this.run) this.run = undefined;
    await run?.end();
  }

  /**
   * A working printer refuses the move. One that rests between two steps would carry it out, and then print in the wrong
   * place.
   */
  private assertNotResting(): void {
    if (!isResting(this.ext)) return;
    this.wasRefused ||= !this.run;
    raiseCommonError(CommonError.BUSY);
  }

  async motionAlwaysGo(axis: string, dir: number): Promise<unknown> {
    this.assertNotResting();
    const run = this.stopWhenLeft();
    const wasMoving = this.isMoving;
    this.isMoving = true;
    this.wasRefused = false;
    try {
      return await this.moves.send(() => this.ext.apis!.motionAlwaysGo({ data: { axis, dir } }));
    } catch (error) {
      if (!wasMoving && isNotTaken(error)) await this.endRefused(run);
      throw error;
    }
  }
  private endRefused(run: MachineRun): Promise<void> {
    this.isMoving = false;
    this.wasRefused = true;
    return this.end(run);
  }
  async motionStop(): Promise<unknown> {
    const { ext, run } = this;
    // The user lets go of a button that has moved nothing. A stop would halt the film of a print.
    if (!run && this.wasRefused && wouldHoldPrint(ext)) return undefined;
    this.run = undefined;
    this.isMoving = false;
    ext.deviceInfo.deviceBusy = false;
    const tell = () => answerByEveryRoad(ext, 'motionStop', { data: { axis: 'all' } });
    try {
      return await this.moves.cancel(() => tellUntilNextOrder(ext, tell, () => !isAtPrint(ext)));
    } finally {
      await this.end(run);
    }
  }

  /** The ink stack has to leave the heads before they can move. */
  lowerInkSta(): Promise<boolean> {
    const { ext } = this;
    return attempt(ext, 'inksta_open', () => ext.apis!.workHead({ data: { action: 'inksta_open' } }));
  }
  async movePrintHead(axis: string, dir: number): Promise<void> {
    this.assertNotResting();
    const run = this.stopWhenLeft();
    const isStopped = this.moves.watchCancel();
    const watch = watchForSleep();
    const isLowered = await this.lowerInkSta();
    watch.end();
    // While the phone slept, the user may have let go of the button, so nothing would stop the head.
    if (isLowered && !isStopped() && !watch.hasSlept) await this.motionAlwaysGo(axis, dir);
    else if (!this.isMoving) await (isLowered ? this.end(run) : this.endRefused(run));
  }
  async resetHead(): Promise<void> {
    const { ext } = this;
    if (!ext.isDeviceAvailable({ action: 'resetPrintHead' })) return;
    this.wasRefused = false;
    await attempt(ext, 'workHead to home', () =>
      this.moves.send(() => ext.apis!.workHead({ data: { action: 'home' } })),
    );
  }
  /** Tells the user when the head can't go any further. */
  async computeHeadPostion(isToEnd: boolean): Promise<boolean> {
    const { X } = await this.ext.apis!.getHeadPosition<{ X: number }>();
    const canMove = isToEnd ? X < LAST_POSITION : X > 0;
    if (!canMove) this.ext.showToast('warning', 'device.pv210.reached_maximum_distance');
    return canMove;
  }
}

import { failureText } from '@/common/failure-text';
import { singleFlightByKey } from '@/common/timing';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { MOVE } from '@/ext-framework/core/runs/machine-run';
import { LR310_BRIDGE_ERRORS } from '../bridge-errors';
import type { Lr310Ext } from '../device/lr310-ext';
import { deviceGate } from '../wire/device-checks';
import { FocusWait } from './focus-wait';
import { PLANE_Z, thicknessToZ } from './thickness';

/** How far from its target the head may stand, in mm. */
const Z_TOLERANCE = 0.5;

/** After a homing, the machine knows where its head stands (at the plane or elsewhere), or no longer knows it. */
export type HomingEnd = 'atPlane' | 'elsewhere' | 'lost';

export interface FocusHooks {
  /** `z` is where the head stands, if the machine tells it. */
  onOriginSettled(end: HomingEnd, z?: number): void;
  onHomingStarted(): void;
}

/** Moves the head, and waits for the report of its end. Late reports of earlier moves don't count. */
export class Lr310FocusCoordinator {
  private wait?: FocusWait;

  constructor(
    private readonly ext: Lr310Ext,
    private readonly hooks: FocusHooks,
  ) {}

  /** If the machine doesn't answer, the head counts as homed, to avoid a needless homing. */
  async isHomed(): Promise<boolean> {
    try {
      return await this.ext.deviceCommandPort.hasHomed();
    } catch (error) {
      this.log('has_homed failed', failureText(error));
      return true;
    }
  }

  /** Settles once the machine has accepted the homing. Its result follows as an origin message. */
  async initOrigin(): Promise<void> {
    const wait = await this.openFocusWait('focus.initOrigin', true);
    void this.settleOrigin(wait);
    try {
      await this.ext.deviceCommandPort.moveFocusTo({ z: PLANE_Z, autoHome: true });
    } catch (error) {
      this.log('initOrigin send failed', failureText(error), { settled: wait.settled });
      // The answer got lost, but the machine has already reported the result. "aborted" only means that it was lost.
      if (wait.settled && (await wait.outcome) !== 'aborted') return;
      wait.settle('aborted');
      raiseCommonError(LR310_BRIDGE_ERRORS.FOCUS_CONTROL_FAILED);
    }
    if (!wait.settled) this.hooks.onHomingStarted();
  }

  private async settleOrigin(wait: FocusWait): Promise<void> {
    const outcome = await wait.outcome;
    this.log('initOrigin ended', outcome);
    if (outcome === 'aborted') return;
    const { device } = this.ext;
    const reached = outcome === 'finished' ? await this.verifyZ(PLANE_Z) : { ok: false };
    // A machine that was disconnected meanwhile may have lost its home.
    if (this.ext.device !== device) return;
    const missed = wait.sawStarted || wait.homeFinished ? 'elsewhere' : 'lost';
    this.hooks.onOriginSettled(reached.ok ? 'atPlane' : missed, reached.z);
  }

  /** Settles when the head has arrived. A second tap shares the first move, as another one would break that off. */
  focusToThickness(thickness: unknown): Promise<void> {
    return this.focusTo(String(thicknessToZ(thickness)));
  }

  private readonly focusTo = singleFlightByKey(async (target: string): Promise<void> => {
    const z = Number(target);
    const wait = await this.openFocusWait('focus.focusToThickness', false);
    try {
      await this.ext.deviceCommandPort.moveFocusTo({ z, autoHome: true });
    } catch (error) {
      this.log('focus send failed', failureText(error), { settled: wait.settled });
      if (!wait.settled) {
        wait.settle('superseded');
        raiseCommonError(LR310_BRIDGE_ERRORS.FOCUS_CONTROL_FAILED);
      }
    }
    const outcome = await wait.outcome;
    // The user has set the focus by hand, so the machine is not at fault.
    if (wait.panelPressed) raiseCommonError(LR310_BRIDGE_ERRORS.FOCUS_ABORTED_BY_PANEL);
    if (outcome !== 'finished' || !(await this.verifyZ(z)).ok) {
      this.log('focus failed', { outcome, z });
      raiseCommonError(LR310_BRIDGE_ERRORS.FOCUS_CONTROL_FAILED);
    }
  });

  // What the machine reports.

  resolveFocusCmd(outcome: 'finished' | 'stopped'): void {
    if (this.wait?.take(outcome) === false) this.log('outcome of a former move dropped', outcome);
  }

  /** From now on, every reported end belongs to this move. */
  noteFocusStarted(): void {
    if (this.wait) Object.assign(this.wait, { staleDone: 0, sawStarted: true });
  }

  noteHomeFinished(): void {
    if (this.wait) this.wait.homeFinished = true;
  }

  notePanelButtonPressed(): void {
    const { wait } = this;
    if (!wait?.sawStarted) return;
    wait.panelPressed = true;
    wait.settle('stopped');
  }

  abortPending(): void {
    this.wait?.settle('aborted');
  }

  /** The head is on its way to where the app has sent it. */
  get isMoving(): boolean {
    return this.wait !== undefined;
  }

  isInitOriginInFlight(): boolean {
    return this.wait?.isInitOrigin ?? false;
  }

  /** Asks whether the machine is free. Nothing else may begin meanwhile. */
  private async openFocusWait(tag: string, isInitOrigin: boolean): Promise<FocusWait> {
    const { ext } = this;
    if (ext.isInitiatingOrigin || ext.turns.isAt('make')) raiseCommonError(LR310_BRIDGE_ERRORS.DEVICE_BUSY);
    // Begins at once, as the machine stops the move before this one by itself.
    const run = ext.runs.begin(MOVE, { second: 'beside', waits: true });
    try {
      await deviceGate(ext, { tag });
      // The user may have left the machine meanwhile.
      run.signal.throwIfAborted();
    } catch (error) {
      await run.end();
      throw error;
    }
    const former = this.wait;
    former?.settle('superseded');
    const wait = new FocusWait(isInitOrigin, former ? former.staleDone + 1 : 0, (settled) => {
      if (this.wait === settled) this.wait = undefined;
    });
    this.wait = wait;
    void wait.outcome.then(() => run.end());
    return wait;
  }

  /** Whether the head has reached its target. If the machine doesn't tell, its report of the end counts. */
  private async verifyZ(target: number): Promise<{ ok: boolean; z?: number }> {
    try {
      const z = await this.ext.deviceCommandPort.getFocusCoord();
      const ok = Math.abs(z - target) <= Z_TOLERANCE;
      if (!ok) this.log('the head missed its target', { z, target });
      return { ok, z };
    } catch (error) {
      this.log('coord failed', failureText(error));
      return { ok: true };
    }
  }

  private log(...values: unknown[]): void {
    this.ext.logInfo('[focus]', ...values);
  }
}

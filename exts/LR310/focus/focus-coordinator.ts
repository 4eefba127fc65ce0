import { failureText } from '@/common/failure-text';
import { singleFlightByKey } from '@/common/timing';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { MOVE } from '@/ext-framework/core/runs/machine-run';
import { LR310_BRIDGE_ERRORS } from '../bridge-errors';
import type { Lr310Ext } from '../device/lr310-ext';
import { deviceGate } from '../wire/device-checks';
import { FocusWait } from './focus-wait';
import { PLANE_Z, thicknessToZ } from './thickness';

/** So far from its target the head may stand, in mm. */
const Z_TOLERANCE = 0.5;

/** The machine knows where its head stands, at the plane or elsewhere, or it doesn't. */
export type HomingEnd = 'atPlane' | 'elsewhere' | 'lost';

export interface FocusHooks {
  /** `z` is where the head stands, if it tells. */
  onOriginSettled(end: HomingEnd, z?: number): void;
  onHomingStarted(): void;
}

/** Moves the head, and waits for what the machine reports: late reports of older moves must not count. */
export class Lr310FocusCoordinator {
  private wait?: FocusWait;

  constructor(
    private readonly ext: Lr310Ext,
    private readonly hooks: FocusHooks,
  ) {}

  /** A machine that does not tell is not sent through a needless homing. */
  async isHomed(): Promise<boolean> {
    try {
      return await this.ext.deviceCommandPort.hasHomed();
    } catch (error) {
      this.log('has_homed failed', failureText(error));
      return true;
    }
  }

  /** Completes once the machine has accepted it; how the homing ends comes as an origin message. */
  async initOrigin(): Promise<void> {
    const wait = await this.openFocusWait('focus.initOrigin', true);
    void this.settleOrigin(wait);
    try {
      await this.ext.deviceCommandPort.moveFocusTo({ z: PLANE_Z, autoHome: true });
    } catch (error) {
      this.log('initOrigin send failed', failureText(error), { settled: wait.settled });
      // The machine has reported the outcome before its answer was missed. One that is lost has reported none.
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
    // One that is lost meanwhile may come back without its home.
    if (this.ext.device !== device) return;
    const missed = wait.sawStarted || wait.homeFinished ? 'elsewhere' : 'lost';
    this.hooks.onOriginSettled(reached.ok ? 'atPlane' : missed, reached.z);
  }

  /** Completes when the head has arrived. The second of two taps would break off the first, and take its end for its own. */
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
    // The user has set the focus by hand, which is no fault of the machine.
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

  /** From now on every outcome belongs to this move. */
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

  /** Nothing else begins while the machine is asked whether it is free. */
  private async openFocusWait(tag: string, isInitOrigin: boolean): Promise<FocusWait> {
    const { ext } = this;
    if (ext.isInitiatingOrigin || ext.turns.isAt('make')) raiseCommonError(LR310_BRIDGE_ERRORS.DEVICE_BUSY);
    // The machine stops the move before it by itself.
    const run = ext.runs.begin(MOVE, { second: 'beside', waits: true });
    try {
      await deviceGate(ext, { tag });
      // Its user may have left it meanwhile.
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

  /** When the head does not tell where it stands, its report decides. */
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

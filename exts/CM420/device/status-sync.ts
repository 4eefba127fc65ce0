/*
 * Turns the work states and actions that the machine reports into `currentStatus` in the device
 * info. Both ways show the event to the walk-border session before they write the stage. A
 * deferred idle report starts a timer, which any report that isn't deferred clears.
 */
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { decideStatus, stageOfAction, stageOfWorkState } from '../states';
import type { Cm420Ext } from './cm420-ext';
import type { Cm420Info } from './cm420-info';

/** For so long an idle machine may still go on with its job. */
const IDLE_DELAY_MS = 2500;

/** Makes the job's stage of what the machine reports to be at. */
export class StatusSync {
  private idleTimer?: ReturnType<typeof setTimeout>;

  constructor(private readonly ext: Cm420Ext) {}

  take(workState: string, patch: Cm420Info = {}): void {
    const { ext } = this;
    const { stage } = ext.processManager.state;
    const isBack = workState !== '' && stage === 'DISCONNECT';
    // After a lost connection, any non-empty state shows that the machine is back, so one without
    // a stage of its own counts as IDLE.
    const event = stageOfWorkState(workState) ?? (isBack ? 'IDLE' : undefined);
    ext.applyWalkBorderWeakLaser(ext.walkBorderSession.take(event));
    const decision = decideStatus(event, stage);
    if (decision === 'DEFER') {
      ext.updateDeviceInfo(patch);
      // A second deferred report doesn't restart the timer: if it comes after 1000 ms, IDLE is
      // still set at 2500 ms.
      this.idleTimer ??= setTimeout(() => {
        this.idleTimer = undefined;
        ext.updateDeviceInfo({ currentStatus: 'IDLE' });
      }, IDLE_DELAY_MS);
      return;
    }
    // Must come before the update, or a timer still waiting would later put IDLE over the newer
    // stage.
    this.clear();
    ext.updateDeviceInfo(decision === 'APPLY' ? { ...patch, currentStatus: event } : patch);
  }

  takeAction(action: string): void {
    const { ext } = this;
    const event: MachineState | undefined = stageOfAction(action);
    if (!event) return;
    ext.applyWalkBorderWeakLaser(ext.walkBorderSession.take(event));
    this.clear();
    ext.updateDeviceInfo({ currentStatus: event });
  }

  clear(): void {
    clearTimeout(this.idleTimer);
    this.idleTimer = undefined;
  }
}

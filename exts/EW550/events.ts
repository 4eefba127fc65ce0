import { ExtEvents } from '@/ext-framework/core/state/ext-events';
import type { Ew550Ext } from './ew550-ext';

export class Ew550Events extends ExtEvents<Ew550Ext> {
  /** The native screens have already got the machine's own record. */
  protected override tellNativeSide(): void {}

  /** Ends all waits for the machine. */
  override onDisconnect(reason: unknown = ''): void {
    super.onDisconnect(reason);
    this.ext.firmware.noteLostLink();
    this.ext.calibration.closeVacuumCalibrationOnDisconnect();
    this.ext.closeFontSupplementOnDisconnect();
  }
}

import { watch } from 'vue';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

const HELD = 'PAUSE_PROCESS';

/**
 * Tells the pauses of this app from all others. Who has held a machine by its button or by another phone may have his hands
 * in it, so it must not go on from afar.
 */
export class OwnPause {
  private isHeldHere = false;

  constructor(private readonly ext: Pick<DeviceExtBase, 'deviceInfo'>) {
    watch(
      () => ext.deviceInfo.currentStatus,
      (status) => {
        if (status !== HELD) this.isHeldHere = false;
      },
      { flush: 'sync' },
    );
  }

  /** Where the machine stands still already, a pause changes nothing. */
  async hold(pause: () => Promise<unknown>): Promise<void> {
    const wasHeld = this.ext.deviceInfo.currentStatus === HELD;
    await pause();
    this.isHeldHere ||= !wasHeld;
  }

  /** The machine stands still by something else. */
  get isOthers(): boolean {
    return !this.isHeldHere && this.ext.deviceInfo.currentStatus !== 'START_PROCESS';
  }
}

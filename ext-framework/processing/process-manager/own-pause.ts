import { watch } from 'vue';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

const HELD = 'PAUSE_PROCESS';

/**
 * Distinguishes the pauses of this app from all others. A user who has paused the machine by its button or by another phone
 * may have his hands in it, so this phone must not continue the job.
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

  /** If the machine is paused already, this pause changes nothing. */
  async hold(pause: () => Promise<unknown>): Promise<void> {
    const wasHeld = this.ext.deviceInfo.currentStatus === HELD;
    await pause();
    this.isHeldHere ||= !wasHeld;
  }

  /** The machine was paused by somebody else. */
  get isOthers(): boolean {
    return !this.isHeldHere && this.ext.deviceInfo.currentStatus !== 'START_PROCESS';
  }
}

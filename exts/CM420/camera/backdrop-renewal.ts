import { startLimit } from '@/common/timing';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { isOtherCurrent } from '@/ext-framework/core/state/current-machine';
import type { Cm420Ext } from '../device/cm420-ext';

/** After its work the machine may be given the next job at once, which a new picture would delay. So that waits this long. */
const REST_MS = 3000;
/** The checks of a job may take this long. Nobody tells here whether they have refused it. */
const CHECKS_MS = 30_000;

/**
 * Tells the native editor that the lid was closed. It takes a new picture of the bed at once, as the user may have moved his
 * piece. The machine refuses that while it works, so the editor is then told again afterwards.
 */
export class BackdropRenewal {
  private endWait?: () => void;

  constructor(private readonly ext: Cm420Ext) {}

  noteLidClosed(): void {
    const { ext } = this;
    this.endWait?.();
    if (!ext.connected)
      return void ext.once('connected', () => ext.deviceInfo.lidState || this.noteLidClosed());
    if (!this.isFree) this.awaitRest();
    // During a frame the user is expected to move his piece, so he needs no message that the picture was refused.
    if (!ext.frame.session.active) ext.alarms.reportLidClosed();
  }

  /** The editor only takes pictures of the current machine's bed, and only over the LAN. */
  private get isFree(): boolean {
    const { ext } = this;
    const { isInUse, isMoving, frame, processManager } = ext;
    const isBusy = isInUse || isMoving || frame.session.active || processManager.isUploading;
    return !(isBusy || isOtherCurrent(ext) || isCloudOnlyLink(ext));
  }

  private awaitRest(ms = REST_MS): void {
    const { ext, isFree: wasFree } = this;
    const { count } = ext.orders;
    this.endWait = startLimit(ms, () => {
      if (!ext.connected) return void ext.once('connected', () => this.awaitRest());
      if (count !== ext.orders.count && ext.orders.isOpen) return this.awaitRest(CHECKS_MS);
      // An open lid will be closed again.
      if (!wasFree || !this.isFree || ext.deviceInfo.lidState) return this.awaitRest();
      ext.alarms.reportLidClosed();
    });
  }
}

import { watch } from 'vue';
import { startLimit } from '@/common/timing';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** By then the host has taken another machine's photo away. */
const WAIT_MS = 1000;

/** Has the bed photographed anew below the design: what lies there may have changed while nobody was connected. */
export class BackdropRenewal {
  private endWait?: () => void;

  constructor(private readonly ext: SabloMaxDevice) {}

  /** `wasShown` is for a photo that the host takes away meanwhile. */
  begin(wasShown = false): void {
    this.end();
    this.endWait = startLimit(WAIT_MS, () => this.renew(wasShown));
  }

  end(): void {
    this.endWait?.();
  }

  private renew(wasShown: boolean): void {
    const { ext } = this;
    const { isBackgroundDisplay, instanceId } = ext.appContext;
    if (!ext.connected || !(wasShown || isBackgroundDisplay) || instanceId !== ext.instanceId) return;
    // The machine would refuse the photo, and its head stands elsewhere behind that.
    if (['AUTOFOCUS', 'MEASURE'].includes(ext.deviceInfo.currentStatus ?? ''))
      return void this.begin(wasShown);
    if (!isCloudOnlyLink(ext)) return void ext.camera.renewBackdrop();
    // The cloud brings no photos, but may be there ahead of the LAN.
    this.endWait = watch(
      () => ext.deviceInfo.localConnected,
      () => this.begin(wasShown),
      { once: true },
    );
  }
}

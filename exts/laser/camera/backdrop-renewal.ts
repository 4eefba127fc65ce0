import { watch } from 'vue';
import { startLimit } from '@/common/timing';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { afterWork } from '@/ext-framework/core/runs/after-work';
import { isLidOpen } from '../checks/lid-and-link';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** After this time, in ms, the host has removed another machine's photo. */
const WAIT_MS = 1000;

/** Photographs the bed again for the picture below the design, as things may have changed while nobody was connected. */
export class BackdropRenewal {
  private endWait?: () => void;

  constructor(private readonly ext: SabloMaxDevice) {}

  /** `wasShown` is for a photo that the host removes meanwhile. */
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
    // While it focuses, the machine would refuse the photo, and afterwards its head stands elsewhere. Until it has told its
    // state, it may be at work.
    if (['AUTOFOCUS', 'MEASURE', 'DISCONNECT'].includes(ext.deviceInfo.currentStatus ?? ''))
      return void this.begin(wasShown);
    // It refuses the photo while it works, and afterwards the user would still see the bed as it was before the connection.
    const isAtWork = () => ext.isInUse;
    if (isAtWork()) return void afterWork(ext, () => this.begin(wasShown), isAtWork);
    // Photos need the LAN, which may come later than the cloud. And the camera hangs on the lid, which the user opens after a
    // job to take his piece out.
    if (!isCloudOnlyLink(ext) && !isLidOpen(ext)) return void ext.camera.renewBackdrop();
    this.endWait = watch(
      [() => ext.deviceInfo.localConnected, () => isLidOpen(ext)],
      () => this.begin(wasShown),
      { once: true },
    );
    // The lid also counts as open if the answer about it got lost.
    void ext.reader.renewPart('gapStatus');
  }
}

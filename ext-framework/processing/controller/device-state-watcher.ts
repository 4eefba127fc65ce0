/*
 * Turns two events of the extension into refs that a page can bind to. It listens from its
 * construction until `destroyDeviceStateEvent` is called, so the owner has to call that at the
 * end.
 */
import { type Ref, ref } from 'vue';
import type { DeviceInfo } from '../../contract/device-info';
import { FRAMING_STATES } from '../../contract/job-stages';
import type { ProcessingExt } from './processing-ext';

/** The state of the machine that pages follow. */
export class DeviceStateWatcher {
  readonly walkBorderTipModalVisible = ref(false);
  readonly isFrameMode = ref(false);
  readonly currentStatus: Ref<string> = ref('IDLE');

  constructor(private readonly ext: ProcessingExt) {
    ext.on('UPDATE_WALK_BORDER_TIP_MODAL_VISIBLE', this.showTip, this);
    ext.on('UPDATE_DEVICE_INFO', this.showStatus, this);
  }

  private showTip(isVisible: boolean): void {
    this.walkBorderTipModalVisible.value = isVisible;
  }

  /**
   * A report without a status counts as "IDLE", which also resets a status shown before.
   */
  private showStatus({ currentStatus = 'IDLE' }: DeviceInfo): void {
    this.currentStatus.value = currentStatus;
    this.isFrameMode.value = FRAMING_STATES.includes(currentStatus);
  }

  /**
   * Passes the same methods and context as the constructor did, so that exactly those listeners
   * are removed.
   */
  destroyDeviceStateEvent(): void {
    this.ext.off('UPDATE_WALK_BORDER_TIP_MODAL_VISIBLE', this.showTip, this);
    this.ext.off('UPDATE_DEVICE_INFO', this.showStatus, this);
  }
}

import { heldStages } from '@/ext-framework/contract/job-stages';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** Button numbers, as in the definitions. */
const PEDAL = '5';

const ENCLOSURE_TIP = 'device.sablomax.enclosure_turn_enclosure';

/** The pedal starts a job. With the lid open the machine ignores it without a word, so the user is told why. */
export function onShortPress(ext: SabloMaxDevice, { type, info }: DeviceReport): undefined {
  ext.logInfo('SHOERT_PRESS', type, info);
  const button = ext.config.buttonTypeMap[String(info)] ?? '';
  ext.emit('SHOERT_PRESS', button);
  const { gapCheckWithKey, gapCheck, gapClose, currentStatus } = ext.deviceInfo;
  if (button !== PEDAL || !gapCheckWithKey || gapCheck || gapClose) return;
  if (heldStages.includes(currentStatus ?? '')) warnOnAllScreens(ext, ENCLOSURE_TIP, 'warning');
}

export function onLongPress(ext: SabloMaxDevice, { type, info }: DeviceReport): undefined {
  ext.logInfo('LONG_PRESS', type, info);
  ext.emit('LONG_PRESS', ext.config.buttonTypeMap[String(info)] ?? '');
}

export function onPressDown(ext: SabloMaxDevice, report: DeviceReport): undefined {
  ext.logInfo('PRESS_DOWN', report);
}

/** The buttons with which the user focuses by hand. */
const FOCUS_BUTTONS = ['3', '4'];
const MESSAGE_PAUSE_MS = 5000;

/**
 * After a focus by hand a new photo is offered: the last one was taken at another height of the head, and no longer fits the
 * bed.
 */
export function onPressUp(ext: SabloMaxDevice, { info }: DeviceReport): undefined {
  ext.logInfo('PRESS_UP');
  const button = String(info);
  if (!FOCUS_BUTTONS.includes(button)) return;
  // Some models give one of these numbers to the button that starts and ends their jobs.
  if (!Object.hasOwn(ext.config.buttonTypeMap, button)) ext.jobHeight.noteFocus();
  if (!ext.appContext.isBackgroundDisplay) return;
  const now = Date.now();
  if (now - ext.photoOfferedAt < MESSAGE_PAUSE_MS) return;
  ext.photoOfferedAt = now;
  void offerNewPhoto(ext);
}

async function offerNewPhoto(ext: SabloMaxDevice): Promise<void> {
  const { extUi } = await import('@/ext-framework/widgets/ext-ui');
  const toast = extUi.showToast({
    msg: 'device.lr320.manually_focusing_success',
    type: 'html',
    linkTips: 'device.lr320.focusing_success_button',
    addSpace: true,
    duration: 3000,
    bckWhiteColor: ext.isMobile,
    openCb() {
      toast.close();
      void ext.camera.retakeBackdrop();
    },
  });
}

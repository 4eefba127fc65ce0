/*
 * Brings a safety alert to the user by one of two ways: under `KWS` only its kind and the names
 * from `nameOf` go out as an event, elsewhere its texts are translated and shown in a dialog.
 */
import { showDialog } from '@ovd/ui';
import { hostPage } from '@/ext-framework/contract/host-page';
import { nameOf } from '@/ext-framework/core/messages/device-alarm';
import { translate } from '@/ext-framework/widgets/translate';
import type { LaserWith } from '../device/laser-with';
import { KEY_NAME } from './start-checks';

const DOOR_NAME = '互锁装置';
const UNDERSTOOD = '我知道了';

/**
 * The name is put in before translation, so the finished sentence is the key, not a pattern with a
 * gap.
 */
const stoppedBy = (name: string) => ({
  title: `${name}异常`,
  message: `${name}检测异常，为确保安全已停止加工。`,
  confirmButtonText: UNDERSTOOD,
});

/** The texts are also the keys of their translations. */
const alerts = {
  machineLock: stoppedBy(KEY_NAME),
  safetyDoor: stoppedBy(DOOR_NAME),
  emergencyStop: {
    title: '设备已进入急停保护状态',
    message:
      '为了确保操作安全，请立即执行断电操作，并检查急停触发的原因。在确认设备正常后，旋开急停和按下复位，再重新上电继续使用。',
    confirmButtonText: 'device.modal.confirm',
  },
};

type SafetyAlert = keyof typeof alerts;

/** The native side has its own screens for these. */
export function showSafetyAlert(ext: LaserWith, kind: SafetyAlert): void {
  if (hostPage.KWS) {
    ext.emitExtMsg('ext:md:safetyAlert', { kind, ...nameOf(ext) });
    return;
  }
  const { title, message, confirmButtonText } = alerts[kind];
  // Nobody waits for the dialog; the catch keeps its rejection from surfacing as unhandled.
  showDialog({
    title: `${ext.shownName}: ${translate(title)}`,
    message: translate(message),
    confirmButtonText: translate(confirmButtonText),
    showCancelButton: false,
    gauss: true,
  }).catch(() => undefined);
}

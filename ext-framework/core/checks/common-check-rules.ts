import { hostPage } from '../../contract/host-page';
import type { DeviceExtBase } from '../base/device-ext-base';
import { trackEvent } from '../log/track-event';
import { askUser } from './ask-user';
import type { CheckRule } from './check-chain';
import { CommonError, raiseCommonError } from './common-error';

/** The device is connected through the cloud, but not over the LAN. */
export function isCloudOnlyLink({ connector }: Pick<DeviceExtBase, 'connector'>): boolean {
  return Boolean(connector?.isCloudConnected && !connector.isLocalConnected);
}

/** Programs and photos aren't sent through the cloud. And without the LAN, the user may be far from the machine. */
export function assertInLan(ext: Pick<DeviceExtBase, 'connector'>): void {
  if (isCloudOnlyLink(ext)) raiseCommonError(CommonError.CLOUD_ONLY);
}

/** The checks of the connection and of the flame alarm. */
export const commonCheckRules = {
  connect: { check: ({ connected }) => !connected },
  cloudOnlyBlocked: { check: isCloudOnlyLink },
  flammability: {
    async check(ext) {
      await ext.renewSettings();
      if (ext.checkIsFlameAlarmOpen() || !ext.checkIsFlammability()) return false;
      // The native side asks the user by itself.
      if (hostPage.KWS) return true;
      ext.isShowingFlammability = true;
      try {
        return !(await isFlameRiskSettled(ext));
      } finally {
        ext.isShowingFlammability = false;
      }
    },
  },
} satisfies Record<string, CheckRule>;

const CONNECT_FIRST = 'device.status.please_connect_device';

/** The user either goes on without the flame alarm, or has it switched on. */
async function isFlameRiskSettled(ext: DeviceExtBase): Promise<boolean> {
  const message = 'device.flame_alarm.detected.content';
  const answer = await askUser(ext, {
    title: 'device.flame_alarm.detected.title',
    message,
    confirm: 'device.flame_alarm.detected.positive_text',
    cancel: 'device.flame_alarm.detected.negative_text',
  });
  if (answer === 'confirm') {
    if (!ext.connected) ext.message.info(CONNECT_FIRST);
    return ext.connected;
  }
  if (answer !== 'cancel') return false;
  trackEvent('dialogOperation', { name: 'safetyWarn', msg: ext.formatMsg(message), type: 'enableFire' });
  try {
    await ext.openFlameAlarm();
    return true;
  } catch (error) {
    if (String((error as Error | undefined)?.message).includes('Network Error')) {
      ext.message.info(CONNECT_FIRST);
    }
    return false;
  }
}

/*
 * Holds the rules that can refuse an action of the laser, keyed by check. A check answers true
 * when the action must not go on, and a handler, where there is one, tells the user or offers a
 * way out. Many checks only read the state last reported; those for the lid and the key renew a
 * reading that would refuse, so that a stale one doesn't block the user. The shared rules are
 * spread in first, so a rule below with the same key replaces the shared one.
 */
import { closeAllNotifications, openNotification } from '@ovd/ui';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { hostPage } from '@/ext-framework/contract/host-page';
import type { CheckRule } from '@/ext-framework/core/checks/check-chain';
import { commonCheckRules } from '@/ext-framework/core/checks/common-check-rules';
import { refusalOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import { offerToEnd } from '@/ext-framework/core/runs/offer-to-end';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { deviceErrorDescriptors } from '../series/alarms';
import type { DeviceCheckKey } from './check-keys';

type Rule = CheckRule<SabloMaxDevice>;

/**
 * Equals 3,221,225,472. The comparison is `>=`, so a job of exactly this size is refused too.
 */
const MAX_JOB_SIZE = 3 * 1024 ** 3;

/** The alarm tells the user, so the native side need not. */
export const refuseWith = (alarmOf: (ext: SabloMaxDevice) => DeviceException): Omit<Rule, 'check'> => ({
  // `isRefusal` comes after the spread, so it wins over a value in the alarm itself, and the
  // alarm's own object stays unchanged.
  handler: (ext) => ext.onReceiveError({ ...alarmOf(ext), isRefusal: true }),
  noNeedNativeToast: true,
});

const alarm = (name: keyof ReturnType<typeof deviceErrorDescriptors>) =>
  refuseWith((ext) => deviceErrorDescriptors(ext)[name]);

/** In the safety key mode the machine checks the key itself. */
export const isKeyMissing = ({ md, deviceInfo }: SabloMaxDevice): boolean =>
  !md?.supportAndEnable && deviceInfo.UsbKeyLockStatus === false;

const isFocusing = ({ deviceInfo }: SabloMaxDevice) => deviceInfo.currentStatus === 'AUTOFOCUS';

export const deviceCheckRules: Readonly<Partial<Record<DeviceCheckKey, Rule>>> = {
  ...commonCheckRules,

  gapClose: {
    async check(ext) {
      // Old firmware may report the switch as a number.
      const counts = () => Boolean(ext.deviceInfo.gapCheck) && !ext.deviceInfo.gapClose;
      // `counts` is a function so that it reads the state again after the renewal. With `gapCheck`
      // 1 and `gapClose` false it asks the machine; if `gapClose` is then true, the action passes.
      // A missing `gapClose` counts as open.
      if (counts()) await ext.reader.renewPart('gapStatus');
      const { gapCheck = false, gapClose = false } = ext.deviceInfo;
      ext.logInfo('====gapCheck', gapCheck, gapClose);
      return counts();
    },
    handler: askToCloseLid,
  },
  checkSize: { check: async (ext) => (await jobSize(ext)) >= MAX_JOB_SIZE },
  /** The job would be burnt out of focus, or too long. */
  calibration: {
    isOfJob: true,
    check: (ext) => {
      const { design } = ext.programs;
      // A design without a calibration passes, as there is nothing to compare.
      return design?.calibration !== undefined && design.calibration !== ext.calibrationFor(design);
    },
    handler: refusalOnAllScreens('device.process.calibrated_since'),
  },
  headHeight: {
    isOfJob: true,
    check: ({ jobHeight, programs }) => jobHeight.isWrongFor(programs.design),
    handler: refusalOnAllScreens('device.process.wrong_head_height'),
  },
  usbKeyLock: {
    async check(ext) {
      if (isKeyMissing(ext)) await ext.reader.renewPart('machineLock');
      return isKeyMissing(ext);
    },
  },
  mdMode: {
    async check(ext) {
      // Renewed on every check, not just before a refusal. Without `md` the rule passes.
      await ext.md?.renew();
      return Boolean(ext.md?.supportAndEnable);
    },
    handler: (ext) => void ext.message.warning('已启用权限控制钥匙，功能被禁用！'),
  },

  zAxisAbnormality: {
    check: ({ errorStatus }) => Boolean(errorStatus.zAxisAbnormality),
    ...alarm('zAxisAbnormality'),
  },
  uAxisAbnormality: {
    // The fault refuses only jobs that use this axis; `useUAxis` raises the same alarm without
    // that condition.
    check: ({ axisUsed, errorStatus }) => Boolean(axisUsed.U && errorStatus.uAxisAbnormality),
    ...alarm('uAxisAbnormality'),
  },
  useUAxis: {
    check: ({ errorStatus }) => Boolean(errorStatus.uAxisAbnormality),
    ...alarm('uAxisAbnormality'),
  },
  redLaserOverheated: {
    check: ({ lightUsed, errorStatus }) => Boolean(lightUsed.red && errorStatus.redLaserOverheated),
    ...alarm('redLaserOverheated'),
  },
  boardFan: { check: ({ errorStatus }) => Boolean(errorStatus.boardFan), ...alarm('boardFan') },

  isWorking: { check: (ext) => ext.isInUse || ext.orders.isSending('job') },
  isInGrave: { check: ({ isInGrave }) => isInGrave },
  focus: {
    check: isFocusing,
    handler(ext) {
      const end = async () => {
        // If ending the focus fails, the light stays as it is.
        await ext.control.endFocus();
        await ext.camera.showBed('user');
      };
      offerToEnd(ext, end, () => isFocusing(ext));
    },
  },
  measure: { check: ({ deviceInfo }) => deviceInfo.currentStatus === 'MEASURE' },
  hasBackGround: { check: ({ appContext }) => !appContext.isBackgroundDisplay },
};

/** If the size can't be read, the job is not refused. */
async function jobSize(ext: SabloMaxDevice): Promise<number> {
  try {
    const program = await ext.programs.find();
    // No program, no file or no size gives 0, which is below the limit.
    return (program && (await ext.fileHelper.statFile(program))?.size) || 0;
  } catch (error) {
    ext.logError('checkSize', error);
    return 0;
  }
}

/** The native side asks the user itself. Only machines that may run with an open lid offer to turn the check off. */
function askToCloseLid(ext: SabloMaxDevice): void {
  if (hostPage.KWS) return;
  if (ext.subType === '001') {
    ext.showGapModal();
    return;
  }
  // Repeated refusals would otherwise pile up their notifications.
  closeAllNotifications();
  const notification = openNotification({
    content: ext.formatMsg('device.process.gap_check_close_tips'),
    icon: 'msg-warning-colorful',
    btnText: ext.formatMsg('device.process.go_to_close'),
    onBtnClick: () => {
      // Not awaited: the notification closes at once, whatever becomes of the setting.
      void ext.deviceSettings.closeGapCheckFromHint();
      notification.close();
    },
  });
}

import { failureText } from '@/common/failure-text';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { askForMachine } from '@/ext-framework/core/checks/machine-question';
import { afterWork } from '@/ext-framework/core/runs/after-work';
import type { SabloMaxDevice } from '../device/sablo-max-device';

type Phone = Pick<SabloMaxDevice, 'appContext' | 'storage' | 'deviceInfo'>;

/** The next user of the phone may not know of it. */
export const userKeyOf = (name: string, { appContext, deviceInfo }: Omit<Phone, 'storage'>) =>
  [name, appContext.userInfo?.uid, deviceInfo.snCode].join(':');
const keyOf = (phone: Phone) => userKeyOf('flameAlarmOff', phone);

/** The user of this phone has decided whether the machine watches for flames. */
export function noteFlameAlarm(ext: Phone, isOn: boolean): void {
  ext.storage.set(keyOf(ext), !isOn);
}

export const isFlameAlarmWanted = (ext: Phone): boolean => !ext.storage.get(keyOf(ext), false);

/**
 * A calibration may have left the alarm off on another phone that never came back. Whoever finds it so, and has not
 * switched it off himself, is asked.
 */
export async function checkFlameAlarm(ext: SabloMaxDevice): Promise<void> {
  if (!isFlameAlarmWanted(ext)) return;
  try {
    // What is shown of the machine may be older.
    const configs = await ext.apis!.getConfigs!<LaserInfo | undefined>();
    if ((configs?.flameAlarm ?? true) || ext.runs.isUnderWay()) return;
    // It can't be switched on during a job, and that may be the calibration itself.
    if (ext.isInProcessing) afterWork(ext, () => void checkFlameAlarm(ext));
    else offerFlameAlarm(ext);
  } catch (error) {
    ext.logError('flame alarm', failureText(error));
  }
}

function offerFlameAlarm(ext: SabloMaxDevice): void {
  askForMachine(ext, {
    content: ext.formatMsg('device.lr320.flame_alarm_found_off', { name: ext.shownName }),
    positiveText: 'device.lr320.flame_alarm_switch_on',
    negativeText: 'device.lr320.flame_alarm_leave_off',
    act: () => ext.openFlameAlarm(),
    failure: 'device.lr320.flame_alarm_still_off',
    onRefused: () => noteFlameAlarm(ext, false),
    isDue: () => !ext.deviceInfo.flameAlarm,
  });
}

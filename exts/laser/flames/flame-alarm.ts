import { failureText } from '@/common/failure-text';
import { askPatiently } from '@/common/timing';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { askForMachine } from '@/ext-framework/core/checks/machine-question';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { afterWork } from '@/ext-framework/core/runs/after-work';
import type { SabloMaxDevice } from '../device/sablo-max-device';

type Phone = Pick<SabloMaxDevice, 'appContext' | 'storage' | 'deviceInfo'>;

/** A key for this user alone, as the next user of the phone may not know of the value. */
export const userKeyOf = (name: string, { appContext, deviceInfo }: Omit<Phone, 'storage'>) =>
  [name, appContext.userInfo?.uid, deviceInfo.snCode].join(':');
const keyOf = (phone: Phone) => userKeyOf('flameAlarmOff', phone);

/** Stores whether the user of this phone wants the machine to watch for flames. */
export function noteFlameAlarm(ext: Phone, isOn: boolean): void {
  ext.storage.set(keyOf(ext), !isOn);
}

export const isFlameAlarmWanted = (ext: Phone): boolean => !ext.storage.get(keyOf(ext), false);

/**
 * For a calibration on another phone, the alarm may have been switched off, and never on again. The user is asked, unless he
 * has switched it off himself.
 */
export async function checkFlameAlarm(ext: SabloMaxDevice): Promise<void> {
  if (!isFlameAlarmWanted(ext)) return;
  const { device } = ext;
  // The known settings of the machine may be out of date.
  const ask = () => ext.apis!.getConfigs!<LaserInfo | undefined>();
  try {
    // The next connection asks by itself.
    const configs = await askPatiently(ask, () => ext.device === device);
    if ((configs?.flameAlarm ?? true) || ext.runs.isUnderWay()) return;
    // During a job the alarm can't be switched on, and the job may be the calibration itself.
    if (ext.isInProcessing) afterWork(ext, () => void checkFlameAlarm(ext));
    else offerFlameAlarm(ext);
  } catch (error) {
    ext.logError('flame alarm', failureText(error));
  }
}

function offerFlameAlarm(ext: SabloMaxDevice): void {
  const failure = 'device.lr320.flame_alarm_still_off';
  // Native screens may cover the question, and jobs would burn on unwatched.
  showNativeWarning(ext, failure);
  askForMachine(ext, {
    content: ext.formatMsg('device.lr320.flame_alarm_found_off', { name: ext.shownName }),
    positiveText: 'device.lr320.flame_alarm_switch_on',
    negativeText: 'device.lr320.flame_alarm_leave_off',
    act: () => ext.openFlameAlarm(),
    failure,
    onRefused: () => noteFlameAlarm(ext, false),
    isDue: () => !ext.deviceInfo.flameAlarm,
  });
}

/*
 * Builds the dialog for an alarm that the user has to answer. The kind of alarm selects the
 * default picture and the buttons, the alarm itself supplies the texts and the code, and the error
 * help template joins them into the content.
 */
import type { AlarmType, DeviceException } from '../../contract/device-exception';
import type { DeviceExtBase } from '../base/device-ext-base';
import { errorHelpHtml } from './error-help';
import flameAlarm from './flame-alarm.svg?inline';

type Alarm = Pick<DeviceException, 'msg' | 'code' | 'faqUrl' | 'img'>;

/** A button that sends its event to the main view. */
export interface AlarmButton {
  title: string;
  event: { name?: string; payload: string };
}

export interface AlarmModal {
  isModal: true;
  isNotify: false;
  openTime: 'now';
  modal: { title: string; content: string; buttons: AlarmButton[] };
}

/** Picture and buttons by kind of alarm. */
export const alarmModalFooters: Record<
  AlarmType,
  (ext: DeviceExtBase, alarm: Alarm) => { picture: string; buttons: AlarmButton[] }
> = {
  // Both buttons send the alarm's code along, so the receiver can tell which alarm was answered.
  fire: ({ appContext: { t }, deviceContext: { projectEventNames } }, { code }) => ({
    picture: flameAlarm,
    buttons: [
      {
        title: t('device.flame_alarm.treatedFlame'),
        event: { name: projectEventNames.TreatedFlame, payload: code },
      },
      { title: t('device.flame_alarm.noFlame'), event: { name: projectEventNames.NoFlame, payload: code } },
    ],
  }),
};

/**
 * The alarm's msg is the stem of two message keys: "device.e1" gives "device.e1.title" and
 * "device.e1.content".
 */
export function buildAlarmModal(ext: DeviceExtBase, type: AlarmType, alarm: Alarm): AlarmModal {
  const { t } = ext.appContext;
  const { picture, buttons } = alarmModalFooters[type](ext, alarm);
  // The alarm's own help address and picture come first. If they are missing or empty, the address
  // from the config and the picture for the kind of alarm are used.
  const content = errorHelpHtml({
    content: t(`${alarm.msg}.content`),
    code: t('device.error.error_code', { code: alarm.code }),
    url: alarm.faqUrl || ext.config.supportUrls?.faqUrl,
    helpText: t('device.brisel.error.help_btn'),
    base64: alarm.img || picture,
  });
  const title = `${t(`${alarm.msg}.title`)}-${ext.shownName}`;
  return { isModal: true, isNotify: false, openTime: 'now', modal: { title, content, buttons } };
}

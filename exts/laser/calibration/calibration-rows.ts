/*
 * Builds one button row for each calibration that the model's config supports; the one for the
 * lights is there on every model. A click opens no page by itself except for the lights: the other
 * rows set a flag in the device info once the checks have passed.
 */
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { mayOpenBed } from './wizard/may-open-bed';
import { getRedBlueModelTexts } from './wizard/red-blue-pages';
import { showRedBlueModal } from './wizard/show-red-blue-modal';

/** The rows of the settings page that lead to the calibrations of the model. */
export function calibrationRows(ext: SabloMaxDevice): WidgetRecord[] {
  const { config, md } = ext;
  const row = (title: string, testid: string, click: () => void) =>
    WidgetBuilder.Button({
      labelProps: { title },
      value: ext.appContext.t('device.lr320.start_calibration'),
      size: 'small',
      testid,
      click,
    });
  // Without md, or if it gives no answer, the action is allowed. Only a definite refusal blocks
  // it.
  const isAllowed = (action: string) => md?.checkCanOperate(action) ?? true;
  return [
    row(getRedBlueModelTexts(ext).title, 'setting-start-calibration-btn', () => {
      if (isAllowed('redBlue')) showRedBlueModal(ext);
    }),
    ...(config.supportFocus
      ? [
          row('focus_calibration', 'setting-start-focus-btn', () => {
            // The order matters: if the action is refused, mayOpenBed isn't asked at all. It also
            // gets the engraving of the focus calibration, which the camera row has no counterpart
            // for.
            if (!isAllowed('focus') || !mayOpenBed(ext, ext.focusCalibration.engraving)) return;
            ext.updateDeviceInfo({ focusShow: true });
          }),
        ]
      : []),
    ...(config.supportConsistencyCalibration
      ? [
          row('t7k_consistency_calibration', 'setting-start-consistency-calibration-btn', () => {
            if (mayOpenBed(ext)) ext.updateDeviceInfo({ consistencyShow: true });
          }),
        ]
      : []),
  ];
}

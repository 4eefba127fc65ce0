/*
 * Builds the rows of a film printer's settings page as widget records for its identity, connection
 * and calibration. The functions keep no state and read the printer when they are called, so a
 * caller that runs them inside a computed value gets new rows when reactive fields change. The
 * buttons ask the printer for permission when they are pressed, not when the rows are built.
 */
import type { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import { card } from '@/ext-framework/widgets/settings-page/card';
import { nameRow } from '@/ext-framework/widgets/settings-page/name-row';
import type { DeviceSettingProps } from '@/ext-framework/widgets/settings-page/setting-page-props';
import { firmwareButton, serialRow } from '../../printer-core/setting-rows';
import type { CalibratedPrinter } from '../calibration/calibrated-printer';

/** What the settings page needs of a film printer. */
export interface SetUpPrinter extends CalibratedPrinter {
  firmware: FirmwareService;
  /** Also tells the user why not. */
  isCanUpgradeFirmware(): boolean;
}

type Page = DeviceSettingProps<SetUpPrinter>;

/**
 * Each part falls back to '--' by itself when it is missing or empty: a head type alone gives
 * 'I3200(C:-- ｜ W:--)'.
 */
function headsLine({ printHead, colorHeadSN, whiteHeadSN }: SetUpPrinter['deviceInfo']): string {
  return `${printHead || '--'}(C:${colorHeadSN || '--'} ｜ W:${whiteHeadSN || '--'})`;
}

export function identityCard({ ext }: Page): WidgetRecord {
  const { deviceInfo } = ext;
  return card([
    nameRow(ext),
    WidgetBuilder.Text({
      labelProps: { title: 'device.pv210.print_head' },
      content: headsLine(deviceInfo),
      direction: 'vertical',
    }),
    serialRow(ext),
  ]);
}

export function connectionCard({ ext, showFirmwareRedDot, checkUpdateFirmware }: Page): WidgetRecord {
  const { version, ip } = ext.deviceInfo;
  const hasAddress = ip && ip !== '0.0.0.0';
  return card([
    WidgetBuilder.Group(
      {
        showLabelContent: true,
        labelProps: {
          title: 'device.setting.firmware_version',
          labelTips: version,
          showRedDot: showFirmwareRedDot,
        },
      },
      [
        firmwareButton(ext, {
          id: 'updateFirmware',
          // Passed as a function, because the call may also show the user a message and must not
          // run while the rows are built.
          canCheck: () => ext.isCanUpgradeFirmware(),
          check: checkUpdateFirmware,
        }),
      ],
    ),
    WidgetBuilder.Label({
      title: 't7k_app.wifi_configuration',
      labelTips: hasAddress ? ip : 'device.common.not_configured',
      testid: 'setting-wifi-config-ip',
    }),
  ]);
}

export function calibrationRow({ ext }: Page): WidgetRecord {
  return WidgetBuilder.Button({
    labelProps: {
      title: 'device.pv210.automatic_calibration',
      tips: { message: 'device.pv210.calibration_image_complete' },
    },
    value: ext.appContext.t('device.pv210.calibrate'),
    cellStyle: 'ptb-20',
    size: 'tiny',
    testid: 'setting-calibrate-btn',
    click() {
      if (ext.isDeviceAvailable({ action: 'calibration' })) ext.calibration.toggleCalibrationModal(true);
    },
  });
}

/*
 * Turns the accessory upgrade status into one settings button and runs the update dialogue behind
 * it. The row holds no state of its own: it reads the status while it is built, so the caller has
 * to build it again to show new progress. A click asks for the latest version, lets the user
 * confirm with the release notes in view, and then starts the update.
 */
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isCommonError } from '../../core/checks/common-error';
import { FirmwareUpdateStep } from '../../firmware/firmware-update';
import { releaseNotes } from '../../firmware/wizard/use-firmware-wizard';
import { WidgetBuilder } from '../../widgets/form/widget-builder';
import type { WidgetRecord } from '../../widgets/form/widget-props';
import { translate } from '../../widgets/translate';
import { userConfirms } from '../../widgets/user-confirms';
import type { AccessoryUpdateStatus, PurifierRecord } from '../accessory-service';

const { DOWNLOAD, UPLOAD, SUCCESS, FAILED } = FirmwareUpdateStep;

/**
 * A code without an entry gives undefined, and offerUpdate then falls back to its general text.
 */
const refusals: Partial<Record<string, string>> = {
  COMMON_BUSY: 'device.firmware.busy_tips',
  COMMON_FIRMWARE_UPGRADING: 'device.firmware.busy_tips',
  COMMON_CLOUD_ONLY: 't7k_app.available_processing_equipment',
  COMMON_DISCONNECTED: 'device.plugin.disconnected_please_check',
};

/** Shows the purifier's firmware version, and offers a newer one. */
export function purifierFirmwareRow(ext: DeviceExtBase, { purifierVersion }: PurifierRecord): WidgetRecord {
  // ext.accessories has to exist before this row is built, as the assertion checks nothing at run
  // time.
  const status = ext.accessories!.firmwareUpgrade.status() as AccessoryUpdateStatus;
  // SUCCESS and FAILED don't count as running, so the button can be used again after either.
  const isRunning = status.step === DOWNLOAD || status.step === UPLOAD;
  return WidgetBuilder.Button({
    labelProps: {
      title: 'device.setting.firmware_version',
      labelTips: purifierVersion || '-',
      bottomTips: progressText(status),
      testid: 'setting-purifier-firmware-version',
    },
    value: translate(isRunning ? 'app_v2_1_x.updating' : 'device.setting.check_firmware'),
    size: 'small',
    disabled: isRunning,
    testid: 'setting-purifier-update-btn',
    click: () => offerUpdate(ext),
  });
}

/**
 * A missing progress reads as 0 percent.
 */
function progressText({ step, progress: percent = 0, error }: AccessoryUpdateStatus): string | undefined {
  if (step === DOWNLOAD) return translate('ipad.firmware.downloading', { percent });
  if (step === UPLOAD) return translate('device.firmware.updating_tip1', { percent });
  if (step === SUCCESS) return 'device.firmware.update_success';
  if (step !== FAILED) return undefined;
  return error === 'download' ? 'device.firmware.download_fail' : 'device.firmware.failed';
}

async function offerUpdate(ext: DeviceExtBase): Promise<void> {
  const { appContext, message } = ext;
  try {
    const { shouldUpdate, latestVersion, changeLog } = await ext.checkAccessoryFirmwareHasUpdate();
    if (!shouldUpdate) {
      message.info('device.firmware.latest_firmware');
      return;
    }
    const isConfirmed = await userConfirms({
      title: translate('device.firmware.need_update_firmware', { latestVersion }),
      message: releaseNotes(changeLog, appContext.localLang),
      confirmButtonText: translate('device.firmware.update_now'),
      cancelButtonText: translate('device.common.cancel'),
    });
    // Awaited inside the try, so a rejected start also reaches the catch below.
    if (isConfirmed) await ext.startAccessoryFirmwareUpdate();
  } catch (error) {
    ext.logError('purifier firmware', error);
    // COMMON_BUSY gives the busy tip, for example, while an error that isn't a common one gives
    // 'setting.check_update_fail'.
    const text = isCommonError(error) ? refusals[error.code] : undefined;
    message.error(text ?? 'setting.check_update_fail');
  }
}

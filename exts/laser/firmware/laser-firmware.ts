import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { waitEvent } from '@/ext-framework/core/reports/event-waiter';
import { AccessoryFirmwareId } from '@/ext-framework/firmware/accessory-firmware';
import { excludeAccessoryFirmware } from '@/ext-framework/firmware/check-result';
import { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** A focus that takes longer, in ms, was left by a phone that is gone. */
const FOCUS_MS = 60_000;

/** For all lasers. Their accessories are asked for together with them. */
export class LaserFirmware extends FirmwareService {
  override useMultiPackages = true;
  override downloadGuardOptions = {};

  /** Waits for another phone's focus: the installation would cut that off, and leave its measuring light on. */
  protected override async assertNoJob(): Promise<void> {
    const { ext } = this;
    const isOver = () => !['AUTOFOCUS', 'MEASURE'].includes(ext.deviceInfo.currentStatus ?? '');
    if (!isOver()) {
      const told = waitEvent(ext, 'UPDATE_DEVICE_INFO', { condition: isOver, timeout: FOCUS_MS });
      await told.promise.catch(() => undefined);
    }
    await super.assertNoJob();
  }
}

/** The purifier is updated on a page of its own. */
export async function checkLaserFirmware(ext: SabloMaxDevice): Promise<FirmwareCheckResult | null> {
  const found = await ext.firmware.checkHasUpdate();
  const result = excludeAccessoryFirmware(found, [AccessoryFirmwareId.BigPurifier]);
  const { shouldUpdate, latestVersion, files } = result ?? {};
  ext.logInfo('fm:checkFirmwareHasUpdate', { shouldUpdate, latestVersion, files: files?.length });
  return result;
}

/** Settles once the update has begun. `fmUpdateStatus` shows its progress. */
export async function startLaserUpdate({ firmware }: SabloMaxDevice): Promise<void> {
  if (await firmware.run.isInstalling()) raiseCommonError(CommonError.FIRMWARE_UPGRADING);
  void firmware.run.start();
}

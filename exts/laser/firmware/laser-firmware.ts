import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { AccessoryFirmwareId } from '@/ext-framework/firmware/accessory-firmware';
import { excludeAccessoryFirmware } from '@/ext-framework/firmware/check-result';
import { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** Of all lasers: their accessories are asked for with them. */
export class LaserFirmware extends FirmwareService {
  override useMultiPackages = true;
  override downloadGuardOptions = {};
}

/** The purifier is updated on a page of its own. */
export async function checkLaserFirmware(ext: SabloMaxDevice): Promise<FirmwareCheckResult | null> {
  const found = await ext.firmware.checkHasUpdate();
  const result = excludeAccessoryFirmware(found, [AccessoryFirmwareId.BigPurifier]);
  const { shouldUpdate, latestVersion, files } = result ?? {};
  ext.logInfo('fm:checkFirmwareHasUpdate', { shouldUpdate, latestVersion, files: files?.length });
  return result;
}

/** Answers once the update has begun; how it goes stands in `fmUpdateStatus`. */
export async function startLaserUpdate({ firmware }: SabloMaxDevice): Promise<void> {
  if (await firmware.run.isInstalling()) raiseCommonError(CommonError.FIRMWARE_UPGRADING);
  void firmware.run.start();
}

import { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import { standardWay, type UpdateWay } from '@/ext-framework/firmware/update-ways';

/** With the old protocol, the versions of the machine and its accessories come in one list. */
export class FennowMaxFirmware extends FirmwareService {
  override useMultiPackages = true;
  override way: UpdateWay = { ...standardWay, isInstalling: ({ data }) => data.isUpdateFirmware === true };

  override async getCurrentFirmwareVersion(): Promise<string | undefined> {
    const version = (await super.getCurrentFirmwareVersion()) as unknown;
    return Array.isArray(version) ? version[0]?.contentVersion : (version as string | undefined);
  }
}

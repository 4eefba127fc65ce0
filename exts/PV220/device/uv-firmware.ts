import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { AccessoryFirmwareId } from '@/ext-framework/firmware/accessory-firmware';
import type { DownloadedFirmware } from '@/ext-framework/firmware/accessory-hooks';
import { excludeAccessoryFirmware } from '@/ext-framework/firmware/check-result';
import type { OnShare } from '@/ext-framework/firmware/firmware-service';
import { isInstalled } from '@/ext-framework/firmware/installed-version';
import { PackageFirmware, type StateListener } from '@/ext-framework/firmware/package-firmware';
import { standardWay, type UpdateWay } from '@/ext-framework/firmware/update-ways';
import { waitForMode } from '../checks/settle';
import { assertAwake } from '../checks/sleeping';
import { UvDeviceState } from '../model/device-states';
import { attachmentPartRecords } from '../model/hardware';
import {
  FIRMWARE_UPLOAD_LIMIT_MS,
  FIRST_FILL_MS,
  UPGRADE_LEAVE_WAIT_MS,
  UPGRADE_STATE_POLL_MS,
} from '../model/open-constants';
import type { UvInfo } from '../uv-info';
import type { UvPrinterExt } from './uv-printer-ext';

/** In these modes the printer still installs the package before, or restarts with it. */
const notReady: readonly string[] = ['', UvDeviceState.UPGRADE, UvDeviceState.INITIAL];
/** Short work that the installation would cut off. */
const shortWork: readonly string[] = [UvDeviceState.CLEAN, UvDeviceState.SCAN, UvDeviceState.MOTION];

/** Accessories with a part record are attachments, which the printer itself updates. */
const isAttachment = (id: string) => Object.hasOwn(attachmentPartRecords, id);

/** The firmware of a UV printer and of what is plugged on it. */
export class UvFirmwareService extends PackageFirmware {
  declare readonly ext: UvPrinterExt;
  override way: UpdateWay = {
    ...standardWay,
    settleMs: 5000,
    isInstalling: ({ deviceInfo }) => (deviceInfo as UvInfo).currentDeviceMode === UvDeviceState.UPGRADE,
  };
  protected override readonly upgradeState = UvDeviceState.UPGRADE;
  protected override readonly limits = {
    upload: FIRMWARE_UPLOAD_LIMIT_MS,
    leave: UPGRADE_LEAVE_WAIT_MS,
    poll: UPGRADE_STATE_POLL_MS,
  };

  protected override askForState(): Promise<unknown> {
    return this.ext.apis!.syncDeviceState({ data: {} });
  }
  protected override listenToStates(listener: StateListener | null): void {
    this.ext.setFirmwareUpgradeDeviceStateListener(listener);
  }

  /** While the files were on their way, the printer may have begun to clean its heads, or to work for another phone. */
  override async upload(update: Parameters<PackageFirmware['upload']>[0]): Promise<true> {
    if (!(await this.run.isInstalling())) await assertUpdatable(this.ext);
    return super.upload(update);
  }

  /** Since the checks, the printer may have begun to clean its heads, or to scan for another phone. */
  protected override async notify(file: DownloadedFirmware): Promise<void> {
    const isOver = await waitForMode(this.ext, (mode) => !shortWork.includes(mode), FIRST_FILL_MS);
    if (!isOver) raiseCommonError(CommonError.BUSY);
    await this.assertNoJob();
    await super.notify(file);
  }

  override async uploadAccessoryFirmware(
    file: DownloadedFirmware,
    offset: number,
    total: number,
    onProgress: OnShare,
  ): Promise<boolean | undefined> {
    if (!isAttachment(file.id)) return super.uploadAccessoryFirmware(file, offset, total, onProgress);
    // Each package replaces the one before, which the printer may have begun to install late.
    const isReady = (mode: string) => offset === 0 || !notReady.includes(mode);
    if (!(await waitForMode(this.ext, isReady, UPGRADE_LEAVE_WAIT_MS))) raiseCommonError(CommonError.BUSY);
    await this.uploadMainFirmware(file, offset, total, onProgress);
    return true;
  }

  /** The printer also tells the firmware of its attachments. */
  override async checkFirmwareVersion(): Promise<boolean> {
    const { versionMap = {}, files = [] } = this.upgradeSource ?? {};
    const isOwn = (id: string) => id === this.mainFirmware || isAttachment(id);
    const installed = files.filter(({ id, checked }) => checked && isOwn(id));
    if (!installed.length) return super.checkFirmwareVersion();
    const { accessoriesFirmware = [], version } = await this.ext.apis!.deviceInfo<UvInfo>();
    const told = new Map(
      [accessoriesFirmware].flat().map(({ contentId, contentVersion }) => [contentId, contentVersion]),
    );
    // An attachment may come back later than the printer, and an unplugged one has not been updated.
    if (installed.some(({ id }) => !told.get(id))) {
      throw new Error('firmware verify skipped: device version not ready');
    }
    const isNew = installed.every(({ id }) => isInstalled(told.get(id)!, versionMap[id] ?? ''));
    if (isNew) this.installedVersion = version;
    this.logger.info('fm:checkFirmwareVersion', { versionMap, told: [...told], isNew });
    return isNew;
  }
}

/** The purifier is updated on a page of its own. */
export async function checkUvFirmware({ firmware }: UvPrinterExt): Promise<FirmwareCheckResult | null> {
  const result = excludeAccessoryFirmware(await firmware.checkHasUpdate(), [AccessoryFirmwareId.BigPurifier]);
  firmware.logger.info('checkFirmwareHasUpdate', result?.shouldUpdate, result?.latestVersion);
  return result;
}

async function assertUpdatable(ext: UvPrinterExt): Promise<void> {
  await assertAwake(ext);
  const msg = ext.resolveActionBlockReason('upgrade');
  if (!msg) return;
  ext.logInfo('precheck fail: device busy', msg);
  raiseCommonError({ ...CommonError.BUSY, msg });
}

/** Answers when the update has begun or can't begin. `fmUpdateStatus` tells how it goes on. */
export async function startUvUpdate(ext: UvPrinterExt): Promise<void> {
  const { firmware } = ext;
  if (ext.isDeviceDisconnected()) {
    ext.logInfo('startFirmwareUpdate: device not connected');
    return firmware.run.tellNotConnected();
  }
  await assertUpdatable(ext);
  if (!firmware.isUpdatingFirmware) void firmware.run.start();
}

import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { AccessoryFirmwareId } from '@/ext-framework/firmware/accessory-firmware';
import { excludeAccessoryFirmware } from '@/ext-framework/firmware/check-result';
import { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import { FirmwareVerifyDataMissingError, isInstalled } from '@/ext-framework/firmware/installed-version';
import { standardWay, type UpdateWay } from '@/ext-framework/firmware/update-ways';
import { assertAwake } from '../device/standby';
import { busyStatesOf, type FilmInfo } from '../film-info';
import type { FilmPrinter } from '../film-printer';

/** After an update the printer is asked again and again. */
export const FIRMWARE_VERIFY_POLL_MS = 2000;
export const FIRMWARE_VERIFY_TIMEOUT_MS = 300_000;

/** The firmware of a film printer, which renews each of its boards. */
export class FilmPrinterFirmware extends FirmwareService {
  override useMultiPackages = true;
  override downloadGuardOptions = {};
  /** While its boards restart one after another, the printer reports old versions. */
  override way: UpdateWay = {
    ...standardWay,
    isInstalling: ({ deviceInfo }) => busyStatesOf(deviceInfo as FilmInfo).includes('BUSY_UPGRADE'),
    settleMs: 6000,
    pauseMs: FIRMWARE_VERIFY_POLL_MS,
    limitMs: FIRMWARE_VERIFY_TIMEOUT_MS,
    attempts: Number.POSITIVE_INFINITY,
    oldAnswers: Number.POSITIVE_INFINITY,
    renewsBoards: true,
  };

  /** While the files were loaded, the printer may have begun to clean its heads, or to work for another phone. */
  override async upload(update: Parameters<FirmwareService['upload']>[0]): Promise<true> {
    if (!(await this.run.isInstalling())) await assertUpdatable(this.ext as FilmPrinter);
    return super.upload(update);
  }

  override checkFirmwareVersion(): Promise<boolean> {
    return this.isForAccessories ? super.checkFirmwareVersion() : this.runCheckFirmwareVersionOnce();
  }

  /** Whether the printer and all its boards report the new versions. Throws while the printer doesn't answer. */
  async runCheckFirmwareVersionOnce(): Promise<boolean> {
    const { logger, mainFirmware, upgradeSource } = this;
    const ext = this.ext as FilmPrinter;
    const { sub_version: boards, version } = await ext.apis!.deviceInfo<FilmInfo>();
    if (!boards || !version) throw new Error('[checkFirmwareVersion] 设备信息未就绪');
    const target = upgradeSource?.versionMap?.[mainFirmware];
    if (!target) {
      throw new FirmwareVerifyDataMissingError('firmware verify skipped: target version not ready');
    }
    const expected = upgradeSource?.extras?.find(({ id }) => id === mainFirmware) ?? {};
    const old = this.judgedBoards.filter((name) => expected[name] && expected[name] !== boards[name]);
    const isNew = old.length === 0 && isInstalled(version, target);
    if (isNew) this.installedVersion = version;
    logger.info('[checkFirmwareVersion] 最终检查结果', { version, target, old, isNew });
    return isNew;
  }

  /** The heater's board is in the roaster, so it only counts when there is one. */
  private get judgedBoards(): readonly string[] {
    const { config, deviceInfo } = this.ext as FilmPrinter;
    const { modules, heater } = config.boards;
    return deviceInfo.connectedRoaster ? modules : modules.filter((name) => name !== heater);
  }
}

/** The purifier is updated on a page of its own. */
export async function checkFilmFirmware({ firmware }: FilmPrinter): Promise<FirmwareCheckResult | null> {
  return excludeAccessoryFirmware(await firmware.checkHasUpdate(), [AccessoryFirmwareId.BigPurifier]);
}

async function assertUpdatable(ext: FilmPrinter): Promise<void> {
  await assertAwake(ext);
  ext.assertNotBusy('upgrade');
  if (ext.isDeviceStartup) raiseCommonError(CommonError.BUSY);
}

/** Answers when the update has begun. Its progress is in `fmUpdateStatus`. */
export async function startFilmUpdate(ext: FilmPrinter): Promise<void> {
  if (!ext.connected) {
    ext.logInfo('==> startFirmwareUpdate: 未连接');
    return ext.firmware.run.tellNotConnected();
  }
  await assertUpdatable(ext);
  if (!ext.firmware.isUpdatingFirmware) void ext.firmware.run.start();
}

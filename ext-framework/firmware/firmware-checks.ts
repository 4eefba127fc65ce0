import { shallowReactive } from 'vue';
import type { Logger } from '@/common/log';
import { AccessoryConnectStatus, type PurifierRecord } from '../accessories/accessory-service';
import { PURIFIER_INFO_KEY } from '../accessories/purifier/purifier-record';
import type { ChangeLogEntry, FirmwareCheckResult, FirmwareFile } from '../contract/firmware';
import type { DeviceExtBase } from '../core/base/device-ext-base';
import { isOtherCurrent } from '../core/state/current-machine';
import { AccessoryFirmwareId } from './accessory-firmware';
import { offerOfPackage, offerOfPackages, withSomethingChecked } from './check-result';
import { appServiceIds, isAccessoryFirmware, normalizeContentId, prefixContentIdForApp } from './content-ids';
import { hasPackageContentVersion, readStoredOverride, resolveFirmwareVersion } from './firmware-query';
import { accessoryFirmwareNames } from './firmware-update';
import { MockKey } from './mock-key';
import { type FirmwarePackage, queryPackages } from './package-query';
import type { PackageVersion } from './package-versions';

const REMIND_LATER_MS = 3 * 24 * 60 * 60 * 1000;

/** Accessories are installed after everything else, in this order. */
const LAST: readonly string[] = [AccessoryFirmwareId.BigPurifier, AccessoryFirmwareId.Dongle];

/** Looks for newer firmware of a machine and its accessories, and keeps what was found. */
export class FirmwareChecks {
  /** The service is asked for the machine and its accessories at once. */
  useMultiPackages = false;
  /** The result of the last check. Null if it found nothing, undefined before the first one. */
  checkResult?: FirmwareCheckResult | null;
  /** What the running update installs. Later checks don't change it. */
  upgradeSnapshot?: FirmwareCheckResult | null;
  /** The update's dialog is open. */
  didLoadFirmwareDialog = false;
  readonly logger: Logger;
  private readonly shown = shallowReactive({ isUpdating: false, isDialogShown: false, shouldUpdate: false });

  constructor(readonly ext: DeviceExtBase) {
    this.logger = ext.createLogger('[固件升级]');
  }

  // Values that pages follow.

  get isUpdatingFirmware(): boolean {
    return this.shown.isUpdating;
  }
  set isUpdatingFirmware(isUpdating: boolean) {
    this.shown.isUpdating = isUpdating;
    if (!isUpdating) this.upgradeSnapshot = undefined;
  }

  /** The wizard's popup is visible. */
  get isShowFirmwareUpdate(): boolean {
    return this.shown.isDialogShown;
  }
  set isShowFirmwareUpdate(isShown: boolean) {
    this.shown.isDialogShown = isShown;
  }

  /** The red dot of the settings. */
  get shouldUpdate(): boolean {
    return this.shown.shouldUpdate;
  }
  set shouldUpdate(shouldUpdate: boolean) {
    this.shown.shouldUpdate = shouldUpdate;
  }

  get upgradeSource(): FirmwareCheckResult | null | undefined {
    if (!this.isUpdatingFirmware) {
      this.upgradeSnapshot = undefined;
      return this.checkResult;
    }
    this.upgradeSnapshot ??= this.checkResult && withSomethingChecked(this.checkResult, this.mainFirmware);
    return this.upgradeSnapshot;
  }

  get mainFirmware(): string {
    const { contentId } = this.ext;
    return typeof contentId === 'function' ? contentId(this.ext as never) : String(contentId ?? '');
  }

  get hostApp(): 'vyx' | 'kws' {
    return this.ext.appContext.appType === 'vyx' ? 'vyx' : 'kws';
  }

  get checkDomain(): string {
    return appServiceIds[this.hostApp];
  }

  get url(): string {
    const service = this.useMultiPackages ? 'packages' : 'package';
    return `${this.ext.domain.commonApi}/efficacy/v1/${service}/version/latest`;
  }

  get appVersion(): string {
    return readStoredOverride(MockKey.AppVer, this.ext.appContext.version ?? '');
  }

  async checkHasUpdate(): Promise<FirmwareCheckResult | null> {
    // For some models no firmware is published.
    if (!this.mainFirmware) return null;
    try {
      this.checkResult = await (this.useMultiPackages ? this.checkPkgsUpdate() : this.checkPkgUpdate());
      return this.checkResult;
    } catch (error) {
      this.logger.error('checkShouldUpdate fail', error);
      throw error;
    }
  }

  /** Offers the update in a dialog, unless the user has recently postponed it, or `delayCheck` is set. */
  async checkShouldUpdate(isManual = false, delayCheck = false): Promise<FirmwareCheckResult | null> {
    const { ext } = this;
    const putOffAt = Number(ext.deviceInfo.confirmFirmwareRemindLaterTime ?? 0);
    const isOffered = isManual || Date.now() - putOffAt > REMIND_LATER_MS;
    const result = await this.checkHasUpdate();
    const { shouldUpdate = false, forceUpdate = false } = result ?? {};
    // Written directly, as no listener needs to know.
    Object.assign(ext.deviceInfo, { shouldUpdate, forceUpdate });
    // Not while the machine works: the user may be about to stop it, and the dialog would cover the button for that. Nor if he
    // has turned to another machine meanwhile: he would think that it is the one to leave switched on.
    const isInTheWay = !isManual && (this.isMachineWorking || isOtherCurrent(ext));
    if (isOffered && shouldUpdate && !delayCheck && !isInTheWay) ext.showNewFirmwareDialog();
    return result;
  }

  private get isMachineWorking(): boolean {
    const { isInUse, orders } = this.ext;
    return isInUse || orders.isSending('job');
  }

  /** Accessories that the machine does not list itself. */
  getExtraFirmwarePackages(): PackageVersion[] {
    const { accessories, deviceInfo } = this.ext;
    if (!accessories) return [];
    const { purifierVersion, connectedStatus }: PurifierRecord = deviceInfo[PURIFIER_INFO_KEY] ?? {};
    const isConnected = connectedStatus === AccessoryConnectStatus.SUCCESS;
    const id = AccessoryFirmwareId.BigPurifier;
    const packages = accessories.firmwareHooks.buildCheckPackages(purifierVersion, id, isConnected);
    this.logger.info('fm:extraFwPkgs', { purifierVersion, connectedStatus, isConnected, packages });
    return packages;
  }

  async checkPkgsUpdate(): Promise<FirmwareCheckResult | null> {
    const { ext, hostApp, logger } = this;
    const own = [ext.deviceInfo.accessoriesFirmware ?? []].flat();
    const extra = this.getExtraFirmwarePackages();
    const packages = [...own, ...extra].map(({ contentId, contentVersion }) => ({
      contentId: prefixContentIdForApp(contentId, hostApp),
      contentVersion: resolveFirmwareVersion(contentVersion).contentVersion ?? '',
    }));
    const isFirst = ({ contentId }: PackageVersion, at: number) =>
      packages.findIndex((entry) => entry.contentId === contentId) === at;
    const asked = packages.filter(isFirst);
    if (!hasPackageContentVersion(asked)) {
      logger.info('checkPkgsUpdate skipped: device package info not ready');
      throw new Error('firmware check skipped: device package info not ready');
    }
    logger.info('fm:checkPkgs request', asked);
    const answer = (await this.query<FirmwarePackage[]>({ packages: asked })) ?? [];
    // Some machines can't pass firmware on to their accessories.
    const takesAccessories = Boolean(ext.apis?.uploadAccessoryFirmware);
    // Other packages are meant for another model, and would be installed like those of an accessory.
    const meant = [this.mainFirmware, ...asked.map(({ contentId }) => contentId)];
    const found = this.sortByData(
      answer
        .map((offered) => ({ ...offered, id: normalizeContentId(offered.id) }))
        .filter(({ id }) => (isAccessoryFirmware(id) ? takesAccessories : meant.includes(id))),
    );
    const result = offerOfPackages(found, {
      appVersion: this.appVersion,
      mainFirmware: this.mainFirmware,
      extraIds: extra.map(({ contentId }) => contentId),
    });
    this.shouldUpdate = result !== null;
    logger.info('fm:checkPkgs answer', result?.versionMap, result?.latestVersion);
    return (
      result && {
        ...result,
        changeLog: this.convertsChangeLogData(result.changeLog),
        files: this.convertsFilesData(result.files),
      }
    );
  }

  async checkPkgUpdate(): Promise<FirmwareCheckResult | null> {
    const { contentVersion } = resolveFirmwareVersion(String(this.ext.deviceInfo.version ?? ''));
    return offerOfPackage(await this.query<FirmwarePackage>({ contentVersion }), this.appVersion);
  }

  private query<T>(versions: {
    packages?: PackageVersion[];
    contentVersion?: string;
  }): Promise<T | undefined> {
    return queryPackages<T>(this.url, {
      domain: this.checkDomain,
      region: 'en',
      contentId: this.mainFirmware,
      deviceId: readStoredOverride(MockKey.DeviceId, this.ext.deviceInfo.snCode),
      ...versions,
    });
  }

  /** In the order of installing. */
  sortByData<T extends { id: string }>(packages: readonly T[]): T[] {
    return [...packages].sort((a, b) => LAST.indexOf(a.id) - LAST.indexOf(b.id));
  }

  convertsChangeLogData(entries: ChangeLogEntry[]): ChangeLogEntry[] {
    const titles: Partial<Record<string, string>> = accessoryFirmwareNames;
    return entries.map((entry) => ({ ...entry, title: titles[entry.id] ?? entry.id }));
  }

  convertsFilesData(files: FirmwareFile[]): FirmwareFile[] {
    return files;
  }

  /** After an update, none is required before processing any more. */
  resetFirmwareData(): void {
    if (!this.checkResult) return;
    if (this.useMultiPackages) this.checkResult.mainForceUpdate = false;
    else this.checkResult.forceUpdate = false;
  }
}

import { AsyncQueue } from '@/common/queue';
import { sleep } from '@/common/timing';
import { operationOf } from '../contract/device-api';
import type { FirmwareCheckResult } from '../contract/firmware';
import type { DeviceExtBase } from '../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../core/checks/common-error';
import { emptyFirmwareCheckResult } from '../firmware/package-versions';
import { waitAccessoryConnected } from './accessory-connection';
import {
  type AccessoryCommands,
  AccessoryConnectStatus,
  type AccessoryEntry,
  type AccessoryService,
  type AccessoryUpdateStatus,
  type PurifierRecord,
} from './accessory-service';
import {
  ACCESSORY_SCAN_SETTLE_MS,
  isAccessoryScanExpired,
  isCloudOnlyTimeout,
  PURIFIER_GEAR_RETRY_DELAY_MS,
} from './accessory-timing';
import { isFirmwareUpgradingState, type RunningStatus } from './firmware-upgrading';
import { accessoryName, isAccepted } from './purifier/parsers';
import {
  clearPurifierInfo,
  mergePurifierInfo,
  PURIFIER_INFO_KEY,
  purifierOf,
} from './purifier/purifier-record';
import { isDongleOnline, type PlatformAccessories } from './upgrade/presence';

type AccessoryExt = Pick<
  DeviceExtBase,
  | 'accessInfo'
  | 'accessories'
  | 'apis'
  | 'connector'
  | 'deviceInfo'
  | 'firmware'
  | 'formatMsg'
  | 'logError'
  | 'logInfo'
  | 'updateDeviceInfo'
>;

/**
 * The accessories that are linked to one machine through its Bluetooth dongle, mainly the air purifier. The model installs
 * the service that speaks with them.
 */
export class Accessories {
  private lastList?: AccessoryEntry[];
  /** 0 while no scan runs. */
  private scanStart = 0;
  /**
   * Gear commands run one after the other: one that is repeated for want of an answer would otherwise replace a gear that
   * was chosen since.
   */
  private readonly gears = new AsyncQueue();

  constructor(private readonly ext: AccessoryExt) {}

  /** When the dongle is gone, known accessories stay in the list, but as not linked. */
  async getConnectedList(): Promise<AccessoryEntry[]> {
    const list = this.named(await this.commands.getConnectedList());
    if (list.length > 0) this.lastList = list;
    if (list.length > 0 || !this.lastList || (await this.isDongleConnected())) return list;
    return this.lastList.map((entry) => ({ ...entry, connectedStatus: AccessoryConnectStatus.DEFAULT }));
  }

  private named(list: readonly AccessoryEntry[]): AccessoryEntry[] {
    return list.map((entry) => ({ ...entry, name: accessoryName(entry, this.ext.formatMsg) }));
  }

  /** Machines that can't tell are taken to have the dongle. */
  async isDongleConnected(): Promise<boolean> {
    const readList = this.ext.apis?.getAccessoriesListViaPlatform;
    if (!readList) return true;
    try {
      return isDongleOnline(await readList<PlatformAccessories>());
    } catch {
      return true;
    }
  }

  // Finding and linking.

  async searchAccessory(): Promise<AccessoryEntry[]> {
    const { commands } = this;
    if (isAccessoryScanExpired(this.scanStart, Date.now())) {
      if (!(await this.isDongleConnected())) {
        this.ext.logInfo('searchAccessory skipped: dongle not connected');
        return [];
      }
      // After an empty answer the scan may not have begun, so the next search orders it again. But the dongle may also have
      // searched and only repeated the command, so its list is read all the same.
      if (await commands.setBluetoothScanOn()) this.scanStart = Date.now();
      await sleep(ACCESSORY_SCAN_SETTLE_MS);
    }
    return this.named(await commands.getPartList());
  }

  async stopSearchAccessory(): Promise<void> {
    this.scanStart = 0;
    await this.commands.setBluetoothScanOff();
  }

  async connectAccessory(mac: string): Promise<unknown> {
    const { commands, ext } = this;
    const answer = await commands.setConnect(mac);
    if (!isAccepted(answer)) {
      ext.logError('connectAccessory failed, result:', answer);
      raiseCommonError(CommonError.ACCESSORY_CONNECT_FAIL);
    }
    const isConnected = await waitAccessoryConnected({
      mac,
      fetchConnectedList: () => commands.getConnectedList(),
      onAttemptError: (error) => ext.logError('connectAccessory confirm attempt failed:', error),
    });
    if (!isConnected) {
      ext.logError('connectAccessory not confirmed in M9098, mac:', mac);
      raiseCommonError(CommonError.ACCESSORY_CONNECT_FAIL);
    }
    return answer;
  }

  // The air purifier.

  async findConnectedPurifier(): Promise<AccessoryEntry | undefined> {
    return (await this.getConnectedList()).find(({ infoKey }) => infoKey === PURIFIER_INFO_KEY);
  }

  /** The known record stays when nothing can be read. */
  async getAccessories(): Promise<PurifierRecord | null> {
    await this.ext.accessories?.purifier.refreshAccessoryList();
    return purifierOf(this.ext) ?? null;
  }

  async getPurifierInfo(): Promise<PurifierRecord> {
    return mergePurifierInfo(this.ext, await this.commands.getPurifierInfo());
  }

  /** 0 is off, 1 to 4 are fixed levels, and from 5 on the purifier chooses the gear itself. */
  setPurifierGear(level: number): Promise<true> {
    return this.gears.pushAsync(() => this.setGear(level));
  }

  private async setGear(level: number): Promise<true> {
    await this.assertNoUpdate();
    const isAuto = level >= 5;
    const purifierGear = isAuto ? 'C0' : `A${Math.max(level, 0)}`;
    const isUnheard = await this.sendGear(isAuto ? 'C-1' : purifierGear, purifierGear);
    const { defaultPurifierGear = 2 } = purifierOf(this.ext) ?? {};
    mergePurifierInfo(this.ext, { purifierGear, ...(isAuto && { defaultPurifierGear }) });
    if (isUnheard) void this.lookUpGear(purifierGear);
    return true;
  }

  /**
   * Answers whether it is unknown if the purifier has changed its gear: the cloud may have lost the command, or only the
   * answer.
   */
  private async sendGear(command: string, gear: string): Promise<boolean> {
    const { commands, ext } = this;
    for (const pause of [PURIFIER_GEAR_RETRY_DELAY_MS, 0]) {
      let isUnheard = false;
      const isSet = await commands.setPurifierGear(command).then(
        // Some purifiers only repeat the command, so their answer is empty, as when they haven't heard it. Then the gear
        // itself is looked at.
        async (answer) => isAccepted(answer) || (await this.getPurifierInfo()).purifierGear === gear,
        (error) => {
          isUnheard = isCloudOnlyTimeout(ext.connector, error);
          return isUnheard;
        },
      );
      if (isSet) return isUnheard;
      await sleep(pause);
    }
    return raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** A purifier that is still off must not be shown as on. */
  private async lookUpGear(shown: string): Promise<void> {
    try {
      const { purifierGear } = await this.commands.getPurifierInfo();
      // The user may have chosen another gear meanwhile.
      const isNews = purifierOf(this.ext)?.purifierGear === shown;
      if (purifierGear && isNews) mergePurifierInfo(this.ext, { purifierGear });
    } catch (error) {
      this.ext.logError('the gear was not looked up', error);
    }
  }

  /** During an update a command could interrupt the writing of the firmware. */
  private async assertNoUpdate(): Promise<void> {
    if (!this.ext.firmware?.lock.isHeld && !(await this.isDeviceFirmwareUpgrading())) return;
    this.ext.logError('accessory command blocked: firmware upgrading');
    raiseCommonError(CommonError.FIRMWARE_UPGRADING);
  }

  /** Several purifiers may be paired with the machine. By default the connected one is removed. */
  async deletePurifier(wanted?: string): Promise<void> {
    await this.assertNoUpdate();
    const id = wanted || purifierOf(this.ext)?.id || (await this.findConnectedPurifier())?.id;
    if (!id) return raiseCommonError(CommonError.OPERATION_FAIL);
    const answer = await this.commands.deletePart(id);
    if (!isAccepted(answer) && (await this.getConnectedList()).some((entry) => entry.id === id)) {
      this.ext.logError('deletePurifier failed, result:', answer);
      raiseCommonError(CommonError.OPERATION_FAIL);
    }
    this.lastList = this.lastList?.filter((entry) => entry.id !== id);
    const isShown = (purifierOf(this.ext)?.id ?? id) === id;
    if (isShown) clearPurifierInfo(this.ext);
  }

  // The job and the firmware.

  async getAccessoriesGcode(): Promise<{ head: string; tail: string }> {
    const program = await this.ext.accessories?.getAccessoriesGcode();
    return { head: program?.head ?? '', tail: '' };
  }

  async checkAccessoryFirmwareHasUpdate(): Promise<Partial<FirmwareCheckResult>> {
    return this.firmwareUpgrade?.check() ?? emptyFirmwareCheckResult();
  }

  async startAccessoryFirmwareUpdate(): Promise<void> {
    await this.firmwareUpgrade?.start();
  }

  /** The machine goes on installing after the app has handed the package over. */
  async getAccessoryFirmwareUpdateStatus(): Promise<AccessoryUpdateStatus> {
    const status = (await this.firmwareUpgrade?.status()) ?? { step: 'changeLog', progress: 0, error: '' };
    const isResting = ['changeLog', 'success', 'failed'].includes(status.step);
    if (!isResting || !(await this.isDeviceFirmwareUpgrading())) return status;
    return { step: 'updating', progress: status.progress ?? 0, error: '' };
  }

  async isDeviceFirmwareUpgrading(): Promise<boolean> {
    const { apis, deviceInfo, firmware } = this.ext;
    const ask = apis?.runningStatus ?? operationOf(apis, 'getStatus');
    const running = await ask?.<RunningStatus | undefined>().catch(() => undefined);
    const mode = running?.curMode ? running.curMode.mode : running?.mode;
    if (running?.curMode || mode) {
      return isFirmwareUpgradingState(running?.deviceBusyState?.busyDescription, mode);
    }
    const { deviceBusyState, curStatus, connected } = deviceInfo;
    // After the connection was lost, the last known state is out of date.
    if (connected === false) return false;
    // Other machines report their state by themselves.
    return (
      firmware?.run.isToldToInstall === true ||
      isFirmwareUpgradingState(deviceBusyState?.busyDescription, curStatus)
    );
  }

  private get commands(): AccessoryCommands {
    const { accessInfo } = this.ext;
    if (!accessInfo) throw new Error('accessories service not installed');
    return accessInfo;
  }

  private get firmwareUpgrade(): AccessoryService['firmwareUpgrade'] | undefined {
    const { accessories } = this.ext;
    if (!accessories) this.ext.logError('accessory firmware: accessories service not installed');
    return accessories?.firmwareUpgrade;
  }
}

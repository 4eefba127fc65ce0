/*
 * Lists, searches and links the accessories of one machine, controls its air purifier and passes
 * on firmware upgrades. Commands go out through the extension's `accessInfo`, while its
 * `accessories` supplies the accessory program and the upgrade. What is known of the purifier
 * lives in the extension's `deviceInfo`; the class itself remembers just the last list and the
 * start of the scan. Changes to the purifier are sent first and recorded afterwards, so a command
 * that raises an error leaves the record as it was.
 */
import { sleep } from '@/common/timing';
import type { FirmwareCheckResult } from '../../contract/firmware';
import type { DeviceExtBase } from '../base/device-ext-base';
import { CommonError, raiseCommonError } from '../checks/common-error';
import { emptyFirmwareCheckResult } from '../firmware/package-versions';
import { waitAccessoryConnected } from '../util/accessory-connection';
import {
  ACCESSORY_SCAN_SETTLE_MS,
  isAccessoryScanExpired,
  isCloudOnlyTimeout,
  PURIFIER_GEAR_RETRY_DELAY_MS,
  PURIFIER_INFO_KEY,
} from '../util/accessory-timing';
import {
  type AccessoryCommands,
  AccessoryConnectStatus,
  type AccessoryEntry,
  type AccessoryService,
  type AccessoryUpgradeStatus,
  type PurifierRecord,
} from './accessory-service';
import { isFirmwareUpgradingState, type RunningStatus } from './firmware-upgrading';

type AccessoryExt = Pick<
  DeviceExtBase,
  'accessInfo' | 'accessories' | 'apis' | 'connector' | 'deviceInfo' | 'logError' | 'logInfo'
>;

const DONGLE_PLATFORM_ID = 71;

/**
 * What is linked to one machine through its Bluetooth dongle, the air purifier above all. The model installs the
 * service that speaks with it.
 */
export class Accessories {
  private lastList?: AccessoryEntry[];
  /** 0 while no scan runs. */
  private scanStart = 0;

  constructor(private readonly ext: AccessoryExt) {}

  /** Known accessories stay in the list, as not linked, when the dongle is gone. */
  async getConnectedList(): Promise<AccessoryEntry[]> {
    const list = await this.commands.getConnectedList();
    if (list.length > 0) this.lastList = list;
    // An empty answer is believed if nothing was seen before or the dongle is still there. The
    // dongle is only asked about when this matters.
    if (list.length > 0 || !this.lastList || (await this.isDongleConnected())) return list;
    return this.lastList.map((entry) => ({ ...entry, connectedStatus: AccessoryConnectStatus.DEFAULT }));
  }

  /** A platform that cannot tell counts as having the dongle. */
  async isDongleConnected(): Promise<boolean> {
    const readList = this.ext.apis?.getAccessoriesListViaPlatform;
    if (!readList) return true;
    try {
      const entries = Object.values(await readList<Record<string, { dev_id: unknown; status: unknown }>>());
      return entries.some(({ dev_id, status }) => Number(dev_id) === DONGLE_PLATFORM_ID && Boolean(status));
    } catch {
      return true;
    }
  }

  // Finding and linking.

  async searchAccessory(): Promise<AccessoryEntry[]> {
    const { commands } = this;
    // While a scan is still fresh, a repeated call just reads the part list, without a new start
    // or another wait.
    if (isAccessoryScanExpired(this.scanStart, Date.now())) {
      if (!(await this.isDongleConnected())) {
        this.ext.logInfo('searchAccessory skipped: dongle not connected');
        return [];
      }
      await commands.setBluetoothScanOn();
      // Set after the command, so that a failed start is tried again by the next call, and before
      // the wait, so that a call during it starts no second scan.
      this.scanStart = Date.now();
      await sleep(ACCESSORY_SCAN_SETTLE_MS);
    }
    return commands.getPartList();
  }

  async stopSearchAccessory(): Promise<void> {
    this.scanStart = 0;
    await this.commands.setBluetoothScanOff();
  }

  async connectAccessory(mac: string): Promise<unknown> {
    const { commands, ext } = this;
    const answer = await commands.setConnect(mac);
    // Case and leading spaces don't matter: " OK" passes, while an answer that is not text fails.
    if (typeof answer !== 'string' || !/^\s*ok/i.test(answer)) {
      ext.logError('connectAccessory failed, result:', answer);
      raiseCommonError(CommonError.ACCESSORY_CONNECT_FAIL);
    }
    const isConnected = await waitAccessoryConnected({
      mac,
      // Asks the service directly, because `getConnectedList` of this class may answer remembered
      // entries.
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

  async getAccessories(): Promise<PurifierRecord | null> {
    const entry = await this.findConnectedPurifier();
    if (!entry) {
      this.clearPurifier();
      return null;
    }
    // Stored before the purifier is asked, so the entry's fields are kept even if that request
    // fails.
    this.mergePurifier(entry);
    return this.getPurifierInfo();
  }

  async getPurifierInfo(): Promise<PurifierRecord> {
    return this.mergePurifier(await this.commands.getPurifierInfo());
  }

  /** 0 is off, 1 to 4 are fixed levels, from 5 on the purifier chooses. */
  async setPurifierGear(level: number): Promise<true> {
    if (level >= 5) {
      await this.sendGear('C-1');
      // A default gear that is already known stays, otherwise it becomes 2. The recorded gear is
      // C0, not the C-1 that was sent.
      const { defaultPurifierGear = 2 } = this.purifier ?? {};
      this.mergePurifier({ purifierGear: 'C0', defaultPurifierGear });
    } else {
      // Level 3 gives A3; a negative level counts as 0 and gives A0.
      const purifierGear = `A${Math.max(level, 0)}`;
      await this.sendGear(purifierGear);
      this.mergePurifier({ purifierGear });
    }
    return true;
  }

  private async sendGear(gear: string): Promise<void> {
    const { commands } = this;
    try {
      await commands.setPurifierGear(gear);
    } catch (error) {
      // This timeout counts as sent: there is no second attempt, and the caller records the new
      // gear.
      if (isCloudOnlyTimeout(this.ext.connector, error)) return;
      await sleep(PURIFIER_GEAR_RETRY_DELAY_MS);
      await commands.setPurifierGear(gear).catch(() => raiseCommonError(CommonError.OPERATION_FAIL));
    }
  }

  async deletePurifier(): Promise<void> {
    if (await this.isDeviceFirmwareUpgrading()) {
      this.ext.logError('deletePurifier blocked: device firmware upgrading');
      raiseCommonError(CommonError.FIRMWARE_UPGRADING);
    }
    const id = this.purifier?.id || (await this.findConnectedPurifier())?.id;
    if (!id) return raiseCommonError(CommonError.OPERATION_FAIL);
    await this.commands.deletePart(id);
    this.clearPurifier();
  }

  private get purifier(): PurifierRecord | null | undefined {
    return this.ext.deviceInfo[PURIFIER_INFO_KEY] as PurifierRecord | null | undefined;
  }

  private mergePurifier(fields: PurifierRecord): PurifierRecord {
    // New fields win and the others stay: gear A2 with default 2, merged with gear A3, becomes A3
    // with default 2. A record that is null or missing spreads to nothing.
    const purifier = { ...this.purifier, ...fields };
    this.ext.deviceInfo = { [PURIFIER_INFO_KEY]: purifier };
    return purifier;
  }

  private clearPurifier(): void {
    this.ext.deviceInfo = { [PURIFIER_INFO_KEY]: null };
  }

  // The job and the firmware.

  async getAccessoriesGcode(): Promise<{ head: string; tail: string }> {
    const program = await this.ext.accessories?.getAccessoriesGcode();
    // The tail is empty even if the service's program has one; a missing service or program gives
    // an empty head too.
    return { head: program?.head ?? '', tail: '' };
  }

  async checkAccessoryFirmwareHasUpdate(): Promise<Partial<FirmwareCheckResult>> {
    return this.firmwareUpgrade?.check() ?? emptyFirmwareCheckResult();
  }

  async startAccessoryFirmwareUpdate(): Promise<void> {
    await this.firmwareUpgrade?.start();
  }

  /** The machine goes on installing after the package was handed over. */
  async getAccessoryFirmwareUpdateStatus(): Promise<AccessoryUpgradeStatus> {
    const status = (await this.firmwareUpgrade?.status()) ?? { step: 'changeLog', progress: 0, error: '' };
    const isResting = ['changeLog', 'success', 'failed'].includes(status.step);
    // The machine is asked only in a resting step. If it is still installing, success at 100
    // becomes updating at 100, and a failure is held back with its error.
    if (!isResting || !(await this.isDeviceFirmwareUpgrading())) return status;
    return { step: 'updating', progress: status.progress ?? 0, error: '' };
  }

  async isDeviceFirmwareUpgrading(): Promise<boolean> {
    const { apis, deviceInfo } = this.ext;
    const running = await apis?.runningStatus?.<RunningStatus>().catch(() => undefined);
    // The live answer decides if it names a mode. If the call is missing, fails or has no mode,
    // the state in `deviceInfo` is used.
    if (running?.curMode) {
      return isFirmwareUpgradingState(running.deviceBusyState?.busyDescription, running.curMode.mode);
    }
    const { deviceBusyState, curStatus } = deviceInfo as { curStatus?: string } & RunningStatus;
    return isFirmwareUpgradingState(deviceBusyState?.busyDescription, curStatus);
  }

  private get commands(): AccessoryCommands {
    const { accessInfo } = this.ext;
    // Without the service no command can be sent, so this throws, while `firmwareUpgrade` only
    // logs and lets its callers fall back.
    if (!accessInfo) throw new Error('accessories service not installed');
    return accessInfo;
  }

  private get firmwareUpgrade(): AccessoryService['firmwareUpgrade'] | undefined {
    const { accessories } = this.ext;
    if (!accessories) this.ext.logError('accessory firmware: accessories service not installed');
    return accessories?.firmwareUpgrade;
  }
}

/*
 * Compares the serial number that the head reports with the one kept in the machine's user config
 * when a calibration was completed. If they are equal, the mounted head counts as calibrated; if
 * not, the user is asked before a job goes on. A finished calibration reads the serial again and
 * stores it, which makes the next comparison succeed. The question and the settings page open the
 * same calibration sheet through the page's reactive data.
 */
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { askUser } from '@/ext-framework/core/checks/ask-user';
import type { PartExt } from '../device/fennow-max-ext';
import { HeadSnType, laserHeadTable } from '../heads/head-table';
import { resolveSupportLink } from '../support-links';
import { track } from '../track';

const snKeys = [HeadSnType.LASER_5W, HeadSnType.LASER_10W, HeadSnType.LASER_20W, HeadSnType.LASER];
const userConfig = (kv: unknown) => ({ alias: 'config', type: 'user', kv });

/** Where the user has started the calibration. */
export type CalibrationSource = 'Reminder' | 'DeviceSettings';

/** The serial number of the head, by which the machine knows whether it was calibrated. */
export class HeadSerial {
  private isAskingUser = false;

  constructor(private readonly ext: PartExt<'formatMsg' | 'head' | 'useNewProtocol'>) {}

  async read(type: string): Promise<string | false> {
    try {
      const data = { action: 'getSN', sn: '', type };
      // An empty answer becomes false too, so callers have one value for "no serial number".
      return (await this.ext.apis!.getSnCode!<string | false>({ data })) || false;
    } catch (error) {
      // Old firmware refuses the question if the head has no serial number.
      if (!this.ext.useNewProtocol && isRecord(error) && error.code) return false;
      throw error;
    }
  }

  private readKept(keys: string[]): Promise<Record<string, unknown>> {
    return this.ext.apis!.getConfigs!<Record<string, unknown>>({ data: userConfig(keys) });
  }

  /** Whether the job may go on with this head. */
  async checkHeadSnCode(): Promise<boolean> {
    const { ext } = this;
    const { calibModalVisible, drivingLock, driving } = ext.page;
    const head = laserHeadTable[driving];
    // While the calibration sheet is open, its own cross must get through, or the question would
    // block the calibration it asks for.
    if (calibModalVisible || !head || !drivingLock) return true;
    const type = head.power > 0 ? HeadSnType.LASER : head.snType;
    // A failed read counts as no serial number here: a laser head goes on, any other head is
    // stopped below.
    const serial = await this.read(type).catch(() => false as const);
    if (head.isLaserHead) return true;
    if (!serial) {
      track('processingModuleSNIdentificationError', { type: 'Laser' });
      ext.emitError('device.fennowmini.no_sn_code', 'warning');
      ext.logInfo(resolveSupportLink('community/FennowM/SNerror'));
      return false;
    }
    const kept = await this.readKept([head.snType]);
    // With nothing kept, the comparison fails as well, so a head that was never calibrated leads
    // to the question.
    return kept[head.snType] === serial || this.calibProcessTip(head.calibType);
  }

  /** Asks the user whether to calibrate the head now, one question at a time. False stops the action that was to begin. */
  async calibProcessTip(calibType: string): Promise<boolean> {
    if (this.isAskingUser) return false;
    this.isAskingUser = true;
    const text = (name: string) => `device.fennowmini.check_need_calibration.${name}`;
    const answer = await askUser(this.ext, {
      title: text('process_calibration'),
      message: text('new_process_calibration'),
      confirm: text('calibration'),
      cancel: text('stop_calibration'),
      cancelActs: true,
    }).finally(() => {
      // Also reset if the question fails, or no later one could be asked.
      this.isAskingUser = false;
    });
    if (answer === 'cancel') {
      this.ext.emitError(text('tips'));
      // Declining lets the job go on uncalibrated, after a hint. Closing the question without an
      // answer stops it.
      return true;
    }
    if (answer === 'confirm') this.openCalibration(calibType, 'Reminder');
    return false;
  }

  openCalibration(calibType: string, source: CalibrationSource): void {
    this.ext.updateReactiveData([
      ['calibType', calibType],
      ['calibModalVisible', true],
    ]);
    track('startCalibration', { type: 'Laser', source });
  }

  /** Undefined while nobody can tell. */
  async getLaserCalibStatus(): Promise<boolean | undefined> {
    try {
      const serial = await this.read(HeadSnType.LASER);
      if (!serial) return undefined;
      const kept = await this.readKept(snKeys);
      // The serial may be kept under the key of a certain head or under the general one, so one
      // match is enough.
      return snKeys.some((key) => kept[key] === serial);
    } catch (error) {
      this.ext.logError('getLaserCalibStatus', failureText(error));
      return undefined;
    }
  }

  /**
   * Reads the serial under one name and can keep it under another: with LASER and LASER_10W, the
   * answer for LASER is stored as LASER_10W, where checkHeadSnCode looks for a head of that
   * snType. Failures give false.
   */
  async writeSnCode(type: string, key = type): Promise<boolean> {
    try {
      const serial = await this.read(type);
      if (!serial) return false;
      return await this.ext.apis!.writeSnCode!<boolean>({ data: userConfig({ [key]: serial }) });
    } catch (error) {
      this.ext.logError('writeSnCode', failureText(error));
      return false;
    }
  }

  async writeLaserCalibSn(): Promise<boolean> {
    const { ext } = this;
    // Has to come before the lookup, which relies on page.driving.
    await ext.head.recall();
    const snType = laserHeadTable[ext.page.driving]?.snType;
    if (snType) return this.writeSnCode(HeadSnType.LASER, snType);
    ext.logError('writeLaserCalibSn: no laser head', ext.page.driving);
    return false;
  }
}

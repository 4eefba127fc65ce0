import { failureText } from '@/common/failure-text';
import { ProgramHead } from '@/ext-framework/processing/job/program-head';
import type { PartExt } from '../device/fennow-max-ext';
import { deviceErrorKeys } from '../device-errors';
import { isLaserHeadCode, laserHeadTable } from './head-table';

interface HeadAnswer {
  driving?: number;
  drived?: number;
  drivingLock?: number;
  drivingError?: number;
}

const EEPROM_FAULT = 2;

/** Which head sits in the machine. Pages follow the slots in `ext.page`. */
export class MountedHead {
  /** The machine was asked for its head and has not answered. Until it does, the slots say nothing. */
  isUnknown = false;
  private isAsking = false;
  private query?: Promise<void>;
  /** The head for which the program was made, known by its power in watts. */
  private readonly program: ProgramHead<number>;

  constructor(
    private readonly ext: PartExt<
      | 'appContext'
      | 'deviceCmdParsing'
      | 'fileHelper'
      | 'id'
      | 'instanceId'
      | 'power'
      | 'processor'
      | 'serial'
      | 'storage'
    >,
  ) {
    this.program = new ProgramHead(ext);
  }

  async getHeadType({ checkHeadError = true } = {}): Promise<void> {
    if (this.isAsking) return;
    this.query = this.read(checkHeadError);
    await this.query;
  }

  private async read(checkHeadError: boolean): Promise<void> {
    this.isAsking = true;
    let slots = { driving: 0, drived: 0, drivingLock: false };
    let isUnknown = true;
    try {
      const { driving = 0, drived = 0, drivingLock, drivingError } = await this.ask();
      slots = { driving, drived, drivingLock: driving === 0 || drivingLock === 1 };
      isUnknown = false;
      await this.followProgram(driving);
      if (checkHeadError && drivingError === EEPROM_FAULT) this.checkHeadError(driving);
    } catch (error) {
      this.ext.logError('getHeadType', failureText(error));
    } finally {
      this.isAsking = false;
    }
    this.updateHeadInfo(slots);
    this.isUnknown = isUnknown;
    this.tellPower(slots.driving);
    void this.ext.processor.warnOfOtherParts();
  }

  /**
   * The head may have been changed unnoticed, for instance while the machine was off. What the native side writes from now
   * on counts as made for the new one.
   */
  private tellPower(driving: number): void {
    const { ext } = this;
    const { headCode, historyLaserPower: before } = ext.deviceInfo;
    // The user is told about the first head when he turns to the machine.
    if (!headCode || headCode === driving) return;
    ext.power.checkLaserChange(driving);
    // The machine may have reported the new power before the new head.
    if (ext.deviceInfo.historyLaserPower !== before) ext.power.laserChangeFn();
  }

  private ask(): Promise<HeadAnswer> {
    return this.ext.apis!.getProcessHeadType!<HeadAnswer>();
  }

  updateHeadInfo(slots: { driving: number; drived: number; drivingLock: boolean }): void {
    this.ext.updateReactiveData(Object.entries(slots));
  }

  /** Raises the alarm of a head whose memory can't be read. */
  checkHeadError(headCode: number): void {
    if (!isLaserHeadCode(headCode)) return;
    const [module, type] = deviceErrorKeys.Qx_laser_eeppom!.split('.');
    this.ext.deviceCmdParsing({ module, type });
  }

  /** To be called before anything that depends on the head: waits for a running question, and asks again if it got lost. */
  async recall(): Promise<void> {
    await this.query;
    if (this.isUnknown) await this.getHeadType({ checkHeadError: false });
  }

  /** Fails while the machine doesn't tell its head: what is made for one head may burn too much with another. */
  async require(): Promise<number> {
    await this.recall();
    if (this.isUnknown) throw new Error('The machine does not tell its head.');
    return this.ext.page.driving;
  }

  /** To be called when the head changes, and when the machine becomes the current one. */
  followProgram(driving = this.ext.page.driving): Promise<void> {
    return this.program.follow(laserHeadTable[driving]?.power);
  }

  /** Whether the native side's last program was made for another power. */
  isProgramForAnother(): Promise<boolean> {
    return this.program.isForAnother(laserHeadTable[this.ext.page.driving]?.power);
  }

  async getCurrentHeadCache(): Promise<number | undefined> {
    const { driving } = await this.ask();
    const { headCode, historyHeadCode } = this.ext.deviceInfo;
    return driving || headCode || historyHeadCode || undefined;
  }

  /** The machine has reported a change of its head. */
  async updateHeadParams(key: string): Promise<void> {
    const { ext } = this;
    // An answer that is on its way may be older than the change, so the head is asked for again.
    if (this.isAsking) await this.query;
    await this.getHeadType();
    // After a lost answer, the machine's button could begin a waiting job with a stronger head, and nobody would be told.
    await this.recall();
    if (key === 'driving') await ext.power.checkLaserTip(ext.page.driving);
    if (key === 'drivingLock') await ext.serial.checkHeadSnCode();
  }

  async refresh(): Promise<void> {
    await this.getHeadType({ checkHeadError: false });
    this.ext.power.checkLaserChange(this.ext.page.driving);
  }
}

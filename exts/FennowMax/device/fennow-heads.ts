/*
 * Tracks which laser head sits in the machine and derives from it the laser power, the warning
 * about a changed head and the calibration. An answer about the head goes through readHeadType
 * into the page state as driving, drived and drivingLock, and most later steps look up
 * laserHeadTable by driving. Work that depends on the head first awaits recallHead, because the
 * slots also read zero when the question failed. The serial number of the head links it to its
 * calibration: it is stored in the machine's user configuration after calibrating and compared
 * before a job. Two flags, isSearchHeadType and isAskingForCalibration, keep a second query or
 * question from starting beside the first.
 */
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import type { ElementDefaults } from '@/ext-framework/contract/ext';
import { askUser } from '@/ext-framework/core/checks/ask-user';
import { calibCrossProgram, calibParamsOf } from '../calibration/calib-cross';
import { type CalibPoint, laserOffset, readOffsets, zeroPoint } from '../calibration/offsets';
import { actionGuards } from '../checks/guards';
import { CalibOffsetQuery, HeadSnType, laserHeadTable, type OffsetQuery } from '../heads/head-table';
import { checkLaserChange } from '../heads/laser-change';
import { applyPowerDefaults, decideLaserPowerValue, elementDefaults } from '../parameters';
import { resolveSupportLink } from '../support-links';
import { track } from '../track';
import type { FennowInfo } from './fennow-info';
import { FennowState } from './fennow-state';

/**
 * Each field is optional; readHeadType takes a missing driving or drived as 0, the number it also
 * uses for an empty slot.
 */
interface HeadAnswer {
  driving?: number;
  drived?: number;
  drivingLock?: number;
  drivingError?: number;
}

/**
 * The value of drivingError at which readHeadType calls checkHeadError.
 */
const EEPROM_FAULT = 2;
/**
 * The keys under which the serial of a calibrated laser may be stored; getLaserCalibStatus reads
 * them all in one request.
 */
const snKeys = [HeadSnType.LASER_5W, HeadSnType.LASER_10W, HeadSnType.LASER_20W, HeadSnType.LASER];
/**
 * To read, kv is a list of keys; to write, it is an object that maps a key to its serial.
 */
const userConfig = (kv: unknown) => ({ alias: 'config', type: 'user', kv });

/** The exchangeable head: which one sits in the machine, its power and its calibration. */
export abstract class FennowHeads extends FennowState {
  /**
   * True while a question about the head is under way. getHeadType then returns at once without
   * waiting, so a caller that needs the result has to await headQuery, as recallHead does.
   */
  isSearchHeadType = false;
  /** The machine was asked for its head and has not answered: the slots tell nothing until it does. */
  isHeadUnknown = false;
  /**
   * The latest question, kept after it has settled, so awaiting it again costs nothing. It is
   * undefined until the first one.
   */
  private headQuery?: Promise<void>;
  private isAskingForCalibration = false;

  /** Raises the alarm of a head whose memory can't be read. */
  abstract checkHeadError(headCode: number): void;

  // The power, which the parameters of a design follow.

  getLaserPowerCache(): number {
    // A power of 0, a missing one or one that is no number falls through to the last known power,
    // and then to the default of the definition. With power undefined and historyLaserPower 20 the
    // result is 20.
    const { power, historyLaserPower } = this.deviceInfo;
    return Number(power) || historyLaserPower || this.config.defaultPower;
  }

  /**
   * Answers false and leaves the elements as they are when the power has no parameters. Without a
   * data source it still answers true, since nothing needs updating.
   */
  applyLaserPower(): boolean {
    const power = this.getLaserPowerCache();
    const laser = decideLaserPowerValue(power);
    if (!laser) {
      this.logError('applyLaserPower: there are no parameters for this power', power);
      return false;
    }
    this.dataSource?.batchUpdateLaser(laser);
    return true;
  }

  laserChangeFn(): void {
    this.updateDeviceInfo({ laserPower: this.deviceInfo.power === 20 ? 'laser_20W' : 'laser_10W' });
  }

  /**
   * Only a power of exactly 20 selects laser_20W; a 5 W head gets laser_10W like a 10 W one.
   * Elements in another processing mode keep their values.
   */
  checkDefaultParam(elements: readonly { id: string }[]): void {
    if (this.processingMode !== 'LASER_PLANE') return;
    const laser = this.getLaserPowerCache() === 20 ? 'laser_20W' : 'laser_10W';
    for (const { id } of elements) this.dataSource?.setProcessParamValues(id, 'laser', laser);
  }

  /**
   * The power is read at each call, so elements added after a change of head start with the values
   * for the new one.
   */
  override elementDataValues = (): ElementDefaults =>
    applyPowerDefaults(elementDefaults, this.getLaserPowerCache());

  /**
   * Unlike getLaserPowerCache, this skips historyLaserPower and goes straight from the current
   * power to the default.
   */
  getDevicePower(): { blue: number } {
    return { blue: Number(this.deviceInfo.power) || this.config.defaultPower };
  }

  override updateUsedDevice(fields: FennowInfo): void {
    super.updateUsedDevice(fields);
    this.updateDeviceInfo(fields);
    const { historyLaserPower } = fields;
    if (historyLaserPower) this.updateReactiveData('laserPower', historyLaserPower);
  }

  async emitRpcUpdateUsedDevice(_source: unknown, fields: FennowInfo): Promise<void> {
    // The check comes before the new fields are stored, so it still compares with what was known
    // before. It catches its own failures, so the fields are stored in any case.
    if (fields.headCode) await this.checkLaserTip(fields.headCode, false);
    this.updateDeviceInfo(fields);
  }

  /**
   * Both values are broadcast, but only historyHeadCode is also persisted.
   */
  getPersistKeys() {
    return [
      { key: 'historyHeadCode', broadcast: true, persistence: true },
      { key: 'power', broadcast: true, persistence: false },
    ];
  }

  // Which head it is.

  async getHeadType({ checkHeadError = true } = {}): Promise<void> {
    if (this.isSearchHeadType) return;
    this.headQuery = this.readHeadType(checkHeadError);
    await this.headQuery;
  }

  /**
   * Asks once and publishes the answer. A failure does not reject: it is logged, the slots become
   * 0, 0 and unlocked, and isHeadUnknown tells this apart from a machine that really has no head.
   */
  private async readHeadType(checkHeadError: boolean): Promise<void> {
    this.isSearchHeadType = true;
    let slots = { driving: 0, drived: 0, drivingLock: false };
    let isUnknown = true;
    try {
      const { driving = 0, drived = 0, drivingLock, drivingError } = await this.askHead();
      // An empty slot counts as locked, as there is nothing to lock: driving 0 gives true, a head
      // with drivingLock 1 gives true, and a head with drivingLock 0 or none gives false.
      slots = { driving, drived, drivingLock: driving === 0 || drivingLock === 1 };
      // Cleared before the alarm is raised, so an error thrown by checkHeadError is logged but
      // does not make a known head unknown.
      isUnknown = false;
      if (checkHeadError && drivingError === EEPROM_FAULT) this.checkHeadError(driving);
    } catch (error) {
      this.logError('getHeadType', failureText(error));
    } finally {
      // Has to be reset after a failure too, or getHeadType would return at once from then on and
      // the head would stay unknown.
      this.isSearchHeadType = false;
    }
    this.updateHeadInfo(slots);
    this.isHeadUnknown = isUnknown;
  }

  /** For what depends on the head: waits for an answer that is on its way, and asks again when it got lost. */
  async recallHead(): Promise<void> {
    await this.headQuery;
    if (this.isHeadUnknown) await this.getHeadType({ checkHeadError: false });
  }

  /**
   * Gives up when recallHead's second question has failed as well. The number may still be 0,
   * which means that the machine answered and no head is in.
   */
  private async drivingHead(): Promise<number> {
    await this.recallHead();
    if (this.isHeadUnknown) throw new Error('The machine does not tell its head.');
    return this.page.driving;
  }

  private askHead(): Promise<HeadAnswer> {
    return this.apis!.getProcessHeadType!<HeadAnswer>();
  }

  updateHeadInfo(slots: { driving: number; drived: number; drivingLock: boolean }): void {
    this.updateReactiveData(Object.entries(slots));
  }

  /**
   * Asks the machine directly and leaves the page state alone. A 0 falls back to the stored head
   * codes, but a failed request rejects instead of using them.
   */
  async getCurrentHeadCache(): Promise<number | undefined> {
    const { driving } = await this.askHead();
    return driving || this.deviceInfo.headCode || this.deviceInfo.historyHeadCode || undefined;
  }

  /** The machine has reported a change of its head. */
  async updateHeadParams(key: string): Promise<void> {
    // An answer that is on its way may be older than the change.
    if (this.isSearchHeadType) await this.headQuery;
    // Without the wait above, getHeadType would return at once while the older question runs, and
    // the change would be missed.
    await this.getHeadType();
    if (key === 'driving') await this.checkLaserTip(this.page.driving);
    if (key === 'drivingLock') await this.checkHeadSnCode();
  }

  refreshHead() {
    return actionGuards.getProcessingHead.runPaired(this, async () => {
      await this.getHeadType({ checkHeadError: false });
      checkLaserChange(this.page.driving, this);
    });
  }

  /** The phone asks the user; without it the parameters stay, and a job for another power is refused. */
  async checkLaserTip(headCode: number, persist = true): Promise<void> {
    try {
      if (checkLaserChange(headCode, this, persist)) this.laserChangeFn();
    } catch (error) {
      this.logError('checkLaserTip', failureText(error));
    }
  }

  // Its serial number, by which the machine knows whether it was calibrated.

  async readHeadSerial(type: string): Promise<string | false> {
    try {
      const data = { action: 'getSN', sn: '', type };
      return (await this.apis!.getSnCode!<string | false>({ data })) || false;
    } catch (error) {
      // Old firmware refuses the question where the head has none.
      if (!this.useNewProtocol && isRecord(error) && error.code) return false;
      throw error;
    }
  }

  /** Whether the job may go on with this head. */
  async checkHeadSnCode(): Promise<boolean> {
    const { calibModalVisible, drivingLock, driving } = this.page;
    const head = laserHeadTable[driving];
    // While the calibration window is open, or with a head that is unlocked or not in the table,
    // there is nothing to compare, so the job is not held up here.
    if (calibModalVisible || !head || !drivingLock) return true;
    const type = head.power > 0 ? HeadSnType.LASER : head.snType;
    const serial = await this.readHeadSerial(type).catch(() => false as const);
    if (head.isLaserHead) return true;
    if (!serial) {
      track('processingModuleSNIdentificationError', { type: 'Laser' });
      this.emitError('device.fennowmini.no_sn_code', 'warning');
      this.logInfo(resolveSupportLink('community/FennowM/SNerror'));
      return false;
    }
    const kept = await this.apis!.getConfigs!<Record<string, unknown>>({ data: userConfig([head.snType]) });
    // A match lets the job go on without a question. With another serial stored, or none under
    // this key, the user's answer decides.
    return kept[head.snType] === serial || this.calibProcessTip(head.calibType);
  }

  /** Asks whether to calibrate the head now. One question at a time; false stops what was to begin. */
  async calibProcessTip(calibType: string): Promise<boolean> {
    if (this.isAskingForCalibration) return false;
    this.isAskingForCalibration = true;
    const text = (name: string) => `device.fennowmini.check_need_calibration.${name}`;
    const answer = await askUser(this, {
      title: text('process_calibration'),
      message: text('new_process_calibration'),
      confirm: text('calibration'),
      cancel: text('stop_calibration'),
    }).finally(() => {
      // Reset even if the question fails; otherwise each later call would answer false without
      // asking.
      this.isAskingForCalibration = false;
    });
    if (answer === 'cancel') {
      this.emitError(text('tips'));
      return true;
    }
    if (answer === 'confirm') this.openCalibration(calibType, 'Reminder');
    return false;
  }

  openCalibration(calibType: string, source: 'Reminder' | 'DeviceSettings'): void {
    this.updateReactiveData([
      ['calibType', calibType],
      ['calibModalVisible', true],
    ]);
    track('startCalibration', { type: 'Laser', source });
  }

  /** Nothing while nobody can tell. */
  async getLaserCalibStatus(): Promise<boolean | undefined> {
    try {
      const serial = await this.readHeadSerial(HeadSnType.LASER);
      if (!serial) return undefined;
      const kept = await this.apis!.getConfigs!<Record<string, unknown>>({ data: userConfig(snKeys) });
      return snKeys.some((key) => kept[key] === serial);
    } catch (error) {
      this.logError('getLaserCalibStatus', failureText(error));
      return undefined;
    }
  }

  /**
   * Reads the serial under type and stores it under key. The two differ in writeLaserCalibSn,
   * which asks for the general laser serial but stores it under the type of the mounted head.
   */
  async writeSnCode(type: string, key = type): Promise<boolean> {
    try {
      const serial = await this.readHeadSerial(type);
      if (!serial) return false;
      return await this.apis!.writeSnCode!<boolean>({ data: userConfig({ [key]: serial }) });
    } catch (error) {
      this.logError('writeSnCode', failureText(error));
      return false;
    }
  }

  async writeLaserCalibSn(): Promise<boolean> {
    await this.recallHead();
    const snType = laserHeadTable[this.page.driving]?.snType;
    if (snType) return this.writeSnCode(HeadSnType.LASER, snType);
    this.logError('writeLaserCalibSn: no laser head', this.page.driving);
    return false;
  }

  // Its calibration.

  /** Another head's power could set the material on fire. */
  async uploadCalibLaserGcode(focalLen: number): Promise<unknown> {
    // Rejects while the head is unknown, so no program is built or sent on the strength of a
    // guessed power.
    const driving = await this.drivingHead();
    const { power, speed } = calibParamsOf(driving);
    this.logInfo('calibration', {
      driving,
      watts: laserHeadTable[driving]?.power,
      S: power,
      F: speed,
      focalLen,
    });
    return this.uploadGcodeByHTTP(calibCrossProgram(driving, focalLen), 'Laser');
  }

  /** Sends a program that belongs to no task. */
  abstract uploadGcodeByHTTP(gcode: string, toolType: string): Promise<unknown>;

  /** A calibration that can't be read is not the same as none: a job would burn beside its place. */
  async getCalibData(query?: OffsetQuery): Promise<CalibPoint> {
    const read = this.apis?.getOffset;
    // Without a query, or where the interface has no getOffset, the offset is the zero point. A
    // request that fails rejects, and the callers here pass that on.
    return query && read ? read<CalibPoint>({ data: query }) : zeroPoint();
  }

  async setCalibData(offset: string, type: string): Promise<boolean> {
    try {
      return await this.apis!.setOffset!<boolean>({ data: { action: 'write', offset, type } });
    } catch (error) {
      this.logError('setCalibData', failureText(error));
      return false;
    }
  }

  getLaserCalibPoints(): Promise<CalibPoint[]> {
    return readOffsets(CalibOffsetQuery.laser, (query) => this.getCalibData(query));
  }

  /**
   * Both points are read before either is stored, so a failed read leaves the earlier pair in
   * place.
   */
  async getRedCrossCalibData(): Promise<void> {
    const points = await readOffsets(CalibOffsetQuery.redCross, (query) => this.getCalibData(query));
    this.updateDeviceInfo({ redCrossPoint1: points[0], redCrossPoint2: points[1] });
  }

  async getOffsetDataForCorrect(focalLen: number): Promise<{ x: number; y: number }> {
    return laserOffset(await this.getLaserCalibPoints(), focalLen);
  }

  /**
   * Runs the guards of calibration with no work of its own.
   */
  calibCheck() {
    return actionGuards.calibProcess.runPaired(this, () => undefined);
  }
}

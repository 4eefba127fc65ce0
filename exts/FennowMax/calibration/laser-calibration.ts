import { failureText } from '@/common/failure-text';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import { isAtWork } from '@/ext-framework/core/job/processing-state';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import { shortProgram } from '../api/entries';
import type { PartExt } from '../device/fennow-max-ext';
import {
  CalibOffsetQuery,
  HeadSnType,
  laserHeadTable,
  MAX_THICKNESS,
  OFFSET_TYPE,
  type OffsetQuery,
} from '../heads/head-table';
import { calibCrossProgram, calibParamsOf } from './calib-cross';
import { fennowMarks } from './fennow-marks';
import {
  type CalibPoint,
  isOverlap,
  isSamePoint,
  isWholeOffset,
  laserOffset,
  offsetText,
  parseOffsetText,
  readOffsets,
  zeroPoint,
} from './offsets';

interface TornPoints {
  before: readonly CalibPoint[];
  refused: readonly CalibPoint[];
}

interface BurningHead {
  driving: number;
  /** False if the head has none, or doesn't tell it at the moment. */
  serial: string | false;
}

/**
 * Burns the marks of a calibration, and reads and writes its result, which the machine keeps: how far the laser burns beside
 * the red cross.
 */
export class LaserCalibration {
  private isStoring = false;
  /** The heads that have burnt the last crosses, by the height of the cross. */
  private readonly burntBy = new Map<number, BurningHead>();
  /** The head for which the marks were made that the machine has, or is being sent. */
  marksHead?: number;

  /** The marks that were sent last. The machine may still be waiting for its button to burn them. */
  private marks?: MachineRun;
  /** Set while the machine may have one old and one new point: it has refused one, or the app was closed in between. */
  private readonly torn: KeptValue<TornPoints | undefined>;

  constructor(
    private readonly ext: PartExt<
      'delivery' | 'head' | 'orders' | 'runs' | 'serial' | 'storage' | 'useNewProtocol' | 'work'
    >,
  ) {
    this.torn = new KeptValue<TornPoints | undefined>(ext, 'laserPoints', undefined);
  }

  /**
   * Fails if the head is unknown, or the height impossible: another head's power could set the material on fire, and a wrong
   * height drive the head into it.
   */
  async uploadCalibLaserGcode(focalLen: number): Promise<unknown> {
    if (!(focalLen >= 0 && focalLen <= MAX_THICKNESS)) throw new Error(`no material is ${focalLen} mm thick`);
    const marks = this.beginMarks();
    const driving = await this.ext.head.require();
    const { power, speed } = calibParamsOf(driving);
    const watts = laserHeadTable[driving]?.power;
    this.ext.logInfo('calibration', { driving, watts, S: power, F: speed, focalLen });
    this.burntBy.set(focalLen, await this.readHead());
    return this.sendMarks(calibCrossProgram(driving, focalLen), 'Laser', marks, driving);
  }

  private async readHead(): Promise<BurningHead> {
    const { head, page, serial } = this.ext;
    await head.recall();
    return { driving: page.driving, serial: await serial.read(HeadSnType.LASER).catch(() => false) };
  }

  /** Whether another head has burnt the crosses. Each head burns elsewhere, so they would say nothing about this one. */
  private async isOfOtherHead(points: readonly CalibPoint[]): Promise<boolean> {
    const heads = points.flatMap(({ Z }) => this.burntBy.get(Z) ?? []);
    if (heads.length === 0) return false;
    const mounted = await this.readHead();
    return heads.some(
      ({ driving, serial }) =>
        driving !== mounted.driving || (serial && mounted.serial && serial !== mounted.serial),
    );
  }

  /** Sends a program of the native side. */
  uploadGcodeByHTTP(gcode: string, toolType: string): Promise<unknown> {
    return this.sendMarks(gcode, toolType, this.beginMarks());
  }

  /** Marks can be cancelled from the first question on. Leaving the machine cancels them, too. */
  private beginMarks(): MachineRun {
    const { orders, runs } = this.ext;
    const ordered = orders.begin('job');
    this.marks?.keep('calibrationMarks');
    void this.marks?.end();
    const marks = runs.begin('marks', { second: 'beside', stop: () => this.dropMarks() });
    this.marks = marks;
    ordered.addEventListener('abort', () => marks.cancel(ordered.reason), { once: true });
    return marks;
  }

  /** Since the check, another phone may have sent a job. Marks would replace it, and its user burn them instead. */
  private get isJobWaiting(): boolean {
    const { deviceInfo, work } = this.ext;
    return deviceInfo.currentStatus === 'BEFORE_START' && work.reportedTaskId !== '';
  }

  /** Removes marks that still wait on the machine: whoever presses its button next would burn them into his material. */
  private async dropMarks(): Promise<void> {
    const { delivery, deviceInfo } = this.ext;
    if (deviceInfo.currentStatus !== 'BEFORE_START' || this.isJobWaiting) return;
    await delivery.cancel().catch((error) => {
      // The machine may only be busy for a moment. As nobody is there to tap again, it is stopped later.
      if (isRefusal(error)) delivery.stopWhenSeen('');
      throw error;
    });
  }

  /** Sends marks, which have no task. */
  private async sendMarks(
    gcode: string,
    toolType: string,
    marks: MachineRun,
    driving = this.ext.page.driving,
  ): Promise<unknown> {
    const { apis, delivery } = this.ext;
    if (isAtWork(this.ext) || this.isJobWaiting) {
      await marks.end();
      raiseCommonError(CommonError.BUSY);
    }
    // From now on, the machine's reports no longer belong to a frame.
    this.ext.work.leaveFrame();
    const upload = delivery.beginJob(marks.signal);
    const { signal } = upload;
    await marks.borrow(fennowMarks(this.ext), true);
    upload.throwIfCancelled();
    await apis!.setToolType!({ params: { type: toolType } });
    upload.throwIfCancelled();
    const params = { gcodeType: 'txt', operate: 'normal' };
    return delivery.transferJob(upload, '', async (onOrder) => {
      this.marksHead = driving;
      try {
        return await apis!.uploadGcode!({ data: gcode, params, signal, onOrder, ...shortProgram(this.ext) });
      } catch (error) {
        // The marks have not arrived, so what waits on the machine from now on is something else.
        this.marksHead = undefined;
        throw error;
      }
    });
  }

  /** Fails if the calibration can't be read: if that counted as "none", a job would be burnt beside its place. */
  async getCalibData(query?: OffsetQuery): Promise<CalibPoint> {
    const read = this.ext.apis?.getOffset;
    if (!query || !read) return zeroPoint();
    const ask = () => read<CalibPoint | false>({ data: query });
    // A single empty answer doesn't mean that there is no calibration.
    return (await ask()) || (await ask()) || zeroPoint();
  }

  /** For the native screens, where the user may confirm before the red cross covers the burnt one. */
  async storeOffset(offset: string, type: string): Promise<boolean> {
    if (isAtWork(this.ext)) {
      this.ext.logError('setCalibData: the machine is at work');
      return false;
    }
    const point = parseOffsetText(offset);
    // The third point is the place of the probe.
    const isOfCross = type === OFFSET_TYPE.drivingLaser && point.R !== 3;
    if (isOfCross && (!isWholeOffset(offset) || !isOverlap(point) || (await this.isOfOtherHead([point])))) {
      this.ext.logError('setCalibData: no offset, or one that is too large or of another head', offset);
      return false;
    }
    return this.setCalibData(offset, type);
  }

  async setCalibData(offset: string, type: string): Promise<boolean> {
    try {
      return await this.ext.apis!.setOffset!<boolean>({ data: { action: 'write', offset, type } });
    } catch (error) {
      this.ext.logError('setCalibData', failureText(error));
      return false;
    }
  }

  /** Stores both points or none, as a new point doesn't fit an old one. */
  async storePoints(measured: readonly { x: number; y: number; z: number }[]): Promise<boolean> {
    const points = measured.map(({ x, y, z }) => ({ X: x, Y: y, Z: z }));
    if (await this.isOfOtherHead(points)) return false;
    const before = this.torn.value?.before ?? (await this.getLaserCalibPoints());
    this.torn.value = { before, refused: points };
    this.isStoring = true;
    try {
      const isStored = await this.writePoints(points);
      if (isStored || (await this.writePoints(before))) this.torn.value = undefined;
      return isStored;
    } finally {
      this.isStoring = false;
    }
  }

  private async writePoints(points: readonly CalibPoint[]): Promise<boolean> {
    for (const [at, point] of points.entries()) {
      if (!(await this.setCalibData(offsetText(at + 1, point), OFFSET_TYPE.drivingLaser))) return false;
    }
    return true;
  }

  async getLaserCalibPoints(): Promise<CalibPoint[]> {
    const points = await readOffsets(CalibOffsetQuery.laser, (query) => this.getCalibData(query));
    const torn = this.torn.value;
    if (!torn || this.isStoring) return points;
    const { before, refused } = torn;
    // If a point is neither the old nor the new one, another phone has calibrated the machine since.
    const isTorn =
      points.every((point, at) => isSamePoint(point, before[at]) || isSamePoint(point, refused[at])) &&
      !points.every((point, at) => isSamePoint(point, refused[at]));
    if (isTorn && !(await this.writePoints(before))) {
      throw new Error('the machine keeps a calibration that is half old and half new');
    }
    this.torn.value = undefined;
    return isTorn ? [...before] : points;
  }

  async getRedCrossCalibData(): Promise<void> {
    const points = await readOffsets(CalibOffsetQuery.redCross, (query) => this.getCalibData(query));
    this.ext.updateDeviceInfo({ redCrossPoint1: points[0], redCrossPoint2: points[1] });
  }

  async getOffsetDataForCorrect(focalLen: unknown): Promise<{ x: number; y: number }> {
    return laserOffset(await this.getLaserCalibPoints(), focalLen);
  }
}

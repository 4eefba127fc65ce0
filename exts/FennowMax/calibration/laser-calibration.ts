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
  /** False for one that has none or doesn't tell it just now. */
  serial: string | false;
}

/** Where the laser burns beside the red cross, as the machine keeps it, and the program that finds it out. */
export class LaserCalibration {
  private isStoring = false;
  /** The heads of the last crosses, by their heights. */
  private readonly burntBy = new Map<number, BurningHead>();
  /** For which the marks were made that the machine has, or is being sent. */
  marksHead?: number;

  /** The machine may still wait for its button. */
  private marks?: MachineRun;
  /** The machine may have one point of each: it has refused the others, or the app has ended between the two. */
  private readonly torn: KeptValue<TornPoints | undefined>;

  constructor(
    private readonly ext: PartExt<
      'delivery' | 'head' | 'orders' | 'runs' | 'serial' | 'storage' | 'useNewProtocol' | 'work'
    >,
  ) {
    this.torn = new KeptValue<TornPoints | undefined>(ext, 'laserPoints', undefined);
  }

  /** Another head's power could set the material on fire, and another height drive the head into it. */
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

  /** Each burns elsewhere: a cross of the one before says nothing of this one. */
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

  /** From the first question on, a cancel ends them, and so does leaving the machine. */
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

  /** Marks take the place of what waits: another phone may have sent it since the check, and its user burn them instead. */
  private get isJobWaiting(): boolean {
    const { deviceInfo, work } = this.ext;
    return deviceInfo.currentStatus === 'BEFORE_START' && work.reportedTaskId !== '';
  }

  /** Whoever comes next and presses the machine's button would burn them into his material. */
  private async dropMarks(): Promise<void> {
    const { delivery, deviceInfo } = this.ext;
    if (deviceInfo.currentStatus !== 'BEFORE_START' || this.isJobWaiting) return;
    await delivery.cancel().catch((error) => {
      // It may only be busy for a moment, and nobody is there to tap once more.
      if (isRefusal(error)) delivery.stopWhenSeen('');
      throw error;
    });
  }

  /** They belong to no task. */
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
    // Whatever is reported from now on is no frame's.
    this.ext.work.leaveFrame();
    const upload = delivery.beginJob(marks.signal);
    const { signal } = upload;
    upload.throwIfCancelled();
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
        // What waits on the machine from now on is another's.
        this.marksHead = undefined;
        throw error;
      }
    });
  }

  /** A calibration that can't be read is not the same as none: a job would burn beside its place. */
  async getCalibData(query?: OffsetQuery): Promise<CalibPoint> {
    const read = this.ext.apis?.getOffset;
    if (!query || !read) return zeroPoint();
    const ask = () => read<CalibPoint | false>({ data: query });
    // One empty answer doesn't say that it has none.
    return (await ask()) || (await ask()) || zeroPoint();
  }

  /** For the native screens, whose user may confirm while the head still stands elsewhere. */
  async storeOffset(offset: string, type: string): Promise<boolean> {
    if (isAtWork(this.ext)) {
      this.ext.logError('setCalibData: the machine is at work');
      return false;
    }
    const point = parseOffsetText(offset);
    // The third one is the place of the probe.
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

  /** Both or none: a new point does not belong to an old one. */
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
    // Another phone may have calibrated it since.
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

import { failureText } from '@/common/failure-text';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isAtWork } from '@/ext-framework/processing/delivery/assert-still-free';
import type { PartExt } from '../device/fennow-max-ext';
import { CalibOffsetQuery, laserHeadTable, MAX_THICKNESS, type OffsetQuery } from '../heads/head-table';
import { calibCrossProgram, calibParamsOf } from './calib-cross';
import { type CalibPoint, laserOffset, readOffsets, zeroPoint } from './offsets';

/** Where the laser burns beside the red cross, as the machine keeps it, and the program that finds it out. */
export class LaserCalibration {
  constructor(private readonly ext: PartExt<'delivery' | 'head' | 'orders'>) {}

  /** Another head's power could set the material on fire, and another height drive the head into it. */
  async uploadCalibLaserGcode(focalLen: number): Promise<unknown> {
    if (!(focalLen >= 0 && focalLen <= MAX_THICKNESS)) throw new Error(`no material is ${focalLen} mm thick`);
    const ordered = this.ext.orders.begin('job');
    const driving = await this.ext.head.require();
    const { power, speed } = calibParamsOf(driving);
    const watts = laserHeadTable[driving]?.power;
    this.ext.logInfo('calibration', { driving, watts, S: power, F: speed, focalLen });
    return this.uploadGcodeByHTTP(calibCrossProgram(driving, focalLen), 'Laser', ordered);
  }

  /** Sends a program that belongs to no task. */
  async uploadGcodeByHTTP(
    gcode: string,
    toolType: string,
    ordered = this.ext.orders.begin('job'),
  ): Promise<unknown> {
    const { apis, delivery } = this.ext;
    if (isAtWork(this.ext)) raiseCommonError(CommonError.BUSY);
    const upload = delivery.beginJob(ordered);
    const { signal } = upload;
    upload.throwIfCancelled();
    await apis!.setToolType!({ params: { type: toolType } });
    upload.throwIfCancelled();
    const params = { gcodeType: 'txt', operate: 'normal' };
    return delivery.transferJob(upload, '', (onOrder) =>
      apis!.uploadGcode!({ data: gcode, params, signal, onOrder }),
    );
  }

  /** A calibration that can't be read is not the same as none: a job would burn beside its place. */
  async getCalibData(query?: OffsetQuery): Promise<CalibPoint> {
    const read = this.ext.apis?.getOffset;
    return query && read ? read<CalibPoint>({ data: query }) : zeroPoint();
  }

  async setCalibData(offset: string, type: string): Promise<boolean> {
    try {
      return await this.ext.apis!.setOffset!<boolean>({ data: { action: 'write', offset, type } });
    } catch (error) {
      this.ext.logError('setCalibData', failureText(error));
      return false;
    }
  }

  getLaserCalibPoints(): Promise<CalibPoint[]> {
    return readOffsets(CalibOffsetQuery.laser, (query) => this.getCalibData(query));
  }

  async getRedCrossCalibData(): Promise<void> {
    const points = await readOffsets(CalibOffsetQuery.redCross, (query) => this.getCalibData(query));
    this.ext.updateDeviceInfo({ redCrossPoint1: points[0], redCrossPoint2: points[1] });
  }

  async getOffsetDataForCorrect(focalLen: unknown): Promise<{ x: number; y: number }> {
    return laserOffset(await this.getLaserCalibPoints(), focalLen);
  }
}

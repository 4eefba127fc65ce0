import type { Logger } from '@/common/log';
import type { WalkBorderParams } from '@/ext-framework/contract/ext-events';
import type { WalkBorderMode } from '@/ext-framework/contract/planning';
import { rectInsideArea } from '@/ext-framework/core/checks/area-collision';
import { FRAMING } from '@/ext-framework/core/reports/work-reports';
import { assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import { DeliveredFrame } from '@/ext-framework/processing/delivery/delivered-frame';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { boxOfRect } from '@/gcode/job/bounds';
import { rectPathData } from '@/gcode/job/svg';
import { withDataChecks, withDeviceChecks } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type FrameSelection, selectionToFrame } from './frame-selection';

const PLAIN_TEXT = { type: 'text/plain' };
const OUTSIDE = 'device.process.element_out_zoom';

const workReports = [
  ...['WORK_PREPARED', 'WORK_STARTED', 'WORK_PAUSED'],
  ...['WORK_STOPED', 'WORK_FINISHED', 'WORK_FAILED'],
] as const;

const designChecks = withDataChecks('walkBorder');
const frameChecks = withDeviceChecks('startWalkBorder');
/** For a frame on the bed, a broken attachment doesn't matter: it may have been taken off since the last job. */
const onBed = { ignoreKeys: ['uAxisAbnormality'] };

type FrameOrder = Record<'loopPrint' | 'gcodeType', string>;

/** Framing: the machine traces the outline of the job with little light before it burns. */
export class FrameProcessor extends DeliveredFrame<SabloMaxDevice> {
  /** The framing program of the last prepared job. */
  walkBorderGcode = '';
  protected readonly logger: Logger;

  constructor(ext: SabloMaxDevice) {
    super(ext);
    this.logger = ext.createLogger('[加工]');
    for (const type of workReports) {
      ext.on(type, ({ info } = {}) => ext.delivery.frames.hold(type === 'WORK_PAUSED' && info === FRAMING));
    }
  }

  setWalkBorderMode(mode: WalkBorderMode): void {
    const { defaultSpeedByMode } = this.ext.config.process.walkBorder;
    this.updateWalkBorderParams({ mode, speed: defaultSpeedByMode[mode] });
  }
  updateWalkBorderParams(params: Partial<WalkBorderParams>): void {
    this.ext.walkBorderParams = { ...this.ext.walkBorderParams, ...params };
  }

  updateWalkBorderGcode(program: string): void {
    this.walkBorderGcode = program;
  }

  startWalkBorder(program: string): Promise<void> {
    return this.start(program);
  }
  replaceWalkBorder(program: string): Promise<void> {
    return this.replace(program);
  }
  stopWalkBorder(): Promise<void> {
    return this.end();
  }

  /** Programs without a design are framed, too, and need no check of one. */
  protected send(program: string, ordered: AbortSignal): Promise<void> {
    const { ext } = this;
    // Read now, as another design may be read during the checks.
    const order = this.frameOrder();
    const place = ext.dataParser && !ext.jobUsage.axesOf(ext.dataParser).U ? onBed : {};
    const start = () =>
      frameChecks.run(ext, (_) => this.order(program, ext.delivery.beginFrame(ordered), order), place);
    return ext.dataParser ? designChecks.run(ext, start) : start();
  }

  /** Frames a program of its own, whatever is on the canvas. */
  startCalibrationFrame(program: string): Promise<void> {
    const { ext } = this;
    const ordered = ext.orders.begin('frame');
    const frame = { loopPrint: '1', gcodeType: 'frame' };
    return frameChecks.run(ext, (_) => this.order(program, ext.delivery.beginFrame(ordered), frame), onBed);
  }

  private async order(program: string, frame: UploadAttempt, order: FrameOrder): Promise<void> {
    const { signal } = frame;
    const { delivery, useNewProtocol } = this.ext;
    const apis = this.ext.apis!;
    if (useNewProtocol) {
      await apis.uploadWalkBorder!({ data: new Blob([program], PLAIN_TEXT), signal });
      await delivery.orderFrame(frame, async () => {
        // A job that was still being sent may have arrived meanwhile. The machine would drop it for the frame.
        assertStillFree(this.ext);
        return apis.uploadWalkBorderConfig!({ data: order });
      });
    } else {
      const request = { data: { gcode: program }, params: order };
      await delivery.orderFrame(frame, () => apis.uploadWalkBorder!(request));
    }
  }

  protected override async sendInPlace(program: string, signal: AbortSignal): Promise<void> {
    const { delivery, useNewProtocol } = this.ext;
    const apis = this.ext.apis!;
    const loopPrint = Number(this.frameOrder().loopPrint);
    if (useNewProtocol) {
      await apis.replaceWalkBorder!({ data: new Blob([program], PLAIN_TEXT), signal });
      const data = { gcodeType: 'frame', loopPrint };
      await delivery.orderFrame({ signal }, () => apis.replaceWalkBorderConfig!({ data }));
    } else {
      const request = { data: { gcode: program }, params: { fileType: 'txt', loopPrint } };
      await delivery.orderFrame({ signal }, () => apis.replaceWalkBorder!(request));
    }
  }

  protected override async halt(stop: () => Promise<void>): Promise<void> {
    const { dataParser } = this.ext;
    if (dataParser) dataParser.isWalkBorder = false;
    await stop();
  }

  async stopWalkBorderInProcess(): Promise<void> {
    if (this.ext.deviceInfo.currentStatus === 'FRAME_WORKING') await this.end();
  }

  /** How the machine runs a frame: again and again, unless that would turn the workpiece further each time. */
  protected frameOrder(mode = this.ext.dataParser?.processMode): FrameOrder {
    const isConveyor = mode === 'CONVEYOR_EXTENSION';
    return {
      loopPrint: isConveyor || mode === 'LASER_CYLINDER' ? '0' : '1',
      gcodeType: isConveyor ? 'frameExt' : 'frame',
    };
  }

  /** A running frame follows what the user selects. */
  async walkBorderInRealTime(): Promise<void> {
    const { ext } = this;
    if (this.isFrameFixed || !this.canFrameInRealTime) return this.logger.log('no framing');
    const ordered = ext.orders.beginChange('frame');
    const selection = await selectionToFrame(ext);
    if (!selection) return;
    const { width, height } = ext.getCurrentArea(ext.processingMode).current;
    if (!rectInsideArea(selection.rect, { width, height })) {
      ext.showMessage({ key: OUTSIDE, contentI18nKey: OUTSIDE, type: 'info' });
      return;
    }
    const program = await this.frameOf(selection);
    if (program && !ordered.aborted) await this.replace(program);
  }

  /** While its safety key is in use, the machine doesn't frame at all. */
  protected get isFrameFixed(): boolean {
    return Boolean(this.ext.md?.supportAndEnable);
  }

  /** Only this app's own frame is changed: by another phone's, somebody may be laying his material in place. */
  private get canFrameInRealTime(): boolean {
    const { connected, processingMode = 'LASER_PLANE', config, delivery } = this.ext;
    const isFollowing = config.usePermissions.realTimeWalkBorder.includes(processingMode);
    return connected && isFollowing && delivery.frames.isAtWork;
  }

  /** Undefined if the program could not be made. */
  protected async frameOf({ ids, rect }: FrameSelection): Promise<string | undefined> {
    const { dataSource, gcodeBuilder, walkBorderParams } = this.ext;
    const outline = walkBorderParams.mode === 'outline' && dataSource?.canvasManager.extractContours(ids);
    const box = boxOfRect(rect);
    return gcodeBuilder.reGeneralWalkBorderGcode({ ...box, path: outline || rectPathData(box) });
  }
}

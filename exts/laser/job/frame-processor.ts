import type { Logger } from '@/common/log';
import { rectInsideArea } from '@/ext-framework/core/checks/area-collision';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { boxOfRect } from '@/gcode/job/bounds';
import { rectPathData } from '@/gcode/job/svg';
import { withDataChecks, withDeviceChecks } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type FrameSelection, selectionToFrame } from './frame-selection';

const PLAIN_TEXT = { type: 'text/plain' };
const OUTSIDE = 'device.process.element_out_zoom';

const designChecks = withDataChecks('walkBorder');
const frameChecks = withDeviceChecks('startWalkBorder');

/** Framing: the machine traces the outline of the job with little light before it burns. */
export class FrameProcessor {
  /** The framing program of the last prepared job. */
  walkBorderGcode = '';
  protected readonly logger: Logger;

  constructor(protected readonly ext: SabloMaxDevice) {
    this.logger = ext.createLogger('[加工]');
  }

  updateWalkBorderGcode(program: string): void {
    this.walkBorderGcode = program;
  }

  /** A program may also come without a design, which then needs no check. */
  startWalkBorder(program: string): Promise<void> {
    const { ext } = this;
    const ordered = ext.orders.begin('frame');
    const start = () =>
      frameChecks.run(ext, () => this.startWalkBorderCore(program, ext.delivery.beginFrame(ordered)));
    return ext.dataParser ? designChecks.run(ext, start) : start();
  }

  /** Traces a program of its own, whatever is on the canvas. */
  startCalibrationFrame(program: string): Promise<void> {
    const { ext } = this;
    const ordered = ext.orders.begin('frame');
    return frameChecks.run(ext, () =>
      this.startWalkBorderCore(program, ext.delivery.beginFrame(ordered), {
        loopPrint: '1',
        gcodeType: 'frame',
      }),
    );
  }

  private async startWalkBorderCore(
    program: string,
    frame: UploadAttempt,
    order = this.frameOrder,
  ): Promise<void> {
    if (!program.trim()) throw new Error('There is no framing program.');
    frame.throwIfCancelled();
    const { signal } = frame;
    const { delivery, useNewProtocol } = this.ext;
    const apis = this.ext.apis!;
    if (useNewProtocol) {
      await apis.uploadWalkBorder!({ data: new Blob([program], PLAIN_TEXT), signal });
      await delivery.orderFrame(frame, () => apis.uploadWalkBorderConfig!({ data: order }));
    } else {
      const request = { data: { gcode: program }, params: order };
      await delivery.orderFrame(frame, () => apis.uploadWalkBorder!(request));
    }
  }

  /** Swaps the program of a frame that is running. */
  async replaceWalkBorder(program: string): Promise<void> {
    const apis = this.ext.apis!;
    if (this.ext.useNewProtocol) {
      await apis.replaceWalkBorder!({ data: new Blob([program], PLAIN_TEXT) });
      await apis.replaceWalkBorderConfig!({ data: { gcodeType: 'frame', loopPrint: 1 } });
    } else {
      await apis.replaceWalkBorder!({ data: { gcode: program }, params: { fileType: 'txt', loopPrint: 1 } });
    }
  }

  stopWalkBorder(): Promise<void> {
    return this.ext.stopWalkBorder();
  }

  async stopWalkBorderInProcess(): Promise<void> {
    if (this.ext.deviceInfo.currentStatus === 'FRAME_WORKING') await this.stopWalkBorder();
  }

  /** How the machine takes a frame: round and round, unless that would turn the workpiece on and on. */
  protected get frameOrder(): { loopPrint: string; gcodeType: string } {
    const mode = this.ext.dataParser?.processMode;
    const isConveyor = mode === 'CONVEYOR_EXTENSION';
    return {
      loopPrint: isConveyor || mode === 'LASER_CYLINDER' ? '0' : '1',
      gcodeType: isConveyor ? 'frameExt' : 'frame',
    };
  }

  /** While the machine frames, the frame follows what the user selects. */
  async walkBorderInRealTime(): Promise<void> {
    const { ext } = this;
    if (this.isFrameFixed || !this.canFrameInRealTime) return this.logger.log('no framing');
    const selection = await selectionToFrame(ext);
    if (!selection) return;
    const { width, height } = ext.getCurrentArea(ext.processingMode).current;
    if (!rectInsideArea(selection.rect, { width, height })) {
      ext.showMessage({ key: OUTSIDE, contentI18nKey: OUTSIDE, type: 'info' });
      return;
    }
    const program = await this.frameOf(selection);
    if (program) await this.replaceWalkBorder(program);
  }

  /** With its safety key on, the machine does not frame at all. */
  protected get isFrameFixed(): boolean {
    return Boolean(this.ext.md?.supportAndEnable);
  }

  private get canFrameInRealTime(): boolean {
    const { isFrame, connected, processingMode = 'LASER_PLANE', config } = this.ext;
    return isFrame && connected && config.usePermissions.realTimeWalkBorder.includes(processingMode);
  }

  /** Answers nothing when the program could not be made. */
  protected async frameOf({ ids, rect }: FrameSelection): Promise<string | undefined> {
    const { dataSource, gcodeBuilder, walkBorderParams } = this.ext;
    const outline = walkBorderParams.mode === 'outline' && dataSource?.canvasManager.extractContours(ids);
    const box = boxOfRect(rect);
    return gcodeBuilder.reGeneralWalkBorderGcode({ ...box, path: outline || rectPathData(box) });
  }
}

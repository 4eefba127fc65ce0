/*
 * Fills the manifest of a job or a frame and drives the making of its program. genProcessParams
 * writes the job-wide values into parser.source, and genProcessElements later reads accel,
 * focalLen and transform back from there, so the parameters must be set first. For a job it also
 * rebuilds the process and task lists on the page, which a frame leaves alone. processGcode runs
 * the base class and then measures the file, and rebuildGcode repeats that with a new material
 * height.
 */
import { markRaw } from 'vue';
import { failureText } from '@/common/failure-text';
import { askTwice, withTimeout } from '@/common/timing';
import { assertWithinBed } from '@/ext-framework/core/checks/bed-limits';
import {
  GcodeBuilder,
  type GcodeOptions,
  type ManifestOptions,
} from '@/ext-framework/processing/job/gcode-builder';
import { manifestPower, manifestSpeed } from '@/gcode/job/element-fields';
import { round3 } from '@/gcode/job/element-values';
import type { GcodeReply } from '@/gcode/job/platform';
import type { SetupResult } from '@/gcode/job/setup';
import type { WalkBorderParams } from '@/gcode/job/types';
import { axes } from '@/gcode/strategies/process-params';
import { compileTemplate } from '@/gcode/template';
import { laserOffset, pointsText } from '../calibration/offsets';
import { frameDesignChecks } from '../checks/guards';
import type { FennowInfo } from '../device/fennow-info';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { type ElementMachine, prepareElements } from './element-program';
import { fileSize } from './file-size';
import { buildProcessLists } from './process-tasks';
import { templates } from './templates';

/** How long a job waits for the answer about the air assist, in ms. */
const ANSWER_MS = 2000;

/**
 * Compiled once on loading, as only the tail has a value to fill in for each program; the head is
 * used as fixed text.
 */
const gCodeTail = compileTemplate(templates.gCodeTail);

/** Fills the manifest of a job, and makes its programs. */
export class FennowMaxGcodeBuilder extends GcodeBuilder<FennowMaxExt> {
  /** Of the last program, in bytes. */
  gCodeFileSize = 0;

  get isLaserPlane(): boolean {
    return this.ext.processingMode === 'LASER_PLANE';
  }

  // The manifest.

  override genProcessParams({ isWalkBorder = this.parser.isWalkBorder }: ManifestOptions = {}): void {
    // Framing must not reset these lists, or the tasks of the job already prepared would be lost.
    if (!isWalkBorder) this.ext.steps.initProcessTask();
    const { processingMode: processMode } = this.ext;
    const { width: w, height: h } = this.ext.getCurrentArea(processMode).current;
    // overScanRequired and rollerMultiple are taken out so that the spread below doesn't carry
    // them into the manifest. accel is taken out to be written as a number, with 0 if it is
    // missing or not numeric.
    const { overScanRequired, rollerMultiple, accel, ...buildParams } = this.ext.config.process.buildParams;
    const { focalLen, distance, heightMeasureMode, scanDirection } = this.parser.processingModeData as Record<
      string,
      unknown
    >;
    // The spread comes first, so the values named here win over build parameters of the same name.
    // Any scanDirection other than 'bottomToTop' becomes 'leftToRight'.
    this.parser.source.updateProcessParams({
      ...buildParams,
      processMode,
      start: { x: 0, y: 0, z: 0 },
      focalLen,
      accel: Number(accel) || 0,
      offset: { x: 0, y: 0 },
      size: { w, h },
      transform: axes(['X', 1], ['Y', 1]),
      distance,
      heightMeasureMode,
      isWalkBorder,
      useDebug: true,
      processDirection: {
        direct: scanDirection === 'bottomToTop' ? 'bottomToTop' : 'leftToRight',
        angle: 0,
      },
    });
    if (!isWalkBorder) this.taskGroupe();
  }

  /** Sorts out what each head does of the job, and what the machine does in one go. */
  taskGroupe(): void {
    const { ext, parser } = this;
    // Power and speed are converted on copies, so the parser's own rows keep their units.
    const rows = parser.elementsData.map(({ processingParams: { power, speed, ...params } }) => ({
      ...params,
      power: manifestPower(power),
      speed: manifestSpeed(speed),
    }));
    // The mounted power is only a fallback: a group whose first row names laser_20W gets 20,
    // whatever head is fitted.
    const lists = buildProcessLists(rows, ext.power.getLaserPowerCache());
    // The index goes back to 0 together with the new lists, since an old one could point past
    // their end. markRaw keeps Vue from making the element rows reactive.
    ext.updateReactiveData([
      ['processing.processList', lists.processList],
      ['processing.taskList', lists.taskList],
      ['processing.processListData', markRaw(lists.processListData)],
      ['processing.processTaskId', 0],
    ]);
  }

  override async genProcessElements({ isWalkBorder = false }: ManifestOptions = {}): Promise<void> {
    const { ext, parser } = this;
    const { source } = parser;
    // Awaited first, because it replaces the transform in the source that prepareElements receives
    // below.
    await this.placeHead(isWalkBorder);
    const { deviceInfo, config } = ext;
    const { isAbnormalShakingMachine, power } = deviceInfo;
    // A power that is missing, 0 or not numeric counts as 5 for the backlash. A frame gets no
    // accessory command, but the air assist is asked for in both cases.
    prepareElements(source, {
      accel: Number(source.params.accel),
      focalLen: source.params.focalLen,
      backlash: config.process.backlash(Number(power) || 5),
      accessoriesConfig: isWalkBorder ? '' : await this.accessoryCommand(),
      airAssist: await this.airAssist(),
      isShaking: isAbnormalShakingMachine,
      isWalkBorder,
    });
  }

  /** The laser burns beside the red cross by which the material was placed. A frame follows the cross itself. */
  private async placeHead(isWalkBorder: boolean): Promise<void> {
    const { ext, logger, parser } = this;
    const { params } = parser.source;
    // A frame and a machine without calibration points both end up with an offset of 0, 0.
    const points = isWalkBorder ? undefined : await ext.calibration.getLaserCalibPoints();
    if (points) parser.calibration = pointsText(points);
    const { x, y } = points ? laserOffset(points, params.focalLen) : { x: 0, y: 0 };
    const offsets: Record<string, number> = { X: round3(x), Y: round3(y) };
    logger.log('laser offset: ', { calibLaserX: offsets.X, calibLaserY: offsets.Y });
    // The offset is replaced, not added to, so repeated runs don't accumulate. With offsets X 1.5
    // and Y -2, the axis whose targetKey is 'X' gets 1.5, and one with neither key gets 0.
    const transform = params.transform?.map((axis) => ({ ...axis, offset: offsets[axis.targetKey] ?? 0 }));
    parser.source.updateProcessParams({ transform });
  }

  /** Asks the machine, as the user may only just have plugged the air assist in, and without air a cut may catch fire. */
  private async airAssist(): Promise<ElementMachine['airAssist']> {
    const { ext, logger } = this;
    // Started without waiting, so that it runs alongside the question below; it is awaited before
    // deviceInfo is read.
    const renewed = ext.renewSettings();
    try {
      // The time limit sits inside the function, so it applies to each attempt and not to both
      // together.
      const ask = () => withTimeout(ext.apis!.getAirAssist!<FennowInfo>(), ANSWER_MS);
      ext.updateDeviceInfo((await askTwice(ask)) ?? {});
    } catch (error) {
      // A failed question doesn't stop the job: what deviceInfo already holds then decides about
      // the air.
      logger.error('getAirAssist', failureText(error));
    }
    await renewed;
    const { hasAirassist, airAssistCut, airAssistGrave } = ext.deviceInfo;
    return hasAirassist ? { airAssistCut, airAssistGrave } : undefined;
  }

  private async accessoryCommand(): Promise<string> {
    try {
      return (await this.ext.getAccessoriesGcode()).head;
    } catch (error) {
      // The job is still made, with the same empty command that a frame gets.
      this.logger.error('the command of the accessories failed: ', failureText(error));
      return '';
    }
  }

  /** A frame ends where the head stood before it. */
  override generalGcodeHeadAndTail({ isWalkBorder = this.parser.isWalkBorder }: ManifestOptions = {}): void {
    // A frame with the head at X 120, Y 80 ends at 120, 80. A job, or a frame whose head position
    // is unknown, ends at 0, 0.
    const { X = 0, Y = 0 } = (isWalkBorder && this.ext.deviceInfo.headPosition) || {};
    const originPoint = { x: round3(Number(X)), y: round3(Number(Y)) };
    const { source } = this.parser;
    source.updateGcodeHead(templates.gCodeHead);
    source.updateGcodeTail(gCodeTail({ originPoint }));
  }

  // The programs.

  override async beforeGenGcode(options?: GcodeOptions): Promise<SetupResult | undefined> {
    // Elements, head and tail must be in the source before the base class goes on with it.
    await this.genProcessElements();
    this.generalGcodeHeadAndTail();
    return super.beforeGenGcode(options);
  }

  override async processGcode(options?: GcodeOptions): Promise<GcodeReply | undefined> {
    const reply = await super.processGcode(options);
    // The reply is returned whatever its code, so callers have to check it themselves, as
    // rebuildGcode does.
    this.gCodeFileSize = await this.calcGcodeFileSize();
    return reply;
  }

  /** Makes the program again for another height of the material: from the design, as a frame may have been made since. */
  async rebuildGcode(_: unknown, focalLen?: number | null): Promise<true> {
    const { ext, parser, logger } = this;
    try {
      await this.takeForJob();
      // For the bare bed the height is 0.
      if (focalLen || focalLen === 0) parser.source.updateProcessParams({ focalLen, z_num: focalLen });
      await ext.programs.prepare(async () => {
        // A failure can arrive as a reply code instead of an exception. Anything but 0, a missing
        // reply included, is turned into an error that keeps the reply as its cause.
        const reply = await this.processGcode();
        if (reply?.code !== 0) throw new Error('The program could not be made.', { cause: reply });
      });
      return true;
    } catch (error) {
      logger.error('rebuild error: ', error);
      throw error;
    }
  }

  async calcGcodeFileSize(): Promise<number> {
    try {
      // 0 can also mean that the file service knew no size, so it doesn't prove that the program
      // is empty.
      return await fileSize(this.ext, this.ext.taskManager.tempTask.gcode);
    } catch (error) {
      this.logger.error('calcGcodeFileSize failed: ', failureText(error));
      return 0;
    }
  }

  /** A frame runs with the laser off. */
  override getWalkBorderParams(): WalkBorderParams {
    // A mode in the stored data would replace 'rect', as it is spread last.
    return { mode: 'rect', ...this.ext.walkBorder.data };
  }

  override walkBorderGcode(): Promise<void> {
    return frameDesignChecks.run(this.ext, () => {
      const { ext } = this;
      // Comes before the base class makes the frame, so a design beyond the bed stops here.
      // Without a dataParser this check is skipped.
      if (ext.dataParser) assertWithinBed(ext, ext.dataParser);
      return super.walkBorderGcode();
    });
  }
}

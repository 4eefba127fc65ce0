/*
 * Turns a design into a program in two steps. `parseData` reads the design and leaves a parser in
 * `ext.dataParser`; `calculateGCode` then makes the program through that parser, or directly with
 * the G-code builder if there is none. The order of the light sources has to be chosen before
 * `parseData`, which hands the weights to the parser. A failed `parseData` step leaves no parser
 * behind, and a cancelled order makes `calculateGCode` throw instead of returning a program.
 */
import { LIGHT_SOURCE_WEIGHTS, type LightSourceWeights } from '@/gcode/job/arrange';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { CanvasDeviceData, CanvasElement } from '@/gcode/job/types';
import type { ProcessMode } from '../../contract/processing';
import { shootJob } from '../../core/job/job-shot';
import { drawAsAsked } from './design-as-asked';
import { JobEvents } from './job-events';
import type { ProcessingExt } from './processing-ext';

export interface ParseRequest {
  isWalkBorder: boolean;
  /** By default the canvas of the extension. */
  canvasData?: unknown;
  deviceData?: unknown;
}

export interface CalculatedJob {
  /** The program's path, or one for each layer. */
  code: string | string[] | undefined;
  preViewPath: unknown;
  processingMode: ProcessMode;
}

/** Makes the program of a job from the design. */
export class JobPreparation<E extends ProcessingExt = ProcessingExt> extends JobEvents<E> {
  /**
   * `setLightSourcePriority` replaces the whole object, so a parser made earlier keeps the weights
   * it was given.
   */
  private lightSourceWeights: LightSourceWeights = LIGHT_SOURCE_WEIGHTS;

  async parseData(request: ParseRequest): Promise<void> {
    const { ext } = this;
    const { isWalkBorder } = request;
    const { elements, settings } = await this.readDesign(request);
    await prepareExclusively(async () => {
      // Cleared first: if a later step fails, the job before must not run instead.
      ext.dataParser = undefined;
      await ext.fileHelper.emptyAppDirSync(ext.taskManager.tempTask.originalDataPath);
      await ext.zqm.activeGcodeGenerate();
      const parser = ext.gcodeBuilder.preProcessGcodeData();
      // The arrow function keeps `ext` as `this` when the parser calls it.
      parser.transformCurrentForGk = (...args) => ext.transformCurrentForGk(...args);
      parser.lightSourceWeights = this.lightSourceWeights;
      try {
        parser.parse(elements, settings, ext.appContext.layerOrder, isWalkBorder);
      } catch (error) {
        this.logger.error('parseData error =>', error);
        throw error;
      }
      // Assigned only after parsing, so a design that cannot be parsed leaves the field undefined.
      ext.dataParser = parser;
      this.placeRotaryStart(settings);
      try {
        await ext.gcodeBuilder.genProcessParams();
      } catch (error) {
        // The parser is already in place here. If it stayed, `calculateGCode` could make a program
        // although the process parameters are missing.
        ext.dataParser = undefined;
        this.logger.error('genProcessParams error =>', error);
        throw error;
      }
    });
  }

  protected async readDesign({ canvasData, deviceData }: ParseRequest) {
    const { ext } = this;
    // Canvas data in the request skips the drawing, so the settings then come from the request or
    // the data source. Without canvas data, settings in the request still win over the drawn ones.
    const drawn = canvasData ? undefined : await drawAsAsked(ext, () => ext.getCanvasData());
    return {
      elements: (canvasData ?? drawn?.canvasData) as CanvasElement[],
      settings: (deviceData ?? drawn?.deviceData ?? ext.dataSource?.currentDeviceData) as CanvasDeviceData,
    };
  }

  private placeRotaryStart(settings: CanvasDeviceData): void {
    const mode = settings.mode as ProcessMode;
    // The key alone decides: settings that have it with an undefined value do not fall back to the
    // extension's axis.
    const { centralAxisPosition: position } =
      'centralAxisPosition' in settings ? settings : (this.ext.centralAxis ?? {});
    // Testing the type keeps a position of 0, which is falsy but valid: it gives `startX: 0`.
    // Without a position, the start of the job before is cleared.
    if (typeof position === 'number') this.ext.jobStart = { mode, startX: position };
    else this.ext.jobStart = position && { mode, startX: position.startX, startY: position.startY };
  }

  async calculateGCode(isExportGcode = false): Promise<CalculatedJob | undefined> {
    const { ext } = this;
    this.setIsRepeatProcess(false);
    if (!ext.dataSource) return undefined;
    const processingMode = ext.dataSource.currentDeviceData.mode;
    this.processingMode.value = processingMode;
    this.updateTimeDisplay();
    ext.taskDeviceInfo = { processingMode };

    const ordered = ext.orders.beginProgram('job');
    const make = async () => {
      const program = await ext.gcodeBuilder.processGcode({ isExportGcode });
      // This `code` is the builder's result, where 0 means success, and not the program itself. A
      // missing reply fails too.
      if (program?.code !== 0) throw new Error('calculateGCode error', { cause: program });
      await ext.gcodeBuilder.walkBorderGcode();
      return program;
    };
    const reply = await ext.programs.prepare(() => ext.dataParser?.makeFor(ordered, make) ?? make());
    // If the job was cancelled while it was stored, it must not be sent.
    ordered.throwIfAborted();
    // Catches its own errors, so a failed picture does not stop the job.
    await this.getCanvasSnapshotImg();
    this.hasCalculateGCode = true;
    const { gcode, outputFile, noPreview, gcodePreViewPath } = reply;
    return { code: gcode || outputFile, preViewPath: noPreview ? gcodePreViewPath : '', processingMode };
  }

  /** Draws the elements that are processed. After a failure the last picture stays. */
  async getCanvasSnapshotImg(): Promise<void> {
    const { dataSource, filterByMode } = this.ext;
    if (!dataSource) return;
    try {
      const shot = await shootJob(
        dataSource,
        (elements) => filterByMode?.call(this.ext, elements, this.processingMode.value) ?? elements,
      );
      // Without a shot the picture becomes empty, and `setCanvasSnapshotImg` then passes nothing
      // on.
      this.canvasSnapshotImg = shot?.picture ?? '';
    } catch (error) {
      this.logger.error('getCanvasSnapshotImg', error);
    }
  }

  /** In seconds. Less than one second is rounded up. */
  async estimatedTime(): Promise<number | undefined> {
    const seconds = await this.ext.estimatedTime();
    // So 0.4 gives 1, while 0, negative values and 12.3 stay as they are.
    return seconds > 0 && seconds < 1 ? 1 : seconds;
  }

  /** The source with the smaller weight is burnt first. */
  setLightSourcePriority(isBlueFirst: boolean): void {
    // Blue first gives blue 10 and red 20, otherwise the reverse. A UV laser gets 20, the same as
    // the later of the two.
    this.lightSourceWeights = {
      blue: isBlueFirst ? 10 : 20,
      red: isBlueFirst ? 20 : 10,
      ...(this.ext.config.hasUvLaser && { uv: 20 }),
    };
  }

  /**
   * The page reads the ref and the extension its own flag, so both have to change together.
   * `calculateGCode` clears them, as a newly made program is not a repeat.
   */
  setIsRepeatProcess(isRepeat: boolean): void {
    this.isRepeatProcess.value = isRepeat;
    this.ext.againProcess = isRepeat;
  }

  updateReliefProcess(isReliefProcess: boolean): void {
    this.isReliefProcess.value = isReliefProcess;
    this.ext.taskDeviceInfo = { isReliefProcess };
  }
}

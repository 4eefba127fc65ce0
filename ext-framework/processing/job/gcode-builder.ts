import type { Logger } from '@/common/log';
import { DEFAULT_WALK_BORDER_PARAMS } from '@/gcode/job/border-strategy';
import { boxOfRect } from '@/gcode/job/bounds';
import type { JobDataParser } from '@/gcode/job/data-parser';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { buildGcodeNote } from '@/gcode/job/note';
import type { GcodeReply, GcodeRequest } from '@/gcode/job/platform';
import { buildBorderProgram, createBuildParams, removeBorderProgram } from '@/gcode/job/program';
import type { SetupResult } from '@/gcode/job/setup';
import { genCylSurface, genSurface, genUnfoldedView, type Surface } from '@/gcode/job/surface-measurement';
import { rectPathData } from '@/gcode/job/svg';
import type { WalkBorderParams } from '@/gcode/job/types';
import { type ExtJobPlatform, ProcessDataParser } from './data-parser';
import { createJobPlatform, type JobExt } from './job-ext';

export interface GcodeOptions {
  /** The program is exported, not run. Layered jobs become one ordinary program then. */
  isExportGcode?: boolean;
}

export interface ManifestOptions {
  isWalkBorder?: boolean;
}

/**
 * Makes the program and the framing program of the extension's parsed job. A model overrides the three hooks that fill the
 * manifest.
 */
export class GcodeBuilder<E extends JobExt = JobExt> {
  protected readonly logger: Logger;

  constructor(protected readonly ext: E) {
    this.logger = ext.createLogger('[加工文件生成器]');
  }

  /** Creates the parser of a new job. */
  preProcessGcodeData(): ProcessDataParser {
    return new ProcessDataParser(this.platform, this.ext.deviceContext.maskInfo);
  }

  /** Answers the kit's reply. The caller has to check its code, as only 0 is a success. */
  async processGcode(options: GcodeOptions = {}): Promise<GcodeReply | undefined> {
    const { config, dataParser } = this.ext;
    if (!dataParser) return undefined;
    await this.takeForJob();
    await dataParser.saveElements();
    this.beforeGenGcodeCheck(await this.beforeGenGcode(options));
    const request = await createBuildParams(dataParser.platform, dataParser.processMode, config.process);
    return this.genProcessGcode(request, options);
  }

  /**
   * If the user has tapped "frame" while the job was being read, it was read for a frame. Without this it would be burnt
   * like that: whole, without its mask.
   */
  protected async takeForJob(): Promise<void> {
    const { parser } = this;
    if (!parser.isReadForFrame) return;
    parser.isReadForFrame = false;
    parser.isWalkBorder = false;
    await this.genProcessParams({ isWalkBorder: false });
  }

  async beforeGenGcode(options?: GcodeOptions): Promise<SetupResult | undefined> {
    return this.ext.segmentedProcess.buildManifest(options);
  }

  beforeGenGcodeCheck(result: SetupResult | undefined): void {
    if (result?.breakPointCreateResult !== 'NO') return;
    const key = 'device.process.break_point_build_fail_tip';
    this.ext.showMessage({ key, type: 'info', contentI18nKey: key });
  }

  genProcessGcode(request: GcodeRequest, options?: GcodeOptions): Promise<GcodeReply | undefined> {
    const { segmentedProcess } = this.ext;
    if (segmentedProcess.isLayered(options)) return segmentedProcess.genProcessGcode(request, options);
    return this.parser.generateProgram(request);
  }

  generalGcodeNote(): string {
    const { config, deviceInfo, deviceContext } = this.ext;
    const { version, algorithmVersion } = deviceContext;
    return buildGcodeNote(this.parser, config.process ?? {}, {
      power: deviceInfo.power,
      version,
      algorithmVersion,
    });
  }

  /**
   * Makes the framing program of the last parsed job. A failure is only logged, as the job can run without it. The file is
   * missing then, so that the outline of another job isn't framed.
   */
  async walkBorderGcode(): Promise<void> {
    const { dataParser, programs } = this.ext;
    await removeBorderProgram(this.platform);
    if (!dataParser) return;
    const { source } = dataParser;
    const jobParams = { ...source.params };
    dataParser.isWalkBorder = true;
    try {
      await this.buildBorderManifest();
      await this.buildWalkBorderGcode();
    } catch (error) {
      this.logger.error('walkBorderGcode error', error);
    } finally {
      dataParser.isWalkBorder = false;
      // The program of the job may be made after its frame.
      source.updateProcessParams(jobParams);
    }
    await programs.noteFrame();
  }

  async buildBorderManifest(): Promise<void> {
    const params = this.getWalkBorderParams();
    const mapped = this.ext.mapPower?.(params) ?? params;
    await this.parser.createBorderElements(this.makeWalkBorderElementSource(), mapped);
    const options = { isWalkBorder: true };
    await this.genProcessElements(options);
    await this.genProcessParams(options);
    await this.generalGcodeHeadAndTail(options);
    await this.parser.setup(undefined, GcodeFileLayout.borderManifest);
  }

  async buildWalkBorderGcode(): Promise<void> {
    await buildBorderProgram(this.parser);
  }

  /** The parameters of a frame. A model may derive them from the settings and the size of the outline. */
  getWalkBorderParams(_outline?: { width: number; height: number }): WalkBorderParams {
    return this.getWalkBorderSettings();
  }

  /** The user's settings. If they were made for another canvas, the defaults of the mode. */
  getWalkBorderSettings(): WalkBorderParams {
    const { walkBorderParams: own, dataSource, config } = this.ext;
    const isForeign = own?.canvasId && own.canvasId !== dataSource?.canvasId;
    const mode = dataSource?.currentDeviceData.mode ?? 'LASER_PLANE';
    const modeDefault = isForeign && config.process?.walkBorder?.defaultWalkBorderParams?.[mode];
    return { ...DEFAULT_WALK_BORDER_PARAMS, ...(modeDefault || own) };
  }

  makeWalkBorderElementSource(): string {
    return rectPathData(boxOfRect(this.parser.boundingRect));
  }

  /** Fills the manifest's parameters: at least the geometry and the axis transform. */
  genProcessParams(_options?: ManifestOptions): unknown {
    return undefined;
  }

  genProcessElements(_options?: ManifestOptions): unknown {
    return undefined;
  }

  generalGcodeHeadAndTail(_options?: ManifestOptions): unknown {
    return undefined;
  }

  genSurface(input: Parameters<typeof genSurface>[1]): Promise<Surface> {
    return genSurface(this.platform, input);
  }

  async genCylSurfaceSync(input: Parameters<typeof genCylSurface>[1]): Promise<Surface> {
    const surface = await genCylSurface(this.platform, input);
    await this.genUnfoldedViewSync();
    return surface;
  }

  /** Draws the views of the measured body, and has the pages read them again. */
  async genUnfoldedViewSync(): Promise<void> {
    await genUnfoldedView(this.platform);
    await this.ext.curve?.updateCylCurveMeasureData();
  }

  protected get platform(): ExtJobPlatform {
    return createJobPlatform(this.ext, this.logger);
  }

  protected get parser(): JobDataParser {
    const { dataParser } = this.ext;
    if (!dataParser) throw new Error('No job has been parsed.');
    return dataParser;
  }
}

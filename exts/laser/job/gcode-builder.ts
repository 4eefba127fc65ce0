/*
 * Fills the manifest with elements, parameters, head and tail, and has the base class or the
 * border builder make programs from it. Job settings come from the parsed design, while a frame
 * for a selection uses those of the page. The frame of the prepared job ends up as text in the
 * processor; that of a selection is returned to the caller. Both go through the same border
 * program file, which is why each removes it before building.
 */
import type { ProcessMode } from '@/ext-framework/contract/processing';
import { assertWithinBed } from '@/ext-framework/core/checks/bed-limits';
import type { GcodeOptions, ManifestOptions } from '@/ext-framework/processing/job/gcode-builder';
import { GcodeBuilder } from '@/ext-framework/processing/job/gcode-builder';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import { loadConfig } from '@/gcode/config-loader';
import type { GcodeDeviceType } from '@/gcode/device-type';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import type { GcodeReply } from '@/gcode/job/platform';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { buildBorderProgram, removeBorderProgram } from '@/gcode/job/program';
import type { SetupResult } from '@/gcode/job/setup';
import type { BorderOutline, CanvasDeviceData, ProcessingArea } from '@/gcode/job/types';
import type { LrGcodeConfig, LrTransformOptions } from '@/gcode/series/lr/config';
import { transformElements } from '@/gcode/series/lr/elements';
import { buildLrHeadTail, calibrationOf, calibrationText, startCommands } from '@/gcode/series/lr/head-tail';
import { transformProcessParams } from '@/gcode/series/lr/process-params';
import { withDataChecks } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { lightsOf } from '../series/usage';

const PREVIEW_SCALE = 10;
/** How far an outline may lie outside of its shapes, in mm. */
const BESIDE = 1;
const frameChecks = withDataChecks('walkBorder');

/** Fills the manifest of a laser's job, and makes its programs. */
export class SabloMaxGcodeBuilder extends GcodeBuilder<SabloMaxDevice> {
  /**
   * The templates come last, so those of the extension replace any from the loaded config.
   */
  protected readonly gcodeConfig: LrGcodeConfig = {
    ...(loadConfig(this.ext.id as GcodeDeviceType) as LrGcodeConfig),
    templates: this.ext.config.templates,
  };

  // The manifest.

  /** The settings of the last job: those of the page may have been changed since. */
  private get jobSettings(): CanvasDeviceData {
    // Only the design's own mode gets an entry, and the displays stay empty: nothing about single
    // components can be looked up here.
    const { processMode: mode, processingModeData } = this.parser;
    return { mode, data: { [mode]: processingModeData }, displays: new Map() };
  }

  /** The settings of the page. Without a canvas, as behind the native screens, those of the last job. */
  protected get pageSettings(): CanvasDeviceData {
    const settings = this.ext.dataSource?.currentDeviceData as CanvasDeviceData | undefined;
    // Settings that name no mode count as missing, too.
    return settings?.mode ? settings : this.jobSettings;
  }

  /**
   * Gathers what the transforms need. The processing area follows the mode of the settings passed
   * in, so page settings bring the area of the page's mode even if the last job had another one.
   */
  protected transformOptions(isWalkBorder: boolean, deviceData = this.jobSettings): LrTransformOptions {
    const { config, deviceInfo, md } = this.ext;
    const blueLightCommand = md?.supportAndEnable ? config.safetyKeyBlueLight : undefined;
    return {
      config: this.gcodeConfig,
      deviceData,
      deviceInfo,
      processingArea: this.ext.getCurrentArea(deviceData.mode as ProcessMode).current as ProcessingArea,
      isWalkBorder,
      ...(blueLightCommand && { blueLightCommand }),
    };
  }

  /** The machine's present calibrations, as a program of this design would contain them. */
  calibrationFor(design: JobDesign): string {
    // Mode and lights are those of the given design, not of the parser; only the calibration
    // values come from the device as it is now.
    const { gcodeConfig: config } = this;
    const { deviceInfo } = this.ext;
    const job = { processMode: design.processMode, lights: lightsOf(design) };
    return calibrationText(calibrationOf(job, { config, deviceInfo }));
  }

  /**
   * Without an option this assumes a job, whereas the elements and the head and tail take the flag
   * from the parser.
   */
  override genProcessParams({ isWalkBorder = false }: ManifestOptions = {}): void {
    try {
      transformProcessParams(this.parser, this.transformOptions(isWalkBorder));
    } catch (error) {
      // Logged and thrown on, so that no program is made from half-filled parameters.
      this.logger.error('transformProcessParams error =>', error);
      throw error;
    }
  }

  override genProcessElements({ isWalkBorder = this.parser.isWalkBorder }: ManifestOptions = {}) {
    return transformElements(this.parser, this.transformOptions(isWalkBorder));
  }

  override async generalGcodeHeadAndTail({ isWalkBorder = this.parser.isWalkBorder }: ManifestOptions = {}) {
    // Taken before the accessories are awaited, so head and tail go to the design they were built
    // from.
    const { source } = this.parser;
    const { gcodeHead, gcodeTail } = buildLrHeadTail(this.parser, this.transformOptions(isWalkBorder));
    // Only a job gets the start commands, with the accessories' part, in front of its head. A
    // frame has an empty string there and doesn't ask for the accessories.
    const start = isWalkBorder ? '' : startCommands(this.ext.id, (await this.ext.getAccessoriesGcode()).head);
    source.updateGcodeHead(start + gcodeHead);
    source.updateGcodeTail(gcodeTail);
  }

  override async beforeGenGcode(options?: GcodeOptions): Promise<SetupResult | undefined> {
    const { ext, parser } = this;
    // The working type is a result of transforming the elements, so this comes first. Relief data
    // and then head and tail have to be ready before the base class goes on.
    parser.workingType = this.genProcessElements().workingType;
    if (parser.processMode === 'RELIEF_PROCESS') await ext.processor.processingReliefData();
    await this.generalGcodeHeadAndTail();
    return super.beforeGenGcode(options);
  }

  // The programs.

  override async processGcode(options: GcodeOptions = {}): Promise<GcodeReply | undefined> {
    const { ext } = this;
    const reply = await super.processGcode(options);
    const { previewPath } = ext.snResourcePath;
    const inApp = (path: string) => `${ext.appDataPath}/${path}`;
    const previewData = await ext.getProcessPreviewShot(PREVIEW_SCALE, previewPath);
    // The machine shows the job as the page has drawn it.
    if (previewData) await ext.fileHelper.copy(inApp(previewPath), inApp(GcodeFileLayout.previewPath));
    // An export leaves the preview in the device info alone, as nothing is sent to the machine.
    if (!options.isExportGcode) ext.updateDeviceInfo({ previewData });
    return (
      reply && {
        ...reply,
        noPreview: ext.hasRelief,
        gcodePreViewPath: `file://${inApp(previewPath)}`,
        snapShotScale: PREVIEW_SCALE,
      }
    );
  }

  /** If the frame can't be built there is none: that of an earlier design must not be framed in its place. */
  override async walkBorderGcode(): Promise<void> {
    // Text and file both go before the checks run, since a check that throws ends the method
    // there.
    this.ext.processor.updateWalkBorderGcode('');
    await removeBorderProgram(this.platform);
    return frameChecks.run(this.ext, () => this.buildWalkBorder());
  }

  /**
   * The bed is checked before anything is built, and the processor gets the text only once the
   * file has been read. A failure on the way leaves its text empty.
   */
  private async buildWalkBorder(): Promise<void> {
    const { processor, programs, dataParser } = this.ext;
    if (dataParser) assertWithinBed(this.ext, dataParser);
    await super.walkBorderGcode();
    processor.updateWalkBorderGcode(await programs.read(GcodeFileLayout.borderPath));
  }

  /**
   * Falls back to the base class's source in any other mode, without a data source, or if no
   * contour is found.
   */
  override makeWalkBorderElementSource(): string {
    const { dataSource } = this.ext;
    const isOutline = this.getWalkBorderParams().mode === 'outline';
    const outline = isOutline && dataSource?.canvasManager.extractContours(this.parser.activeElementIds);
    return outline || super.makeWalkBorderElementSource();
  }

  /** Makes the framing program of any outline; the prepared job stays as it is. Undefined after a failure. */
  async reGeneralWalkBorderGcode(outline: BorderOutline): Promise<string | undefined> {
    const { ext, platform } = this;
    try {
      // Runs must not overlap, as they share the border manifest and program file.
      return await prepareExclusively(async () => {
        if (ext.dataParser?.stopFlag) await ext.zqm.activeGcodeGenerate();
        const params = this.getWalkBorderParams(outline);
        const parser = this.preProcessGcodeData();
        parser.isWalkBorder = true;
        // Left, top, right and bottom: x 10, y 10, width 20 and height 20 become [10, 10, 30, 30].
        parser.bounds = [outline.x, outline.y, outline.x + outline.width, outline.y + outline.height];
        // Otherwise a build that fails could leave an earlier frame to be read as this one.
        await removeBorderProgram(platform);
        await parser.createCustomBorderElements(outline, ext.mapPower?.(params) ?? params);
        // The page's settings, as a selection is framed under the mode chosen now, not that of the
        // last job.
        const options = this.transformOptions(true, this.pageSettings);
        parser.source.updateProcessParams({ processMode: options.deviceData.mode });
        transformProcessParams(parser, options);
        // Unlike the job's own frame this one gets a margin, because an outline may run slightly
        // outside of shapes that fit.
        assertWithinBed(ext, parser, BESIDE);
        transformElements(parser, options);
        const { gcodeHead, gcodeTail } = buildLrHeadTail(parser, options);
        parser.source.updateGcodeHead(gcodeHead);
        parser.source.updateGcodeTail(gcodeTail);
        // The border's manifest is named here to keep the one of the prepared job out of it.
        await parser.setup(undefined, GcodeFileLayout.borderManifest);
        await buildBorderProgram(parser);
        const program = await ext.fileHelper.read2Str(
          `${platform.appDataPath}/${GcodeFileLayout.borderPath}`,
        );
        // Removed, as it frames a selection and belongs to no job.
        await removeBorderProgram(platform);
        return program;
      });
    } catch (error) {
      // Swallowed on purpose: the live frame then sends no replacement, and the running frame
      // stays.
      this.logger.error('reGeneralWalkBorderGcode error for lr320', error);
      return undefined;
    }
  }
}

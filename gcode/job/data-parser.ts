import { createPauses } from '@/common/slices';
import { type ArrangeOptions, LIGHT_SOURCE_WEIGHTS, mergeAndGroupData } from './arrange';
import { BitmapProcessor } from './bitmap';
import type { BitmapResizer } from './bitmap-resize';
import { addBorderOutline, type BorderElementParams, createBorderElement } from './border';
import { Bounds, calculateElementsCheckData, type EdgeList, isArea, isBitmap } from './bounds';
import { GcodeFileLayout } from './file-layout';
import { FileProcessor } from './files';
import { ProcessManifest } from './manifest';
import { MaskProcessor } from './mask';
import { MergeIds } from './merge-ids';
import type { GcodeReply, GcodeRequest, JobPlatform } from './platform';
import { type SetupResult, setupJob } from './setup';
import type {
  BorderOutline,
  BoundingRect,
  CanvasDeviceData,
  CanvasElement,
  DisplayParams,
  ElementGroup,
  MaskInfo,
  ModeSettings,
  ParameterRecord,
  ProcessParams,
  WalkBorderParams,
} from './types';
import { VectorProcessor } from './vector';
import type { JobWorkspace } from './workspace';

/** How the two users of the job core differ. */
export interface JobRules {
  /** Manifest parameters beyond the common ones. */
  extraParams?: Partial<ProcessParams>;
  /** The processing types whose images may be rendered together. */
  rasterTypes: readonly string[];
  resizeBitmap: BitmapResizer;
  /** Renders coarse fills finer than their density. */
  raiseFillDensity: boolean;
}

/**
 * The working memory of one job: canvas data goes in, the job folder with its manifest comes out.
 * `parse` groups and measures, `saveElements` makes the element records and files, `setup` writes the rest.
 * Framing replaces the elements afterwards and keeps the parameters and the measured box.
 */
export class JobDataParser {
  readonly source: ProcessManifest;
  /** The job folder, absolute and with a slash at its end. */
  readonly folder: string;
  /** Set from outside to end the preparation. Nothing is generated from the half-made job then. */
  stopFlag = false;
  private ordered?: AbortSignal;
  /** Set while the framing program is made. */
  isWalkBorder = false;
  /** The design was only read for a frame. */
  isReadForFrame = false;

  elementsData: ElementGroup[] = [];
  /** The displays that take part, in canvas order. */
  activeElementIds: string[] = [];
  /** The parameters of each saved group. */
  processingParams: ParameterRecord[] = [];
  processingModeData: ModeSettings & { processingMode?: string } = {};
  /** The light sources of the saved groups. */
  readonly lightUsed: Record<string, true> = {};

  layerOrder: string[] = [];
  /** A higher weight is processed later; the table belongs to this job alone. */
  lightSourceWeights = LIGHT_SOURCE_WEIGHTS;
  readonly mergeIds: MergeIds;
  transformCurrentForGk?: ArrangeOptions['transformCurrentForGk'];
  /** Runs before the job's files are written. */
  backupLastTaskData?: () => Promise<unknown>;

  /** A `WorkingType`, by which the running time is estimated. */
  workingType?: number;
  /** The machine's calibration, as the program contains it. */
  calibration?: string;
  /** How far the job's reliefs take the head down from where it stands, in mm. */
  descent?: number;
  /** The size of the job's program, as the kit has written it, in bytes. */
  programSize?: number;
  bitmapCount = 0;
  vectorCount = 0;

  private readonly files: FileProcessor;
  private readonly workspace: JobWorkspace;
  private readonly bitmaps: BitmapProcessor;
  private readonly vectors: VectorProcessor;
  private readonly mask: MaskProcessor;
  protected jobBounds = new Bounds();
  private readonly bitmapBounds = new Bounds();

  constructor(
    readonly platform: JobPlatform,
    private readonly rules: JobRules,
    maskInfo?: MaskInfo,
  ) {
    this.source = new ProcessManifest(rules.extraParams);
    this.folder = `${platform.appDataPath}/${GcodeFileLayout.originalDataPath}`;
    this.files = new FileProcessor(platform, () => this.stopFlag || this.ordered?.aborted === true);
    this.workspace = { platform, source: this.source, folder: this.folder, files: this.files };
    this.bitmaps = new BitmapProcessor(this.workspace, rules.resizeBitmap);
    this.vectors = new VectorProcessor(this.workspace, this.bitmaps, rules.raiseFillDensity);
    this.mask = new MaskProcessor(this.workspace, maskInfo);
    this.mergeIds = new MergeIds(platform.random);
  }

  /** The job's rectangle: the mask's if one is laid over the design, otherwise the one around its elements. */
  get boundingRect(): BoundingRect {
    return this.mask.getMaskBoundingRect() ?? this.jobBounds.rect;
  }

  get bitmapBoundingRect(): BoundingRect {
    return this.bitmapBounds.rect;
  }

  get elementsTotal(): number {
    return this.bitmapCount + this.vectorCount;
  }

  get processMode(): string {
    return this.source.params.processMode;
  }

  /** The thickness of the material in mm, if the design names it. */
  get focalLen(): number | undefined {
    return this.source.params.focalLen as number | undefined;
  }

  /** The largest density of the job's images, in dots per centimetre. */
  get maxDensity(): number {
    return this.bitmaps.maxDensity;
  }

  /** Widens the job's rectangle. */
  set bounds(edges: EdgeList) {
    this.jobBounds.union(edges);
  }

  resetBounds(edges?: EdgeList): void {
    this.jobBounds = new Bounds();
    if (edges) this.jobBounds.union(edges);
  }

  protected parseCanvas(canvasData: readonly CanvasElement[], deviceData: CanvasDeviceData): void {
    const { source, rules, platform } = this;
    if (source.elements.length > 0) source.clearElementData();
    const { displays, mode } = deviceData;
    const settings = deviceData.data[mode];
    if (!settings) throw new Error(`no settings for the processing mode ${mode}.`);
    this.processingModeData = { ...settings, processingMode: mode };

    const layerOrder = this.layerOrder.length > 0 ? this.layerOrder : firstSeenLayers(canvasData);
    const { groups, activeElementIds } = mergeAndGroupData(canvasData, displays, settings, {
      rasterTypes: rules.rasterTypes,
      lightSourceWeights: this.lightSourceWeights,
      layerOrder,
      mergeIds: this.mergeIds,
      logger: platform.logger,
      transformCurrentForGk: this.transformCurrentForGk,
    });
    this.elementsData = groups;
    this.activeElementIds = activeElementIds;
    platform.logger.info('mergeAndGroupData end');

    const counts = calculateElementsCheckData(groups, this.jobBounds, this.bitmapBounds);
    this.bitmapCount = counts.bitmapCount;
    this.vectorCount = counts.vectorCount;
    platform.logger.info('calculateElementsCheckData end');

    const { dreedyTsp = false, scanDirection, requiredBitmapMode, isMultiFocalLen } = settings;
    source.updateProcessParams({
      processMode: mode,
      imageComposite: imageComposite(settings),
      imageCompositeCoefficient: 3,
      imagePlanning: imagePlanning(settings),
      dreedyTsp,
      scanDirection,
      requiredBitmapMode,
      isMultiFocalLen,
    });
  }

  /** Makes the element records. A group gets the settings of its first member. */
  async saveElements(): Promise<void> {
    const { source, platform, vectors } = this;
    if (source.elements.length > 0) source.clearElementData();
    this.processingParams = [];
    platform.logger.info('save elements start, elementsData length', this.elementsData.length);
    // With thousands of shapes, the page would otherwise freeze for seconds, and not even react to a cancel.
    const pause = createPauses();
    for (const { processingParams: params, elementConfig } of this.elementsData) {
      await pause();
      if (this.files.isStopped()) break;
      const first = elementConfig[0]!;
      if (source.params.isMultiFocalLen) params.customZ = first.z;
      this.processingParams.push(publicParams(params));
      this.lightUsed[String(params.processingLightSource)] = true;

      if (isBitmap(first)) await this.bitmaps.parseBitmapData(elementConfig, params);
      else if (isArea(first, params) && !params.importVector)
        await vectors.parseFill(elementConfig, params, pause);
      else vectors.parseOutline(elementConfig, params);
    }
    // Drops what is queued, and fails, as a part of the design must not pass for all of it.
    if (this.files.isStopped()) await this.files.finishImgSave();
    platform.logger.info('save element end');
  }

  /** Waits until the queued element files are written. */
  async finishImgSave(): Promise<void> {
    await this.files.finishImgSave();
    this.platform.logger.info('finish image save');
  }

  /** Replaces the elements by the one that frames the job's rectangle, widened by `extraBounds`. */
  async createBorderElements(
    pathData: string,
    params: BorderElementParams,
    extraBounds?: EdgeList,
    fileName?: string,
  ): Promise<void> {
    if (extraBounds) this.bounds = extraBounds;
    await createBorderElement(this.workspace, this.boundingRect, pathData, params, fileName);
  }

  /** Frames a drawn outline in place of the job's rectangle. */
  async createCustomBorderElements(outline: BorderOutline, params: WalkBorderParams): Promise<void> {
    await addBorderOutline(this.workspace, outline, outline.path, params);
  }

  /** Writes the rest of the job folder; see `setupJob`. */
  async setup(
    folder: string = this.folder,
    manifestName: string = GcodeFileLayout.manifest,
  ): Promise<SetupResult> {
    await this.backupLastTaskData?.();
    return setupJob(this.workspace, {
      folder,
      manifestName,
      mask: this.isWalkBorder ? undefined : this.mask,
    });
  }

  /** Makes programs for an order. If that ends, they end, too. Others may be made from the same data later. */
  async makeFor<T>(ordered: AbortSignal | undefined, make: () => Promise<T>): Promise<T> {
    this.ordered = ordered;
    try {
      return await make();
    } finally {
      this.ordered = undefined;
      // An interrupted step fails with an error of its own, but the end of the order is the real reason.
      ordered?.throwIfAborted();
    }
  }

  /**
   * Has the kit write a program from the job folder. If the job is stopped meanwhile, this fails, whatever the kit answers.
   */
  async generateProgram(request: GcodeRequest): Promise<GcodeReply> {
    const { ordered, files, source, platform } = this;
    const { zqm, logger } = platform;
    const assertWanted = () => {
      ordered?.throwIfAborted();
      files.throwIfStopped();
    };
    const end = () => zqm.killGcodeGenerate().catch((error) => logger.error('program not ended', error));
    assertWanted();
    assertAxes(source.params);
    ordered?.addEventListener('abort', end);
    try {
      const reply = await zqm.genGCode(request);
      if (request.outputFile === GcodeFileLayout.gcodePath) this.programSize = await this.readProgramSize();
      assertWanted();
      return reply;
    } catch (error) {
      // A kit that has not answered in time would go on writing, and finish in the middle of the next job.
      await end();
      throw error;
    } finally {
      ordered?.removeEventListener('abort', end);
    }
  }

  private async readProgramSize(): Promise<number | undefined> {
    const file = await this.platform.fs.statFile?.(GcodeFileLayout.gcodePath).catch(() => undefined);
    return file?.size;
  }

  toJSON() {
    return this.source.toJSON();
  }
}

/** The perimeter of a piece that is clamped in an attachment may be missing: then nobody knows how far it has to turn. */
function assertAxes({ transform = [] }: ProcessParams): void {
  const lost = transform.find(({ factor }) => !factor);
  if (lost) throw new Error(`The job does not say how far the axis ${lost.targetKey} goes.`);
}

export function firstSeenLayers(canvasData: readonly CanvasElement[]): string[] {
  const tags = new Set(canvasData.map(({ layerTag }) => layerTag));
  return [...tags].filter((tag) => tag !== undefined);
}

function publicParams({ gk, id, ...params }: DisplayParams): ParameterRecord {
  return params;
}

function imageComposite({ pathPlanning, fillPlanning }: ModeSettings): string | undefined {
  if (pathPlanning === 'auto') return 'smart';
  return pathPlanning === 'custom' ? fillPlanning : 'separate';
}

function imagePlanning({ scanDirection, fillPlanning }: ModeSettings): string {
  if (scanDirection === 'bottomToTop') return 'leftBottom';
  return fillPlanning === 'group' ? 'yFirst' : 'default';
}

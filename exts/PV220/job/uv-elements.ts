/*
 * Exports the elements of a design as PNG files, each with a description of its slices, and
 * collects the orders for the slicer in one JSON file. `getUVParam` runs a new `ElementExport`,
 * which reads the elements, drops those beyond the frame, mirrors places if needed and merges
 * neighbours. Each resulting item is then drawn, cut, written and turned into a slicer order, one
 * after another, because its canvases are large and are released before the next item is drawn.
 * The order file is written last, once the pictures it names exist.
 */
import { writePicture } from '@/canvas/displays/bitmap/image-conversion';
import { releaseCanvas } from '@/canvas/displays/bitmap/plain-canvas';
import type { Logger } from '@/common/log';
import { writeWhole } from '@/common/whole-file';
import { filesOf, printKitOf } from '../../printer-core/phone';
import { uvFiles } from '../model/files';
import { canvasExportTypeByPrintKind, SPOT_COLOR_MODE } from '../model/print-parameters';
import type { UvPrinter } from '../uv-printer';
import type { CanvasDisplay, CanvasHelper } from './canvas-helper';
import { geneCustomLayeredImgs } from './custom-layers';
import { textureDepthUpperNormalize } from './depth-pictures';
import { DesignPlaces } from './design-places';
import { type DesignChoice, getUVElementContext, type UvElementContext } from './element-context';
import { toElementRecord, type UvElementRecord } from './element-record';
import { clampExportScaleByFrame, MM_PER_INCH } from './export-scale';
import { cutToFrame, type FrameCut } from './frame-cut';
import { isRaisedKind } from './ink-layers';
import { largestArea, type Place } from './kit-pictures';
import {
  type ExportItem,
  getUVElementMergedContexts,
  type MergeIdsMap,
  type MergeSpacing,
  spacingOf,
} from './merge-elements';
import { mapPixels } from './print-images';
import { type DepthSource, type PrintJob, printJobOf } from './print-settings';
import { getSliceParamAndLayerDes, type SliceParam, type SliceRequest } from './slice-param';
import { bakeDepth, bakedSettings } from './warp-bake';

export interface UvParamOptions {
  /** Thin lines are drawn once more, so that they stay visible. */
  minStrokeOverlay?: boolean;
  /** The share of the resolution for raised prints, as they need fewer pixels. */
  textureAndReliefDpiRatio?: number;
  /**
   * Applies to texture prints only. The heights are stretched, and the share they had before goes
   * into the record as the thickness ratio.
   */
  textureUpperNormalize?: boolean;
  /** The largest picture, in pixels. */
  shotMaxArea?: number;
  /**
   * Defaults to 600, about 23.6 pixels per mm.
   */
  exportImgDPI?: number;
  mergeIntersectSpacing?: MergeSpacing;
  shouldIntersect?: boolean;
  /** Cuts off what lies beyond the frame, unless this is false. A mirrored design is always cut. */
  trimImg?: boolean;
  /**
   * Enlarges the printed places without adding pixels. Negative values count as 0.
   */
  worldScale?: number;
  /** The signal of the order that the elements are made for. */
  signal?: AbortSignal;
}

/**
 * Code -1 is answered only for a spot colour element without its layers. Other failures, an abort
 * among them, reject the promise instead.
 */
export type UvParamResult =
  | { code: 0; msg: 'success'; data: UvElementRecord[]; mergeIdsMap: MergeIdsMap }
  | { code: -1; msg: string; data?: undefined };

/** In mm. Along the way of the head, neighbours are merged over a larger distance than across it. */
const MERGE_SPACING = { x: 75, y: 5 };
/**
 * The highest value of a colour channel. A height picture whose maximum is 204 gives a thickness
 * ratio of 204 / 255 = 0.8.
 */
const FULL = 255;

type Pictures = Pick<Awaited<ReturnType<CanvasHelper['exportColorAndDepthImgs']>>, 'colorImg' | 'depthImg'> &
  FrameCut;

const scaleRect = ({ x, y, width, height }: Place, scale: number): Place => ({
  x: x * scale,
  y: y * scale,
  width: width * scale,
  height: height * scale,
});

/** A picture of heights that the display has itself comes first. */
export function getReliefDepthMap(
  { depthImg }: CanvasDisplay,
  { depthMap }: { depthMap?: DepthSource },
): DepthSource | undefined {
  return depthImg ? { src: depthImg, bbox: [0, 0, 0, 0] } : depthMap;
}

/** Makes the pictures of all elements, and the orders for the slicer. */
export function getUVParam(
  ext: UvPrinter,
  design: DesignChoice,
  folder: string,
  options: UvParamOptions = {},
): Promise<UvParamResult> {
  return new ElementExport(ext, design, folder, options).run();
}

/**
 * Serves a single run: the job settings are taken once in the constructor, and `run` mirrors
 * `places` along the way.
 */
class ElementExport {
  private readonly job: PrintJob;
  private readonly logger: Logger;
  private readonly places: DesignPlaces;

  constructor(
    private readonly ext: UvPrinter,
    private readonly design: DesignChoice,
    private readonly folder: string,
    private readonly options: UvParamOptions,
  ) {
    this.job = printJobOf(ext);
    this.logger = ext.createLogger('[PV220][processing-flow]');
    const { frameWidth: width, frameHeight: height } = this.job.settings;
    // Checks the signal before each place is measured, so that a cancelled order also stops while
    // places are being looked up, before the first picture is drawn.
    const getObjPlace = async (id: string) => {
      options.signal?.throwIfAborted();
      return ext.canvasHelper.getObjPlace(id);
    };
    this.places = new DesignPlaces({ getObjPlace }, { width, height });
  }

  async run(): Promise<UvParamResult> {
    const { ext, job, logger, folder, options } = this;
    const { frameWidth = 0, frameHeight = 0 } = job.settings;
    const clampLogger = ext.createLogger('[降低DPI]');
    // This scale, limited by the size of the frame, serves flat prints, and raised ones too if no
    // ratio for them is set.
    const scaleNum = clampExportScaleByFrame(this.fullScale, frameWidth, frameHeight, clampLogger);
    const all = await this.readContexts();
    // Comes before mirroring and merging, so that an element beyond the frame is neither mirrored
    // nor merged with a printed one.
    const contexts = this.isTrimmed ? await this.places.withinFrame(all) : all;
    if (this.flipEach) await this.places.mirror(contexts.map(({ key }) => key));
    const { outputItems, mergeIdsMap } = await getUVElementMergedContexts(contexts, {
      job,
      logger,
      placeOf: this.places.placeOf,
      spacing: spacingOf(options.mergeIntersectSpacing, MERGE_SPACING),
      shouldIntersect: options.shouldIntersect,
    });
    // Checked before anything is drawn or written, so a refused design leaves no files behind.
    // `writePictures` relies on it when it reads `customLayered` without a check of its own.
    const unlayered = outputItems.find(
      ({ representativeCtx: { uvCustomize } }) =>
        uvCustomize.inkMode === SPOT_COLOR_MODE && !uvCustomize.customLayered,
    );
    if (unlayered) return { code: -1, msg: `customLayered not found for ${unlayered.representativeCtx.key}` };

    const data: UvElementRecord[] = [];
    const slices: SliceParam[] = [];
    for (const item of outputItems) {
      options.signal?.throwIfAborted();
      // The index is the number of elements exported so far, not the position in `outputItems`. A
      // skipped element thus leaves no gap, and records, slicer orders and folder numbers stay
      // aligned.
      const exported = await this.exportItem(item, data.length, scaleNum);
      if (!exported) continue;
      data.push(exported.record);
      slices.push(exported.sliceParam);
    }
    const files = filesOf(ext);
    const sliceParam = `${folder}/${uvFiles.sliceParam}`;
    // Written after the files of all elements, so an abort or failure on the way never leaves an
    // order for pictures that were not made.
    await writeWhole(files, sliceParam, () => files.writeJSON(sliceParam, slices));
    logger.log('write slice params json success');
    return { code: 0, msg: 'success', data, mergeIdsMap };
  }

  private get fullScale(): number {
    return (this.options.exportImgDPI ?? 600) / MM_PER_INCH;
  }

  private get isTrimmed(): boolean {
    // In a mirrored design, what lies beside the plate would be moved onto it.
    return this.options.trimImg !== false || this.flipEach !== '';
  }

  private get flipEach(): string {
    return this.job.settings.imagePrinting ? 'x' : '';
  }

  /** In their order from the bottom of the canvas. */
  private async readContexts(): Promise<UvElementContext[]> {
    // Ids without a context are left out. A missing `zOrder` counts as 0, and elements of equal
    // order stay as they are in `exportIds`.
    const { ext, design } = this;
    const canvas = await ext.canvasHelper.getCanvasDataMap(design.exportIds);
    return design.exportIds
      .flatMap((id) => getUVElementContext(id, canvas, design) ?? [])
      .sort((a, b) => (a.canvasData.zOrder ?? 0) - (b.canvasData.zOrder ?? 0));
  }

  /** Answers nothing for an element that lies beyond the frame. */
  private async exportItem(item: ExportItem, index: number, frameScale: number) {
    const { representativeCtx: context, idsToExport: ids } = item;
    const { key, uvCustomize: settings, printType } = context;
    const {
      textureAndReliefDpiRatio: ratio = 0,
      textureUpperNormalize,
      worldScale: scale = 1,
    } = this.options;
    // The ratio applies to the full resolution, not to the scale limited by the frame: 600 dpi
    // with a ratio of 0.5 gives about 11.8 pixels per mm. A ratio of 0 or less is ignored.
    const isSmaller = isRaisedKind(printType) && ratio > 0;
    const pictures = await this.draw(item, isSmaller ? this.fullScale * ratio : frameScale);
    // Taken from the pictures, since `draw` may have lowered the scale asked for; later
    // conversions must fit the real pixels.
    const { scaleNum } = pictures;

    let thicknessRatio = 1;
    const isNormalised = printType === 'TEXTURE_PRINT' && textureUpperNormalize === true;
    if (isNormalised) {
      const heights = pictures.depthImg;
      // `mapPixels` hands back another canvas, so the old heights are released below. The callback
      // also notes the maximum, which would be lost after stretching.
      pictures.depthImg = mapPixels(heights, (image) => {
        thicknessRatio = textureDepthUpperNormalize(image, settings.inverted).maximum / FULL;
      });
      releaseCanvas(heights);
    }

    const worldScale = Math.max(0, scale);
    // The pictures are already mirrored, each by itself, so only their places are still to be mirrored.
    const place = scaleRect(this.places.toPlate(pictures.rect), worldScale);
    // Without trimming, an empty frame sets no limits. The result brings the rectangle that
    // remains and the matching `cut` for the pictures.
    const shown = cutToFrame(place, this.isTrimmed ? this.places.printed : {}, pictures.colorImg);
    if (!shown) return undefined;
    const { rect } = shown;
    // For index 0 and the key 'abcdef123456' this is 'uv/0_abcdef12'. The index keeps folders
    // apart when keys share their first 8 characters.
    const folder = `uv/${index}_${key.slice(0, 8)}`;
    // The release must also happen on failure, hence `finally`. On success the depth picture has
    // already been released once by `writePictures`.
    const ownImages = await this.writePictures(context, folder, { ...pictures, ...shown }).finally(() => {
      // The pictures of a whole plate take half a gigabyte.
      [pictures.colorImg, pictures.depthImg].forEach(releaseCanvas);
    });
    // Pixels per mm refer to the printed size. With 20 pixels per mm drawn and a `worldScale` of
    // 2, the same pixels cover twice the length, which leaves 10; a scale of 0 divides by 1
    // instead.
    const { sliceParam, layerCount } = await this.orderSlices(context, folder, {
      ...ownImages,
      mmToPx: scaleNum / (worldScale || 1),
      textureDepthMaxRatio: thicknessRatio,
    });
    const exported = { ids, index, folder, rect, scaleNum, worldScale, layerCount, thicknessRatio };
    const record = toElementRecord(context, { ...exported, isWholeSlices: isNormalised }, this.job);
    return { record, sliceParam };
  }

  /**
   * Takes a folder relative to that of the whole order, as the slicer's orders do too.
   */
  private write(folder: string, name: string, content: Blob | string): Promise<unknown> {
    const files = filesOf(this.ext);
    const path = `${this.folder}/${folder}/${name}`;
    return writeWhole(files, path, () => files.write(path, content));
  }

  /** Answers the names of the pictures that only some elements have. */
  private async writePictures(
    { uvCustomize: settings, printType }: UvElementContext,
    folder: string,
    { colorImg, depthImg, rect: size, cut }: Pictures,
  ): Promise<Pick<SliceRequest, 'reliefWhiteBaseImg' | 'customLayeredImgs'>> {
    const { signal } = this.options;
    signal?.throwIfAborted();
    const write = (name: string, content: Blob | string) => this.write(folder, name, content);
    // Pictures are cut last, as masks are stretched over the whole picture.
    const toPng = async (picture: HTMLCanvasElement) => {
      // `cut` may answer the picture itself when nothing is to be cut. Only a separate copy is
      // released here, because the caller still draws from `colorImg` after writing it.
      const part = cut(picture);
      const png = await writePicture(part);
      if (part !== picture) releaseCanvas(part);
      return png;
    };
    await write('source.png', await toPng(colorImg));
    await write('depth.png', await toPng(depthImg));
    // Released as soon as it is stored, so that its memory is free while the layer pictures or the
    // white base are made.
    releaseCanvas(depthImg);
    signal?.throwIfAborted();
    if (settings.inkMode === SPOT_COLOR_MODE) {
      const { inkLayers: layers } = settings.customLayered!;
      const picture = { colorImg, flipEach: this.flipEach, size };
      return { customLayeredImgs: await geneCustomLayeredImgs({ layers, ...picture, toPng, write }) };
    }
    // Flat prints end here, as only layers of raised prints refer to a white base.
    if (!isRaisedKind(printType)) return {};
    const base = await this.ext.canvasHelper.paintInk(colorImg);
    await write(uvFiles.reliefWhiteBase, await toPng(base));
    releaseCanvas(base);
    return { reliefWhiteBaseImg: uvFiles.reliefWhiteBase };
  }

  /**
   * Runs after `writePictures`, whose file names arrive in `pictures`. The count it answers is
   * that of slices, colour included, not of ink layers.
   */
  private async orderSlices(
    { uvCustomize: settings, printType, processingType }: UvElementContext,
    folder: string,
    pictures: Partial<SliceRequest> & { mmToPx: number },
  ) {
    const { ext, logger, job } = this;
    // Texture heights go to the slicer as they are, so the ratio measured in `exportItem` still
    // holds for them.
    const depthNormalize = printType !== 'TEXTURE_PRINT';
    const baking = {
      ...{ kit: printKitOf(ext), files: filesOf(ext), logger, settings, depthNormalize },
      folder: `${this.folder}/${folder}`,
      mmToPx: pictures.mmToPx,
    };
    // Flat prints are not baked. After baking, `bakedSettings` replace those of the element and
    // normalising is switched off, so that the heights are not changed a second time.
    const isBaked = isRaisedKind(printType) && (await bakeDepth(baking));
    // Later spreads win: `bakedSettings` must follow `settings`, and `pictures` come last to set
    // the names and the scale of this export.
    const request: SliceRequest = {
      ...settings,
      ...(isBaked && bakedSettings),
      inputDir: folder,
      outputDir: `${folder}/layers`,
      sourceImg: 'source.png',
      depthImg: 'depth.png',
      depthNormalize: depthNormalize && !isBaked,
      processingType,
      ...pictures,
    };
    const { sliceParam, layerDesItems } = getSliceParamAndLayerDes(request, job);
    await this.write(folder, 'description.json', JSON.stringify(layerDesItems, null, 2));
    return { sliceParam, layerCount: layerDesItems.length };
  }

  /** The kit draws no picture larger than needed, as shrinking it afterwards would block the page. */
  private async scaleWithin(
    { representativeCtx: { canvasData }, idsToExport: ids }: ExportItem,
    scale: number,
  ): Promise<number> {
    // Merged elements are measured together, a single one by its own canvas data. An unknown size
    // gives an area of 0, and the scale then stays as it is.
    const { width = 0, height = 0 } = ids.length > 1 ? await this.places.sizeOf(ids) : canvasData;
    const area = width * height;
    // Area grows with the square of the scale, hence the root. With a limit of 1,000,000 pixels,
    // an element of 200 x 200 mm gets at most sqrt(1,000,000 / 40,000) = 5 pixels per mm.
    return area > 0 ? Math.min(scale, Math.sqrt(largestArea(this.options.shotMaxArea) / area)) : scale;
  }

  private async draw(item: ExportItem, scale: number) {
    const { representativeCtx: context, idsToExport } = item;
    const scaleNum = await this.scaleWithin(item, scale);
    const { key, uvCustomize, printType, canvasData } = context;
    const isRelief = printType === 'RELIEF_PRINT';
    const depthImgItem = isRelief ? getReliefDepthMap(canvasData, uvCustomize) : undefined;
    // The export goes on without a picture of heights; the log entry is the only trace of it.
    if (isRelief && !depthImgItem?.src) this.logger.warn('step:reliefDepthFallback', key.slice(0, 8));
    // A relief is drawn by its own key even within a merged item, since its heights belong to that
    // one element. Other kinds are drawn together from all their ids.
    return this.ext.canvasHelper.exportColorAndDepthImgs({
      id: !isRelief && idsToExport.length > 1 ? idsToExport : key,
      type: canvasExportTypeByPrintKind[printType],
      depthImgItem,
      options: { scaleNum, flipEach: this.flipEach },
      minStrokeOverlay: this.options.minStrokeOverlay,
      maxCanvasArea: this.options.shotMaxArea,
    });
  }
}

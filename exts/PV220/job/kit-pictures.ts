import { canvasFit } from '@/canvas/displays/bitmap/canvas-fit';
import { loadImage } from '@/canvas/displays/bitmap/load-image';
import { createTaggedLogger } from '@/common/log';
import { isRecord } from '@/common/records';
import { askTwice } from '@/common/timing';
import { removeOldFiles } from '@/ext-framework/processing/job/task-files';
import { filesOf, nativeProcessing, printKitOf } from '../../printer-core/phone';
import { deviceFolderOf, uvFolders } from '../model/files';
import type { UvPrinter } from '../uv-printer';
import { stretchTo } from './print-images';

export const TAG = '[CanvasHelper]';
const DEFAULT_SCALE = 8;
/** The largest picture, in pixels. */
const LARGEST_AREA = 8192 * 8192;
/** No kit draws for longer than this. */
const LEFT_MS = 600_000;

interface ShotRequest {
  query: string[];
  /** Pixels for each mm. */
  scale?: number;
  /** In pixels. */
  maxArea?: number;
}

/** On the canvas, in mm. */
export interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A picture of some displays, and where it lies. */
export interface Shot extends Place {
  canvas: HTMLCanvasElement;
  oWidth: number;
  oHeight: number;
  scaleNum: number;
}

interface RenderEntry {
  image_file: string;
  pixel_width: number;
  pixel_height: number;
  scale?: number;
  width: number;
  height: number;
  origin_x: number;
  origin_y: number;
}

const shortId = (id: string | string[]) => String(id).slice(0, 8);
export const largestArea = (wanted?: number) =>
  wanted && wanted > 0 ? Math.min(wanted, LARGEST_AREA) : LARGEST_AREA;
export const scaleOf = (wanted?: number) => (wanted && wanted > 0 ? wanted : DEFAULT_SCALE);

let renders = 0;

/** A full phone may keep only a part of the picture without reporting a failure. Browsers show that part. */
export async function assertWhole(picture: Blob): Promise<void> {
  const start = await picture.slice(0, 4).text();
  const end = await picture.slice(-1024).text();
  const isCut = start.endsWith('PNG') && !end.includes('IEND');
  if (isCut || !picture.size) throw new Error(`${TAG} the picture is cut off`);
}

/** The displays are not on the canvas. */
export class NothingDrawnError extends Error {}

/** Pictures of the open project that the phone's kit draws. */
export class KitPictures {
  private readonly logger = createTaggedLogger(TAG);
  private clearing?: Promise<void>;
  /** Whether this phone has ever answered about masks. Older phones have none, and fail when they are asked. */
  private canTellMask = false;

  constructor(protected readonly ext: UvPrinter) {}

  protected get projectPath(): string {
    const { vyxFilePath } = this.ext;
    if (!vyxFilePath) throw new Error(`${TAG} ext.vyxFilePath 为空，无法定位 vyx 文件`);
    return vyxFilePath;
  }

  async getSpecifiedDisplaysShotById({ query, scale, maxArea }: ShotRequest): Promise<Shot> {
    return this.draw(query, scaleOf(scale), async (entry, folder) => {
      const image = await this.readPicture(`${folder}/${entry.image_file}`);
      return this.fitShot(image, entry, { scale: scaleOf(scale), maxArea });
    });
  }

  /** The place of a display with everything that is visible of it, as its lines reach beyond its box. */
  getObjPlace(id: string): Promise<Place> {
    return this.draw([id], DEFAULT_SCALE, ({ origin_x: x, origin_y: y, width, height }) => ({
      ...{ x, y, width, height },
    }));
  }

  /** Has the kit draw the displays into a folder that exists until `take` has ended. */
  private async draw<T>(
    elementIds: string[],
    scale: number,
    take: (entry: RenderEntry, folder: string) => T | Promise<T>,
  ): Promise<T> {
    const kit = printKitOf(this.ext);
    if (!kit.renderVyxCanvases) {
      throw new Error(
        `${TAG} getSpecifiedDisplaysShotById 需要注入带 fileHelper / zqm.renderVyxCanvases 的 ext`,
      );
    }
    const vyxUrl = this.projectPath;
    const { canvasId } = this.ext;
    const maskContent = await this.readMask();
    return this.inRenderFolder(async (outputDir) => {
      const design = { vyxUrl, outputDir, scale, ...(canvasId && { canvasId }), elementIds };
      const isDone = await kit.renderVyxCanvases!({ ...design, ...(maskContent && { maskContent }) });
      if (isDone === false) throw new Error(`${TAG} renderVyxCanvases 调用失败`);
      const path = `${outputDir}/render_meta.json`;
      const entries = await filesOf(this.ext).read2JSON<RenderEntry[]>(path);
      if (!Array.isArray(entries) || !entries.length) {
        throw new NothingDrawnError(`${TAG} render_meta.json 为空: ${path}`);
      }
      const entry = entries.find((each) => each.pixel_width > 0 && each.pixel_height > 0) ?? entries[0]!;
      return take(entry, outputDir);
    });
  }

  /** Shrinks a picture that would be too large. `scaleNum` tells the new scale. */
  private fitShot(
    image: HTMLImageElement,
    { pixel_width, pixel_height, scale: drawnScale, width, height, origin_x: x, origin_y: y }: RenderEntry,
    { scale, maxArea }: { scale: number; maxArea?: number },
  ): Shot {
    const rawScale = drawnScale && drawnScale > 0 ? drawnScale : scale;
    const limit = largestArea(maxArea);
    const areaFit = Math.min(1, Math.sqrt(limit / (pixel_width * pixel_height)));
    const factor = areaFit * canvasFit({ width: areaFit * pixel_width, height: areaFit * pixel_height });
    const oWidth = Math.max(1, Math.floor(pixel_width * factor));
    const oHeight = Math.max(1, Math.floor(pixel_height * factor));
    const scaleNum = rawScale * factor;
    if (factor < 1) {
      const sizes = { pixel_width, pixel_height, oWidth, oHeight, rawScale, scaleNum, limit };
      this.logger.warn('getSpecifiedDisplaysShotById.clampCanvas', sizes);
    }
    const canvas = stretchTo(image, { width: oWidth, height: oHeight });
    return { canvas, width, height, oWidth, oHeight, x, y, scaleNum };
  }

  /** The heights of an element as the kit lays them over its picture. Undefined when the kit can't do that. */
  async renderReliefDepthNative(relief: {
    id: string;
    depthSrc: string;
    scale: number;
    maxArea?: number;
    pxWidth: number;
    pxHeight: number;
  }): Promise<HTMLCanvasElement | undefined> {
    const { id, depthSrc, scale, maxArea, pxWidth: width, pxHeight: height } = relief;
    const { ext, logger } = this;
    const { vyxFilePath, canvasId } = ext;
    const kit = printKitOf(ext);
    if (!kit.pv220ExportPreviewImgsSync || !vyxFilePath) {
      logger.warn('reliefDepthNative.unavailable，退回外接框拉伸', shortId(id));
      return undefined;
    }
    try {
      const mask = await this.readMask();
      const options = {
        ...(canvasId && { canvas_id: canvasId }),
        query: [id],
        scale,
        max_area: largestArea(maxArea),
        color: { name: 'color.png' },
        depth: { mode: 'external', name: 'depth.png', external_src: depthSrc, external_target_id: id },
        ...(mask && { svg_clip: mask }),
      };
      const draw = async (outputDir: string) => {
        const optionsJson = JSON.stringify(options);
        const told = await kit.pv220ExportPreviewImgsSync!({ vyxFilePath, outputDir, optionsJson });
        const answer = typeof told === 'string' ? JSON.parse(told) : told;
        if (!isRecord(answer)) throw new Error('pv220ExportPreviewImgsSync: no answer');
        const { code, msg, depth } = answer;
        if (code !== 0 || !depth) {
          logger.warn('reliefDepthNative.failed，退回外接框拉伸', shortId(id), code, msg);
          throw new Error(`pv220ExportPreviewImgsSync: code ${code}`);
        }
        const image = await this.readPicture(`${outputDir}/${depth}`);
        if (image.width !== width || image.height !== height) {
          const sizes = [image.width, image.height, width, height];
          logger.warn('reliefDepthNative.sizeMismatch，按彩图尺寸重采样', ...sizes);
        }
        return stretchTo(image, { width, height });
      };
      // Tries twice: without the kit, the heights of a turned element would lie beside its colours.
      return await askTwice(() => this.inRenderFolder(draw));
    } catch (error) {
      logger.warn('reliefDepthNative.error，退回外接框拉伸', shortId(id), error);
      return undefined;
    }
  }

  /** After a single lost answer, a picture would be printed together with what its mask covers. */
  private async readMask(): Promise<string | undefined> {
    try {
      const mask = await askTwice(async () => nativeProcessing().getSmartMaskPath?.());
      this.canTellMask = true;
      if (typeof mask !== 'string' || !mask) return undefined;
      this.logger.warn('smartMask', mask.length);
      return mask;
    } catch (error) {
      if (this.canTellMask) throw error;
      this.logger.warn('getSmartMaskPath 失败,忽略蒙版', error);
      return undefined;
    }
  }

  private async inRenderFolder<T>(draw: (folder: string) => Promise<T>): Promise<T> {
    renders++;
    const all = `${deviceFolderOf(this.ext)}/${uvFolders.render}`;
    // The phone may have ended a page while it drew. Nothing else removes what that page has left.
    const isLeft = (name: string) => Date.now() - Number.parseInt(name, 10) > LEFT_MS;
    this.clearing ??= removeOldFiles(this.ext.fileHelper, all, isLeft);
    const folder = `${all}/${Date.now()}_${renders}`;
    try {
      return await draw(folder);
    } finally {
      await filesOf(this.ext)
        .removeSync(folder)
        .catch(() => undefined);
    }
  }

  private async readPicture(path: string): Promise<HTMLImageElement> {
    const picture = await filesOf(this.ext).read2Blob(path);
    await assertWhole(picture);
    const address = URL.createObjectURL(picture);
    try {
      return await loadImage(address);
    } finally {
      URL.revokeObjectURL(address);
    }
  }
}

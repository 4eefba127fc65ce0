import { loadStoredImage } from '@/canvas/displays/bitmap/load-image';
import { releaseCanvas } from '@/canvas/displays/bitmap/plain-canvas';
import type { PlainRecord } from '@/common/records';
import { isNamed } from '@/gcode/job/component-parts';
import {
  type CanvasEntry,
  type EntryRefusal,
  modeDataOf,
  readCanvasEntry,
} from '../../printer-core/mode-data';
import { filesOf, printKitOf } from '../../printer-core/phone';
import { deviceFolderOf } from '../model/files';
import { KitPictures, NothingDrawnError, type Shot, scaleOf, TAG } from './kit-pictures';
import {
  type AlphaFilterOptions,
  alphaToWhite,
  binarizeAlphaToWhite,
  flipCanvas,
  INK_ALPHA,
  mapPixelsInStrips,
  newCanvas,
  stretchTo,
  toGrey,
} from './print-images';
import type { DepthSource } from './print-settings';

const THRESHOLD_KEY = 'debug_flatDepthImgAlphaThreshold';

/** A display as the canvas shows it, in mm. */
export interface CanvasDisplay {
  id: string;
  x?: number;
  y?: number;
  width?: number;
  height?: number;
  zOrder?: number;
  subtype?: string;
  /** Address of a picture of heights. */
  depthImg?: string;
  [field: string]: unknown;
}

export interface ProcessingData {
  mode?: string;
  data?: Record<string, PlainRecord>;
  displays: Map<string, PlainRecord>;
}

export interface ExportOptions {
  scaleNum?: number;
  /** The axes along which the pictures are turned over. */
  flipEach?: string;
}

export interface ColourAndDepthRequest {
  id: string | string[];
  type: string;
  depthImgItem?: DepthSource;
  options?: ExportOptions;
  minStrokeOverlay?: boolean;
  maxCanvasArea?: number;
}

const refusals: Readonly<Record<EntryRefusal, (detail: unknown, canvasId: string) => string>> = {
  missingCall: () => 'getProcessingData 需要原生 QoApi.kwsProcessingService.exportAllDeviceJson',
  unreadable: (error) => `exportAllDeviceJson 结果解析失败: ${error}`,
  refused: (error) => `exportAllDeviceJson 失败或为空: ${error ?? 'empty'}`,
  unknownCanvas: (_, canvasId) => `device JSON 中未找到 canvasId=${canvasId} 对应的加工数据`,
};

/** The parts of a component follow each other. Here they are one item. */
function itemsOf(displays: readonly CanvasDisplay[]): CanvasDisplay[][] {
  const items: CanvasDisplay[][] = [];
  for (const display of displays) {
    const { rootComponentId: component } = display;
    const last = items.at(-1);
    if (component && last?.[0]?.rootComponentId === component) last.push(display);
    else items.push([display]);
  }
  return items;
}

/** A canvas numbers its displays from the bottom, beginning with 1. Those without a number, such as parts, tell nothing. */
function isTopFirst(items: readonly CanvasDisplay[][]): boolean {
  const middle = (items.length + 1) / 2;
  const rises = items.map(([first], at) => {
    const { rootComponentId, zOrder } = first!;
    return rootComponentId || !zOrder ? 0 : (zOrder - middle) * (at + 1 - middle);
  });
  return rises.reduce((sum, rise) => sum + rise, 0) < 0;
}

/**
 * The parts of a component count their order among themselves. Here they get that of the display below them, and so lie on
 * top of it. Projects list the topmost display first, and the phone may keep that order.
 */
function withPartOrder(displays: readonly CanvasDisplay[]): CanvasDisplay[] {
  const items = itemsOf(displays);
  if (isTopFirst(items)) items.reverse();
  let zOrder: number | undefined;
  return items.flat().map((display) => {
    if (!display.rootComponentId) zOrder = display.zOrder;
    return { ...display, zOrder };
  });
}

/** The open project belongs to the native screens. So the phone's kit tells what is on its canvas, and draws it. */
export class CanvasHelper extends KitPictures {
  // What the project says about a canvas.

  private async readEntry(canvasId = this.ext.canvasId): Promise<CanvasEntry> {
    const told = await readCanvasEntry(canvasId);
    if (told.refusal) throw new Error(`${TAG} ${refusals[told.refusal](told.detail, canvasId)}`);
    return told.entry;
  }

  /** For the open canvas, or for another one. */
  async getProcessingData(canvasId?: string): Promise<ProcessingData> {
    const { mode, data, displays } = await this.readEntry(canvasId);
    return { mode, data, displays: new Map(displays?.value) };
  }

  async getCurrentModeData(): Promise<PlainRecord> {
    return modeDataOf(await this.readEntry());
  }

  /** The named displays, or all, without the hidden ones. By default those of the open canvas. */
  async getCanvasDataMap(
    ids: readonly string[] = [],
    { vyxPath, canvasId } = { vyxPath: this.projectPath, canvasId: this.ext.canvasId },
  ): Promise<Map<string, CanvasDisplay>> {
    const { ext } = this;
    const kit = printKitOf(ext);
    if (!kit.parseVyx2CanvasData) {
      throw new Error(
        `${TAG} getCanvasDataMap 需要注入带 zqm.parseVyx2CanvasData / fileHelper.readJSON 的 ext`,
      );
    }
    const canvasDataPath = `${deviceFolderOf(ext)}/canvas_data.json`;
    const files = filesOf(ext);
    // The displays of the last design must not pass for these.
    await files.removeSync(canvasDataPath).catch(() => undefined);
    await kit.parseVyx2CanvasData({ vyxPath, canvasDataPath, activeCanvasId: canvasId });
    const displays = await files.read2JSON<CanvasDisplay[]>(canvasDataPath).catch(() => undefined);
    if (!Array.isArray(displays)) {
      throw new Error(`${TAG} parseVyx2CanvasData 产物不是数组或读取失败: ${canvasDataPath}`);
    }
    const named = new Set(ids);
    const wanted = withPartOrder(displays).filter(
      (display) => display.visible !== false && (!named.size || isNamed(display, named)),
    );
    return new Map(wanted.map((display) => [display.id, display]));
  }

  // Pictures of what is on the canvas.

  async getObjShot(
    id: string | string[],
    { scaleNum: scale }: ExportOptions = {},
    maxArea?: number,
  ): Promise<Shot> {
    try {
      return await this.getSpecifiedDisplaysShotById({ query: [id].flat(), scale, maxArea });
    } catch (cause) {
      if (!(cause instanceof NothingDrawnError)) throw cause;
      throw new Error(`对象不存在：${id}`, { cause });
    }
  }

  /** An element as it is printed: a picture of its colours, and one of its heights. */
  async exportColorAndDepthImgs(request: ColourAndDepthRequest) {
    const { id, options = {}, minStrokeOverlay = false, maxCanvasArea } = request;
    const shot = await this.getObjShot(id, options, maxCanvasArea);
    const { x, y, width, height, scaleNum = 1 } = shot;
    let colorImg = shot.canvas;
    if (minStrokeOverlay) {
      const { canvas, context } = newCanvas(shot.oWidth, shot.oHeight);
      const lines = await this.getObjShot(id);
      for (const layer of [shot.canvas, lines.canvas]) {
        context.drawImage(layer, 0, 0);
        releaseCanvas(layer);
      }
      colorImg = canvas;
    }
    let depthImg = await this.depthOf(request, colorImg);
    const { flipEach } = options;
    if (flipEach) {
      colorImg = flipCanvas(colorImg, flipEach);
      depthImg = flipCanvas(depthImg, flipEach);
    }
    return { colorImg, depthImg, rect: { x, y, width, height }, scaleNum };
  }

  private async depthOf(
    { id, type, depthImgItem, options, maxCanvasArea: maxArea }: ColourAndDepthRequest,
    colour: HTMLCanvasElement,
  ): Promise<HTMLCanvasElement> {
    if (type === 'texture') return mapPixelsInStrips(colour, toGrey);
    if (type !== 'emboss') return this.paintInk(colour);
    const depthSrc = depthImgItem?.src;
    if (!depthSrc) return mapPixelsInStrips(colour, toGrey);
    const { width: pxWidth, height: pxHeight } = colour;
    const [single, ...others] = [id].flat();
    if (single && !others.length) {
      const scale = scaleOf(options?.scaleNum);
      const relief = { id: single, depthSrc, scale, maxArea, pxWidth, pxHeight };
      const drawn = await this.renderReliefDepthNative(relief);
      if (drawn) return drawn;
    }
    return stretchTo(await loadStoredImage(depthSrc), colour);
  }

  /** White where the printer puts ink. */
  applyPrintAlphaBinaryFilter(
    canvas: HTMLCanvasElement,
    { alphaThreshold = this.alphaThreshold, bgStyle }: AlphaFilterOptions = {},
  ): HTMLCanvasElement {
    return binarizeAlphaToWhite(canvas, { alphaThreshold, bgStyle });
  }

  /** The same on a black background, for a print. */
  paintInk(canvas: HTMLCanvasElement): Promise<HTMLCanvasElement> {
    const { alphaThreshold } = this;
    return mapPixelsInStrips(canvas, alphaToWhite({ alphaThreshold, bgStyle: 'black' }));
  }

  private get alphaThreshold(): number {
    const stored = Number(this.ext.storage.get(THRESHOLD_KEY, INK_ALPHA));
    return Number.isFinite(stored) ? stored : INK_ALPHA;
  }

  /** Nothing has to be prepared, as the kit draws when it is asked. */
  async createdPrintSourceImage(): Promise<void> {}
}

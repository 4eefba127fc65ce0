/*
 * Paints displays and cut-outs of the background onto canvases that the caller receives. Displays
 * go through the extractor and are then optionally cut to a frame; the background is extracted
 * whole and copied by way of a pooled canvas. Both ways end in `cut`, which always makes a new
 * canvas. Creating the API also hands the painting function to the scene, which passes it on to
 * displays as they enter.
 */
import { createTaggedLogger } from '@/common/log';
import { readPixels } from '../displays/bitmap/image-conversion';
import { createCanvas } from '../displays/bitmap/plain-canvas';
import { getMaxImageSize } from '../displays/bitmap/texture-size';
import type { Display } from '../displays/display';
import { type ExtractOptions, extractDisplayToCanvas } from '../displays/extract-display';
import { isContextLost, takeContext } from '../displays/graphics-context';
import type { Point, Rect } from '../geometry/types';
import type { CanvasContext } from './canvas-context';
import { CanvasDomPool } from './canvas-dom-pool';
import { opaqueArea } from './opaque-area';

const log = createTaggedLogger('[canvas]');

export interface DisplayRenderData {
  canvas: HTMLCanvasElement;
  readonly imageData: ImageData;
  /** Less than 1 if the picture had to be painted smaller. */
  imageDataScale: number;
}

/** Pictures of displays and of the canvas's background. */
export function renderApi(context: CanvasContext) {
  const { scene, surface, view } = context;

  /** Paints a display. Undefined if that fails. `frame` is the wanted part, in pixels. */
  const getDisplayRenderData = (
    display: Display,
    scale = 1,
    padding = 0,
    frame?: Rect,
    options?: ExtractOptions,
  ): DisplayRenderData | undefined => {
    // Without a renderer there is nothing to paint with; callers must handle undefined here as
    // they do after an error.
    if (!surface.renderer) return undefined;
    try {
      const limits = { scale, padding, maxSize: getMaxImageSize() };
      // `options` is spread last, so it can override the scale, padding and size limit.
      const painted = extractDisplayToCanvas(surface.renderer, display, { ...limits, ...options });
      const canvas = frame ? cut(painted.canvas, frame) : painted.canvas;
      // Pixels are read after the cut, so `imageData` matches the returned canvas and not the
      // whole picture.
      return { ...painted, canvas, imageData: readPixels(canvas) };
    } catch (error) {
      log.error('A display could not be painted:', display.id, error);
      return undefined;
    }
  };

  // Replaces the whole object, so displays that entered the scene earlier keep the one they were
  // given.
  scene.canvasAction = { getDisplayRenderData };

  return {
    getDisplayRenderData,

    /** The limits of the graphics card. */
    get contextInfo() {
      return {
        version: 'webgl2',
        max_texture_size: surface.maxTextureSize,
        get bitmapMaxSize(): number {
          return getMaxImageSize();
        },
      };
    },

    /** A part of the background, without its transparent borders. `start` and `end` are points of its picture. */
    getSelectAreaViewport({ start, end }: { start: Point; end: Point }): HTMLCanvasElement | null {
      // Both axes must round to the same pixel. From (10, 10) to (10.3, 10.4) counts as empty,
      // while from (10, 10) to (10, 50) goes on with a width of 1.
      const isEmpty = Math.round(start.x) === Math.round(end.x) && Math.round(start.y) === Math.round(end.y);
      if (isEmpty || !surface.renderer || isContextLost(surface.renderer)) return null;
      takeContext(surface.renderer);
      const width = Math.max(1, end.x - start.x);
      const height = Math.max(1, end.y - start.y);
      const whole = surface.renderer.extract.canvas(view.bgLayer) as HTMLCanvasElement;
      const pool = CanvasDomPool.getInstance();
      const part = pool.getCanvas(width, height);
      try {
        const painter = part.getContext('2d', { willReadFrequently: true });
        if (!painter || part.width === 0 || part.height === 0) return null;
        // The negative offset moves `start` to the origin, so the part's canvas clips away
        // everything outside the area.
        painter.drawImage(whole, -start.x, -start.y);
        const area = opaqueArea(painter.getImageData(0, 0, part.width, part.height));
        // `opaqueArea` gives undefined if every pixel is transparent; the part then keeps its full
        // size.
        return cut(part, area ?? { x: 0, y: 0, width: part.width, height: part.height });
      } finally {
        // Runs on the early return and on errors too. The result is a copy made by `cut`, so it
        // survives the release.
        pool.releaseCanvas(part);
      }
    },
  };
}

function cut(source: HTMLCanvasElement, { x, y, width, height }: Rect): HTMLCanvasElement {
  const { canvas, context } = createCanvas({ width: Math.max(1, width), height: Math.max(1, height) });
  context.drawImage(source, -x, -y);
  return canvas;
}

import { runEffectsAside } from '../../displays/bitmap/picture-thread';
import { createCanvas, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Bounds, Point, Rect } from '../../geometry/types';

/** The corners of a box, in pixels of the surface, clockwise from the top left. */
export interface ClipCorners {
  minLocalPoint: Point;
  rtLocalPoint: Point;
  maxLocalPoint: Point;
  lbLocalPoint: Point;
}

/** A part of the eraser's stroke, in pixels of the surface. `radius` is the width of the brush. */
export interface EraseStroke {
  radius: number;
  /** The brush's height divided by its width, as the surface may be shown stretched. */
  ratio?: number;
  isCurveTo: boolean;
  beginPoint: Point;
  controlPoint?: Point;
  endPoint?: Point;
}

interface Surface {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
}

/** Used as the length of a dot, as a line without length paints nothing. */
const DOT = 0.01;

/** Changes the pixels for the tools. */
export class ImageProcessController {
  private canvas!: HTMLCanvasElement;
  private ctx!: CanvasRenderingContext2D;

  constructor(surface: Surface) {
    this.setOptions(surface);
  }

  setOptions({ canvas, ctx }: Surface): void {
    this.canvas = canvas;
    this.ctx = ctx;
  }

  /** Crops the surface to the box between the corners. */
  clip({ minLocalPoint: min, rtLocalPoint, maxLocalPoint: max, lbLocalPoint }: ClipCorners): void {
    const { canvas, ctx } = this;
    const side = (length: number) => Math.max(1, Math.trunc(length));
    const size = { width: side(max.x - min.x), height: side(max.y - min.y) };
    const from = { x: Math.floor(min.x), y: Math.floor(min.y) };
    const kept = createCanvas(size);
    kept.context.translate(-from.x, -from.y);
    // An upright box is cut along whole pixels. A clip path between pixels would leave a translucent edge.
    const isUpright = rtLocalPoint.y === min.y && lbLocalPoint.x === min.x;
    if (!isUpright) {
      kept.context.beginPath();
      for (const { x, y } of [min, lbLocalPoint, max, rtLocalPoint]) kept.context.lineTo(x, y);
      kept.context.closePath();
      kept.context.clip();
    }
    if (canvas.width > 0 && canvas.height > 0) kept.context.drawImage(canvas, 0, 0);
    canvas.width = size.width;
    canvas.height = size.height;
    ctx.drawImage(kept.canvas, 0, 0);
    releaseCanvas(kept.canvas);
  }

  /** Returns the area that may have changed. */
  erasing({ radius, ratio = 1, isCurveTo, beginPoint, controlPoint, endPoint }: EraseStroke): Rect {
    const { ctx } = this;
    const end = endPoint ?? beginPoint;
    const control = controlPoint ?? beginPoint;
    ctx.save();
    ctx.globalCompositeOperation = 'destination-out';
    ctx.lineCap = 'round';
    ctx.lineJoin = 'round';
    ctx.lineWidth = radius;
    ctx.beginPath();
    ctx.moveTo(beginPoint.x, beginPoint.y);
    if (isCurveTo) ctx.quadraticCurveTo(control.x, control.y, end.x, end.y);
    else ctx.lineTo(beginPoint.x + DOT, beginPoint.y + DOT);
    // Only the brush is stretched, as the path was already added.
    ctx.scale(1, ratio);
    ctx.stroke();
    ctx.restore();
    const reach = (radius / 2) * Math.max(1, ratio) + 2;
    return strokeBox(isCurveTo ? [beginPoint, control, end] : [beginPoint], reach, this.canvas);
  }

  /**
   * Clears the area around the point whose colours differ by less than the tolerance. It is computed on another thread.
   * `isWanted` tells whether the result is still needed.
   */
  async magicSelect(point: Point, tolerance: number, isWanted: () => boolean = () => true): Promise<boolean> {
    const { width, height } = this.canvas;
    const pixel = (value: number, length: number) => Math.min(length - 1, Math.max(0, Math.round(value)));
    const value = { x: pixel(point.x, width), y: pixel(point.y, height), tolerance };
    const readImage = () => this.ctx.getImageData(0, 0, width, height);
    const { image } = await runEffectsAside(readImage, [{ name: 'clearSimilar', value }]);
    if (!isWanted()) return false;
    this.ctx.putImageData(new ImageData(image.data as Uint8ClampedArray<ArrayBuffer>, width, height), 0, 0);
    return true;
  }
}

/** The stroke's box in whole pixels of the surface. */
function strokeBox(points: readonly Point[], margin: number, { width, height }: HTMLCanvasElement): Rect {
  const xs = points.map(({ x }) => x);
  const ys = points.map(({ y }) => y);
  const within = (value: number, length: number) => Math.min(length, Math.max(0, Math.round(value)));
  const box: Bounds = {
    minX: within(Math.min(...xs) - margin, width),
    minY: within(Math.min(...ys) - margin, height),
    maxX: within(Math.max(...xs) + margin, width),
    maxY: within(Math.max(...ys) + margin, height),
  };
  return { x: box.minX, y: box.minY, width: box.maxX - box.minX, height: box.maxY - box.minY };
}
